import type { RenderPage } from '../render-host.ts'
import { showWhole } from './page/show.ts'
import type { Play } from './page/stage.ts'
import type { Projector } from './projector.ts'
import type { Way } from './way.ts'

/** The plain way: screenshots of all frames. */
export const whole: Way = async (play, pages, projector) => ({
  frames: wholeFrames(play, pages, projector),
  format: ['-f', 'image2pipe', '-c:v', 'png'],
})

/** The pages take turns; each video is a still in its place. */
async function* wholeFrames(play: Play, pages: RenderPage[], projector: Projector): AsyncGenerator<Buffer> {
  const { width, height, frames } = play
  const films = play.films.map(film => ({ ...film, stills: projector.stills(film) }))
  const busy: Promise<Buffer>[] = []
  for (let frame = 0; frame < frames; frame++) {
    const shown = films.map(async ({ first, end, stills }) => {
      if (frame < first || frame >= end) return undefined
      return `data:image/jpeg;base64,${((await stills.next()).value as Buffer).toString('base64')}`
    })
    const stills = await Promise.all(shown)
    if (busy.length === pages.length) yield await busy.shift()!
    const page = pages[frame % pages.length]!
    const taken = page.run(showWhole, frame, stills).then(() => page.picture({ x: 0, y: 0, width, height }))
    taken.catch(() => {}) // awaited in its turn
    busy.push(taken)
  }
  for (const taken of busy) yield await taken
}
