import { inMilliseconds } from '../../../../shared/seconds.ts'
import { aloneUntil, fromTheStart, itemsOf } from '../../../../shared/video/message.ts'
import type { StoryboardScene } from '../../../../shared/video/render-plan.ts'
import { drawnOf } from '../zones.ts'

/** The scenes as a model hears of them: its texts come when the storyboard's own would, so none is late or stands alone. */
export const toldScenes = (scenes?: StoryboardScene[]): StoryboardScene[] =>
  drawnOf(scenes).map(scene => {
    const { heading, start, end } = scene
    const items = itemsOf(scene)
    const told = fromTheStart(items, aloneUntil({ heading, items }, start, end))
    return { ...scene, itemStarts: told.map(({ at }) => inMilliseconds(at)) }
  })
