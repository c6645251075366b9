import { OPENING } from '../../../shared/video/message.ts'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import { lastsUntil } from '../composition/scene-plot.ts'
import { isTall } from './zones.ts'

/**
 * The scenes as artwork is designed for them. While the presenter waits in the window for the next scene, the last one
 * stays, as that of the whole video does until the end; and a video needs the middle of the frame, where a presenter who
 * fills it has the face. A tall one has the frame for itself. Over the talk there is room for words alone, which the
 * composition sets large beside any face.
 */
export function scenesForArtwork({
  scenes = [],
  duration,
  visualAssets = {},
}: Pick<RenderPlan, 'scenes' | 'duration' | 'visualAssets'>): StoryboardScene[] {
  return scenes.map((scene, i) => {
    const isFilm = scene.kind === 'video'
    const presenter = isFilm ? 'circle' : scene.presenter
    const opens = !i && presenter === 'full' && scene.start < OPENING
    const isPlain = isFilm ? isTall(visualAssets[scene.materialId!]) : presenter === 'full'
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
