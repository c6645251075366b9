import { PAUSE } from './line-breaks.ts'
import { aloneUntil, fromTheStart, messageOfScene, READ } from './message.ts'
import { type Clause, clausesOf } from './pauses.ts'
import type { StoryboardScene } from './render-plan.ts'
import type { VisualElementSelection } from './visual-elements.ts'

// While a scene beside the window waits for its next item, the talk fills the frame, and says its sentences large.

export const RESTS = { calm: 3, balanced: 2.5, brisk: 2 } // seconds without anything new
export const AWAY = 3 // seconds: a shorter look at the talk between two pictures seems a mistake

export interface TalkReturn {
  start: number
  end: number
  says: Clause[]
}

export function talkWithin(
  scene: StoryboardScene,
  { presenter, presenterMode, pace, information }: VisualElementSelection,
  cues: readonly Clause[],
): TalkReturn[] {
  const isRound = presenterMode === 'fixed' && presenter === 'circle'
  if (scene.presenter !== 'circle' || scene.materialId || isRound) return []
  const message = messageOfScene(scene)
  const items = fromTheStart(message.items, aloneUntil(message, scene.start, scene.end))
  return items.flatMap(({ at }, k) => {
    const still = (items[k - 1]?.at ?? scene.start) + RESTS[pace]
    const said = cues.flatMap((cue): Clause[] => {
      const left = clausesOf(cue).filter(({ start }) => start >= still && start < at)
      return left.length ? [{ ...left[0]!, text: left.map(({ text }) => text).join(PAUSE) }] : []
    })
    // A sentence that has only just begun is the item's own.
    const end = said.length && at - said.at(-1)!.start < READ ? said.pop()!.start : at
    if (!said.length || end - said[0]!.start < AWAY) return []
    const says = said.map(({ text, start }, n) => ({ text, start, end: said[n + 1]?.start ?? end }))
    return [{ start: said[0]!.start, end, says: information.includes('subtitles') ? says : [] }]
  })
}
