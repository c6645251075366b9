import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'

/** Makes one file of the older form, which every Node loads, out of a program beside this one. */
export const bundle = (name: string, outfile: string) =>
  build({
    entryPoints: [fileURLToPath(new URL(name, import.meta.url))],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    charset: 'utf8',
  })
