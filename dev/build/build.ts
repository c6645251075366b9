// Bundles the application: the back end into build/desktop, the page into build/page, which the window is served.
import { readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, type Plugin } from 'esbuild'
import { buildPage } from './build-page.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

/** Modules find the files they ship with beside themselves, also when they are bundled elsewhere. */
const ownPlace: Plugin = {
  name: 'own-place',
  setup({ onLoad }) {
    onLoad({ filter: /src[\\/]desktop[\\/].*\.ts$/ }, ({ path }) => {
      const source = readFileSync(path, 'utf8')
      const place = relative(join(root, 'build/desktop'), path).replaceAll('\\', '/')
      const contents = source.replaceAll('import.meta.url', `new URL('${place}', import.meta.url).href`)
      return { contents, loader: 'ts', resolveDir: dirname(path) }
    })
  },
}

export const programs: Record<string, string> = {
  launch: 'src/desktop/launch.ts',
  render: 'src/desktop/render/command-line.ts',
  'local-server': 'src/desktop/local/server/server.ts',
  'local-tts': 'src/desktop/local/workers/speech.ts',
  'local-asr': 'src/desktop/local/workers/recognition.ts',
  'local-talk': 'src/desktop/local/workers/lip-sync.ts',
}

/** Elsewhere the result lies as deep as here, with what it reads at the same distance. */
export async function buildDesktop({ entryPoints = programs, outdir = 'build/desktop' } = {}): Promise<void> {
  await build({
    absWorkingDir: root,
    entryPoints,
    outdir,
    bundle: true,
    splitting: true, // what is only needed later is only read later
    minifyWhitespace: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    external: ['@photostructure/sqlite', 'sherpa-onnx-node'], // find their binaries beside themselves
    // Packages of the older module form ask for these.
    banner: {
      js: "import { createRequire as requireFrom } from 'node:module'; globalThis.require ??= requireFrom(import.meta.url); globalThis.__dirname ??= import.meta.dirname;",
    },
    plugins: [ownPlace],
    legalComments: 'none',
    logLevel: 'warning',
  })
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await Promise.all([buildPage(), buildDesktop()])
