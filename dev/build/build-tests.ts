// Bundles all tests, and the programs that they start, into build/tests: read file by file from source, the application
// takes longer to load than most tests to run.
import { readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { type BuildOptions, build, type Plugin } from 'esbuild'
import { programs } from './build.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))
const outdir = join(root, 'build/tests')

/** Those that find each other lie side by side, the others where `test/program.ts` looks for them. */
const started = { ...programs, 'painter-thread': 'dev/content/presenters/film/painter-thread.ts' }
const killed = [
  'src/desktop/launch.ts',
  'test/finished-video/back-end.ts',
  'test/narration/back-end.ts',
  'test/paid-work/back-end.ts',
  'test/platforms/one-login.ts',
]

/** Every module finds what lies beside its source; only the programs it starts are looked for beside the bundle. */
const ownPlace: Plugin = {
  name: 'own-place',
  setup({ onLoad }) {
    onLoad({ filter: /\.ts$/ }, ({ path }) => {
      const source = readFileSync(path, 'utf8')
      if (!source.includes('import.meta')) return undefined
      const place = {
        url: pathToFileURL(path),
        filename: path,
        dirname: /\.test\.ts$/.test(path) ? dirname(path) : outdir,
      }
      const lines = Object.entries(place).map(
        ([name, value]) => `const import_meta_${name} = ${JSON.stringify(value)};`,
      )
      return { contents: lines.join('') + source, loader: 'ts', resolveDir: dirname(path) }
    })
  },
}

const options: BuildOptions = {
  absWorkingDir: root,
  outdir,
  outbase: root,
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
  define: Object.fromEntries(
    ['url', 'filename', 'dirname'].map(name => [`import.meta.${name}`, `import_meta_${name}`]),
  ),
  plugins: [ownPlace],
  sourcemap: 'linked',
  logLevel: 'warning',
}

/** Connects the page's modules before they are loaded; what bundles share is loaded first. */
const setsGlobals = (file: string) => readFileSync(join(root, file), 'utf8').includes('/page/connect.ts')

export async function buildTests(files: string[]): Promise<void> {
  rmSync(outdir, { recursive: true, force: true })
  const alone = files.filter(setsGlobals)
  const together = [...files.filter(file => !alone.includes(file)), ...killed].map(file => [file.slice(0, -3), file])
  await Promise.all([
    build({ ...options, entryPoints: { ...started, ...Object.fromEntries(together) }, splitting: true }),
    build({ ...options, entryPoints: alone }),
  ])
}
