// Bundles the application: the page into build/page, which the window is served, and the back end into build/desktop.
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, relative, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, type Plugin } from 'esbuild'

const root = fileURLToPath(new URL('..', import.meta.url))
process.chdir(root)

/** Modules find the files they ship with beside themselves, also when they are bundled elsewhere. */
const ownPlace: Plugin = {
  name: 'own-place',
  setup({ onLoad }) {
    onLoad({ filter: /src[\\/]desktop[\\/].*\.ts$/ }, ({ path }) => {
      const source = readFileSync(path, 'utf8')
      const place = relative(resolve('build/desktop'), path).replaceAll('\\', '/')
      const contents = source.replaceAll('import.meta.url', `new URL('${place}', import.meta.url).href`)
      return { contents, loader: 'ts', resolveDir: dirname(path) }
    })
  },
}

export async function buildDesktop(): Promise<void> {
  await build({
    entryPoints: ['src/desktop/launch.ts'],
    outdir: 'build/desktop',
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    // Packages of the older module form ask for this.
    banner: {
      js: "import { createRequire } from 'node:module'; globalThis.require ??= createRequire(import.meta.url);",
    },
    plugins: [ownPlace],
    legalComments: 'none',
    logLevel: 'warning',
  })
}

export async function buildPage(): Promise<void> {
  rmSync('build/page', { recursive: true, force: true })
  mkdirSync('build/page', { recursive: true })
  cpSync('src/page/index.html', 'build/page/index.html')
  await build({
    entryPoints: ['src/page/main.ts', 'src/page/main.css'].filter(file => existsSync(file)),
    outdir: 'build/page',
    bundle: true,
    target: 'chrome130',
    format: 'iife',
    minify: true,
    loader: { '.svg': 'text', '.woff2': 'file', '.png': 'file', '.jpg': 'file', '.webp': 'file' },
    legalComments: 'none',
    logLevel: 'warning',
  })
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await Promise.all([buildPage(), buildDesktop()])
