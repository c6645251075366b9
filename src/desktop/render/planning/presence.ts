import { withoutTurns } from '../../../shared/video/line-breaks.ts'
import { messageOfScene, READ } from '../../../shared/video/message.ts'
import { clausesOf } from '../../../shared/video/pauses.ts'
import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import { kindOf } from '../../../shared/video/scene-kinds.ts'
import { PAUSE } from '../composition/scene-plot.ts'
import type { Cue } from './subtitles-in-script.ts'

// When whoever speaks fills the frame again: neither for a moment only, nor after too long, and in the end.

const VISIT = 3.2 // seconds: a shorter look at the presenter between two scenes is restless
const HEADED = 3 // so long a heading may stand alone

/**
 * What is said between two scenes beside the window belongs to the second one: either the presenter says both, or its
 * heading stands there meanwhile, unless that would be for long, or give a claim or an answer away.
 */
export const withoutVisits = (scenes: StoryboardScene[], cues: Cue[], fills: boolean): StoryboardScene[] =>
  scenes.map((one, i) => {
    const last = scenes[i - 1]
    const isNear = last?.presenter === 'circle' && one.presenter === 'circle' && one.start - last.end < VISIT
    if (!isNear || one.materialId) return one
    if (fills && isShort(one) && one.start - last.end >= READ) return { ...one, presenter: 'full' }
    const { kind, items } = messageOfScene(one)
    const earliest = Math.max(last.end - 0.1, kind === 'claim' || !items.length ? one.start : items[0]!.at - HEADED)
    const lead = cues.find(({ start }, n) => start >= earliest && cues[n - 1]?.ends)
    const asks = cues.some(({ text, start }) => start >= last.end && start < one.start && text.endsWith('？'))
    return lead && lead.start < one.start && !asks ? { ...one, start: Math.max(last.end, lead.start) } : one
  })

const isShort = (one: StoryboardScene): boolean => one.items.length < 3 && kindOf(one.type).drawn !== 'sides'

const AWAY = 16 // seconds
const AWAY_FOR_A_LIST = 28

/**
 * Nobody speaks from a small window for long: either the talk takes over with the last item of a scene, or all of a scene is
 * shown over it, if possible of one that lists little. Before the first one the title fills the frame.
 */
export function withFace(scenes: StoryboardScene[], cues: Cue[]): StoryboardScene[] {
  let seen = scenes[0]?.start ?? 0
  return scenes.map((one, i) => {
    const last = scenes[i - 1]
    if (last && one.start - last.end >= PAUSE) seen = one.start
    const most = one.materialId ? Number.POSITIVE_INFINITY : isShort(one) ? AWAY : AWAY_FOR_A_LIST
    const isLong = one.end - seen > most
    const first = isLong && one.presenter === 'circle' && withoutLast(one, cues, scenes[i + 1]?.start ?? one.end)
    if (first && first.end - seen <= most) {
      seen = one.end
      return first
    }
    const presenter = isLong ? 'full' : one.presenter
    if (presenter === 'full') seen = one.end
    return { ...one, presenter }
  })
}

const COUNTS_BOTH = /[两2][个条点种件样招]/ // 两个缺点 above one of them

/** The first of two things that are listed, where the sentence that brings the second one up goes on for long enough. */
function withoutLast(one: StoryboardScene, cues: Cue[], until: number): StoryboardScene | undefined {
  const { type, heading, items, itemStarts } = one
  const [first = 0, last = 0] = itemStarts
  const said = cues.findLast(({ start }) => start <= last)
  const isPair =
    items.length === 2 && isShort(one) && !kindOf(type).numbered && !COUNTS_BOTH.test(withoutTurns(heading))
  if (!isPair || !said || said.start - first < READ || until - said.start < VISIT) return undefined
  return { ...one, items: items.slice(0, 1), itemStarts: [first], end: said.start }
}

/** A video ends with whoever speaks: the last scene beside the window leaves them what is said last. */
export function withLastWords(one: StoryboardScene, cues: Cue[], duration: number): StoryboardScene {
  if (one.presenter !== 'circle' || one.materialId || cues.some(({ start }) => start >= one.end)) return one
  const told = Math.max(one.start, ...one.itemStarts) + READ
  const next = cues.flatMap(clausesOf).find(({ start }) => start >= told)
  const isLeft = next && duration - next.start >= READ
  return withoutLast(one, cues, duration) ?? (isLeft ? { ...one, end: next.start } : one)
}
