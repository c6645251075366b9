import { inMilliseconds } from '../../../shared/seconds.ts'
import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import { CLOSING, PAUSE } from '../composition/scene-plot.ts'

/**
 * The scenes as artwork is designed for them. While the presenter waits in the window for the next scene, the last one
 * stays, as that of the whole video does until the end; and a video needs the middle of the frame, where a presenter who fills it has the face.
 */
export const scenesForArtwork = (scenes: StoryboardScene[], duration: number): StoryboardScene[] =>
  scenes.map((scene, i) => {
    const presenter = scene.kind === 'video' ? 'circle' : scene.presenter
    const next = scenes[i + 1]?.start ?? duration
    const waits = inMilliseconds(next - scene.end) < (scenes[i + 1] ? PAUSE : CLOSING)
    const stays = waits && (presenter === 'circle' || i === scenes.length - 1)
    return { ...scene, presenter, end: stays ? Math.max(scene.end, next) : scene.end }
  })
