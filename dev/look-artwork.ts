import { validate } from '../src/desktop/render/artwork/candidate.ts'
import { scenesForArtwork } from '../src/desktop/render/artwork/room.ts'
import type { CompositionPlan } from '../src/desktop/render/composition/composition-plan.ts'
import type { Size } from '../src/desktop/render/composition/geometry.ts'
import { insertsOf } from '../src/desktop/render/planning/storyboard.ts'
import type { Material } from '../src/shared/library/library.ts'
import { artworkQuestion } from './stand-ins/models/language/artwork.ts'
import type { ChatQuestion } from './stand-ins/models/language/chat.ts'

/** A plan with the graphics that the demonstration's language model designs for it. */
export function withArtwork(plan: CompositionPlan, size: Size, materials: Material[] = []): CompositionPlan {
  const scenes = scenesForArtwork(plan)
  const asked = { ...size, duration: plan.duration, theme: plan.visualTheme, scenes, materials }
  const design = artworkQuestion.answer({ asked } as unknown as ChatQuestion) as string
  const inserts = insertsOf(scenes)
  return { ...plan, scenes, inserts, generatedArtwork: { ...validate(JSON.parse(design), materials), validated: true } }
}
