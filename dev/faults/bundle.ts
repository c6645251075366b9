import { readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, type Plugin } from 'esbuild'
import { programs } from '../build/build.ts'
import { buildInPage } from '../build/build-in-page.ts'

// The back end starts twice at each point: as one file it does so in half a second.
const out = join(process.cwd(), 'build/faults')
const ownPlace: Plugin = {
  name: 'own-place',
  setup({ onLoad }) {
    onLoad({ filter: /src[\\/]desktop[\\/].*\.ts$/ }, ({ path }) => {
      const place = `new URL('${relative(out, path).replaceAll('\\', '/')}', import.meta.url).href`
      const contents = readFileSync(path, 'utf8').replaceAll('import.meta.url', place)
      return { contents, loader: 'ts', resolveDir: dirname(path) }
    })
  },
}
export async function bundle() {
  await buildInPage()
  await build({
    entryPoints: {
      ...programs,
      user: 'dev/faults/user.ts',
      instrument: 'dev/faults/instrument.ts',
    },
    outdir: out,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    plugins: [ownPlace],
    logLevel: 'warning',
  })
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await bundle()
