import { join } from 'node:path'
import { callOf } from '../../browser/connection.ts'
import type { RenderPolicy } from '../render-browser.ts'
import { RenderHost, type RenderPage } from '../render-host.ts'
import { addStyle } from './page/show.ts'
import { openStage, type Play, setStage, takeMedia } from './page/stage.ts'
import { Projector } from './projector.ts'

export const startHost = (gpu: RenderPolicy['gpu']): Promise<RenderHost> =>
  RenderHost.start(gpu, page => page.send('Page.addScriptToEvaluateOnNewDocument', { source: callOf(takeMedia) }))

export interface OpenDocument {
  play: Play
  pages: RenderPage[]
  projector: Projector
}

/** Opens the document of a folder in as many pages as shall draw it. */
export async function openDocument(
  host: RenderHost,
  { dir, fps, workers }: { dir: string; fps: number; workers: number },
  signal: AbortSignal,
): Promise<OpenDocument> {
  const loaded = Projector.load(dir, fps, signal)
  loaded.catch(() => {}) // awaited below
  const pages = await Promise.all(Array.from({ length: workers }, () => host.open(join(dir, 'index.html'))))
  const plays = pages.map(async page => {
    await page.run(addStyle)
    return page.run(openStage, fps)
  })
  const [play] = await Promise.all(plays)
  const projector = await loaded
  const sizes = play!.films.map(film => projector.sizeOf(film))
  await Promise.all(pages.map(page => page.run(setStage, sizes)))
  return { play: play!, pages, projector }
}
