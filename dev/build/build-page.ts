// Puts a page together, the application's in build/page: one script, one style sheet, the document and its pictures.
import { cp, mkdir, readFile, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, type Metafile } from 'esbuild'
import { renderSVG } from 'uqr'
import services from '../../config/cloud-services.json' with { type: 'json' }
import { animationLibrary, posterFont } from '../../src/desktop/render/composition/document.ts'
import { buildInPage } from './build-in-page.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

const place = join(root, 'build/page')

interface Page {
  script: string
  style?: string // the application's unless said
  assets?: string // a folder that lies beside the page
}

const workbench = { style: 'src/earlier/workbench/workbench.css', assets: 'src/earlier/workbench/assets' }

/** The pages that have a name. Only the application's is shipped; `dev/open-page.ts` opens each of the others. */
export const pages: Record<string, Page> = {
  application: { script: 'src/page/main.ts' },
  studio: { script: 'dev/studio/page.ts', style: 'src/earlier/studio/studio.css' },
  workbench: { script: 'src/earlier/workbench/main.ts', ...workbench },
  'workbench-views': { script: 'dev/workbench/views.ts', ...workbench },
}

/** Builds a page by its name, or one that is only a script. */
export async function buildPage(folder = place, page = 'application') {
  const { script, style = 'src/page/styles/page.css', assets } = pages[page] ?? { script: page }
  await mkdir(folder, { recursive: true })
  // A page that is built elsewhere is a test's, and others are reading these scripts.
  if (folder === place) await buildInPage()
  const { metafile } = await build({
    absWorkingDir: root,
    entryPoints: {
      page: script,
      style,
      'face-worker': 'src/page/screens/library/people/face-worker.ts',
    },
    outdir: folder,
    bundle: true,
    splitting: true, // what is only needed later is only read later
    format: 'esm',
    charset: 'utf8',
    target: 'chrome135',
    minify: true,
    sourcemap: 'linked',
    metafile: true,
    logLevel: 'warning',
  })
  await cp(join(root, 'src/page/static'), folder, { recursive: true })
  if (assets) await cp(join(root, assets), join(folder, 'assets'), { recursive: true })
  for (const resources of ['style-demos', 'face'])
    await cp(join(root, 'resources', resources), join(folder, resources), { recursive: true })
  // Live previews of a style are documents of their own and load what every composition loads.
  for (const { file, url } of [animationLibrary, posterFont]) await cp(file, join(folder, url))
  await writeFile(join(folder, 'support-qr.svg'), renderSVG(services.customerService, { border: 2 }))
  await writeDocument(folder, metafile)
  return folder
}

/**
 * The window's first picture waits for the style, so it comes with the page. What the script imports is asked for together
 * with it.
 */
async function writeDocument(folder: string, { outputs }: Metafile): Promise<void> {
  const page = join(folder, 'index.html')
  const [html, style] = await Promise.all([page, join(folder, 'style.css')].map(file => readFile(file, 'utf8')))
  const script = Object.entries(outputs).find(([file]) => basename(file) === 'page.js')![1]
  const imported = script.imports.filter(({ kind }) => kind === 'import-statement')
  const links = imported.map(({ path }) => `<link rel="modulepreload" href="${basename(path)}">`)
  await writeFile(
    page,
    html!.replace('<link rel="stylesheet" href="style.css">', () => `<style>${style}</style>${links.join('')}`),
  )
}

if (process.argv[1] === fileURLToPath(import.meta.url)) console.log(await buildPage(undefined, process.argv[2]))
