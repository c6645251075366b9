// Bundles the scripts that the back end runs in the platforms' own pages.
import { fileURLToPath } from 'node:url'
import { build } from 'esbuild'
import { platformIds } from '../../src/shared/publishing/platforms.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

export async function buildInPage(): Promise<void> {
  await build({
    absWorkingDir: root,
    entryPoints: Object.fromEntries(platformIds.map(id => [id, `src/desktop/platforms/${id}/in-page/main.ts`])),
    outdir: 'build/in-page',
    bundle: true,
    format: 'iife',
    globalName: 'pageScripts',
    target: 'chrome135',
    logLevel: 'warning',
  })
}
