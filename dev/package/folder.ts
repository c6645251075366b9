import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import catalogue from '../../resources/local-bundle.json' with { type: 'json' }
import { buildDesktop } from '../build/build.ts'
import { bundle } from './bundle.ts'
import { shells } from './shell.ts'
import type { System } from './systems.ts'

// The folder that a user gets: the application, and all that it needs but a browser.

const root = fileURLToPath(new URL('../..', import.meta.url))

/** The programs of a system that go along. */
export interface Programs {
  node: string
  /** Node of the same version for the machine that packs. */
  ownNode: string
  ffmpeg: string
  ffprobe: string
  /** The texts under which they may be passed on, and how each is named there. */
  licences: Record<string, string>
}

/** The page and the scripts for the platforms' pages must have been built. */
export async function makeFolder(folder: string, system: System, programs: Programs): Promise<void> {
  const app = join(folder, system.app)
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(app, { recursive: true })
  copyApplication(app, system)
  await buildDesktop({ outdir: join(app, 'build/desktop') })
  for (const name of ['ffmpeg', 'ffprobe'] as const)
    copyProgram(programs[name], join(app, system.platform === 'win32' ? `${name}.exe` : name))
  if (system.platform !== 'win32') copyProgram(programs.node, join(app, 'node')) // there it is what the user clicks
  for (const [name, licence] of Object.entries({ ...programs.licences, ...packageLicences() }))
    cpSync(licence, join(app, 'licences', name), { recursive: true })
  await bundle('boot.ts', join(app, 'boot.cjs'))
  writeFileSync(join(app, 'files.json'), JSON.stringify(sizesIn(app)))
  const scratch = join(folder, 'scratch')
  mkdirSync(scratch)
  await shells[system.platform]({ app, scratch, ...programs })
  rmSync(scratch, { recursive: true })
}

/** The texts under which the packages inside the bundles may be passed on. */
function packageLicences(): Record<string, string> {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, { dev?: boolean; optional?: boolean }>
  }
  const shipped = Object.keys(packages).filter(place => place && !packages[place]!.dev && !packages[place]!.optional)
  return Object.fromEntries(
    shipped.flatMap(place => {
      const text = readdirSync(join(root, place)).find(name => /^licen[cs]e/i.test(name))
      return text ? [[`${place.replace('node_modules/', '')}.txt`, join(root, place, text)]] : []
    }),
  )
}

/** What has to be there when the application starts: many a file goes missing on its way to a user. */
function sizesIn(app: string): Record<string, number> {
  const files = readdirSync(app, { recursive: true, encoding: 'utf8' }).map(
    name => [name, statSync(join(app, name))] as const,
  )
  return Object.fromEntries(
    files.filter(([, file]) => file.isFile()).map(([name, { size }]) => [name.replaceAll('\\', '/'), size]),
  )
}

/** The bundle finds everything at the same distance as in the project. */
function copyApplication(app: string, { platform, arch, engines = [] }: System): void {
  const sqlite = 'node_modules/@photostructure/sqlite'
  const parts = [
    ...['in-page', 'page'].map(name => `build/${name}`),
    ...readdirSync(join(root, 'resources')).map(name => `resources/${name}`),
    'src/desktop/browser/sound-extension',
    'src/desktop/render/renderer/kernel.wasm',
    'node_modules/gsap/package.json',
    'node_modules/gsap/dist/gsap.min.js',
    'node_modules/node-gyp-build',
    ...['package.json', 'dist/harfbuzz-subset.wasm'].map(name => `node_modules/harfbuzzjs/${name}`),
    ...['package.json', 'dist', `prebuilds/${platform}-${arch}`].map(name => `${sqlite}/${name}`),
  ]
  const left = /\.(map|test\.ts|d\.[cm]?ts)$|resources\/style-demos|\.musl\.node$/ // the page has the demos
  for (const part of parts)
    cpSync(join(root, part), join(app, part), {
      recursive: true,
      filter: file => !left.test(file.replaceAll('\\', '/')),
    })
  for (const engine of catalogue.packages.length ? engines : []) {
    const home = [root, join(root, 'dev/package/runtimes')].find(place =>
      existsSync(join(place, 'node_modules', engine)),
    )
    if (!home) throw new Error(`${engine} is not installed`)
    cpSync(join(home, 'node_modules', engine), join(app, 'node_modules', engine), { recursive: true })
  }
  writeFileSync(join(app, 'package.json'), '{ "type": "module" }\n')
}

function copyProgram(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true })
  cpSync(from, to, { dereference: true })
  chmodSync(to, 0o755)
}
