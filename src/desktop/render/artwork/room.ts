import type { Head } from '../../../shared/face/head.ts'
import { OPENING } from '../../../shared/video/message.ts'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import type { Size } from '../composition/geometry.ts'
import { HAIR } from '../composition/grid.ts'
import { lastsUntil } from '../composition/scene-plot.ts'
import { FACE, isTall } from './zones.ts'

const CLOSE = 0.035 // of the frame's height: a chin may come so near

/** Is the face, without its hair, where artwork never shows? */
const isFree = ({ y, height }: Head): boolean =>
  y - height / 2 + HAIR * height >= FACE.top - CLOSE && y + height / 2 <= FACE.bottom + CLOSE

/**
 * The scenes as artwork is designed for them. While the presenter waits in the window for the next scene, the last one
 * stays, as that of the whole video does until the end; and a video needs the middle of the frame, where a presenter who
 * fills it has the face. A tall one has the frame for itself. The first title is whole in covers and large beside any face,
 * as the composition sets it; in a wide frame, where the face comes near and to the side, so is all that is said over the
 * talk.
 */
export function scenesForArtwork(
  { scenes = [], duration, visualAssets = {} }: Pick<RenderPlan, 'scenes' | 'duration' | 'visualAssets'>,
  head?: Head,
  frame?: Size,
): StoryboardScene[] {
  const isWide = !!frame && frame.width > 1.2 * frame.height
  return scenes.map((scene, i) => {
    const isFilm = scene.kind === 'video'
    const presenter = isFilm ? 'circle' : scene.presenter
    const opens = !i && presenter === 'full' && scene.start < OPENING
    const isOver = presenter === 'full' && (isWide || (head && !isFree(head)))
    const isPlain = isFilm ? isTall(visualAssets[scene.materialId!]) : opens || isOver
    const stays = presenter === 'circle' || i === scenes.length - 1
    return {
      ...scene,
      ...(isPlain && { plain: true as const }),
      presenter,
      start: opens ? 0 : scene.start,
      end: stays ? lastsUntil(scene, scenes[i + 1]?.start, duration) : scene.end,
    }
  })
}
