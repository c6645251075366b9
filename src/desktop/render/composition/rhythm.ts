import { inMilliseconds } from '../../../shared/seconds.ts'
import { drawnSubtitles, largeSentences } from '../../../shared/video/large-texts.ts'
import { aloneUntil, fromTheStart, itemsOf, type Message, READ } from '../../../shared/video/message.ts'
import { type Clause, clausesOf } from '../../../shared/video/pauses.ts'
import type { StoryboardScene } from '../../../shared/video/render-plan.ts'
import { AWAY, RESTS, type TalkReturn, talkWithin } from '../../../shared/video/talk-returns.ts'
import { saysTheSame } from '../../../shared/video/typesetting.ts'
import type { Showing, Telling } from './scene-plot.ts'
import type { Stage } from './stage.ts'

// Every two or three seconds there is something new to look at. Where what is said brings nothing, the picture changes.

/** The moments between two news at which something has to change: with a phrase where one begins soon. */
export function quietMoments({ plan, selection }: Stage, from: number, to: number, least = READ): number[] {
  const rest = RESTS[selection.pace]
  const phrases = [...(plan.subtitleCues ?? []), ...plan.cues].map(({ start }) => start).sort((a, b) => a - b)
  const moments: number[] = []
  for (let at = from + rest; to - at > least; at += rest) {
    const latest = Math.min(at + READ, to - least)
    at = phrases.find(start => start >= at && start <= latest) ?? at
    moments.push(at)
  }
  return moments
}

type Said = Message['items'][number]

const itemsIn = (message: Message, start: number, end: number): Said[] =>
  fromTheStart(message.items, aloneUntil(message, start, end))

const ALONE = 1.3 // seconds
const SLOW = 1 // what is listed faster comes row by row
const WHOLE = 1.2 // so long the whole list stands there in the end

/** What fills the frame within a scene beside the window: one text of it, or the talk with what is being said. */
export type Aside = { start: number; end: number; shows: Message } | TalkReturn

/** The talk comes back while a scene waits for its next item. */
export const returnsIn = (scene: StoryboardScene, { plan, selection }: Stage): Aside[] =>
  talkWithin(scene, selection, largeSentences(plan))

export function asidesOf({ start, end, message, scene }: Telling, stage: Stage): Aside[] {
  const items = itemsIn(message, start, end)
  const waits = returnsIn(scene!, stage)
  // What came before had the frame for itself, so the last one has it, too, before all stand there.
  const [before, last] = items.slice(-2)
  const isList = message.kind === 'rows' || message.kind === 'sides'
  if (!before || !last || !isList || last.at - before.at < SLOW || end - last.at < ALONE + WHOLE) return waits
  const shows: Message = { ...message, heading: '', items: [{ nth: items.length, ...last }] }
  return [...waits, { start: last.at, end: last.at + ALONE, shows }]
}

/** Beside a presenter who never fills the frame, what was said last does. */
export function postersOf({ start, end, message }: Telling, stage: Stage): Aside[] {
  const items = itemsIn(message, start, end)
  return items.flatMap(({ text, at }, k) => {
    const until = items[k + 1]?.at ?? end
    const [quiet] = quietMoments(stage, at, until)
    return quiet ? [{ start: quiet, end: until, shows: { kind: 'words', heading: text, items: [] } }] : []
  })
}

const LOOKED_AT = 2 // seconds more than a text needs

/**
 * A picture that has been looked at, with all that is noted about it, gives way to the talk alone: over newer words its
 * heading would belie what is being said. A film goes on by itself.
 */
export function withoutRest(entry: Showing, end: number, stage: Stage): Showing {
  const { start, scene, insert } = entry
  const { plan } = stage
  if (!scene || plan.inserts[insert]!.kind !== 'image') return entry
  const noted = itemsOf(scene).at(-1)?.at ?? start
  const isHeading = (said: Clause) => said.start < entry.end && saysTheSame(scene.heading, said.text)
  const headed = drawnSubtitles(plan).flatMap(clausesOf).findLast(isHeading)?.end ?? start
  const [at] = quietMoments(stage, Math.max(start + LOOKED_AT, noted, headed - RESTS[stage.selection.pace]), end, AWAY)
  return at ? { ...entry, end: at } : entry
}

/** A video that opens in a way of its own does so as long as its title stands alone. */
export function withOpening(entry: Telling, end: number, stage: Stage): Telling[] {
  const { message } = entry
  const opening: Telling = { ...entry, start: 0, standing: 'opening' }
  const at = itemsIn(message, 0, end)[0]?.at ?? end
  if (inMilliseconds(end - at) < READ + stage.pace) return [opening]
  return [
    { ...opening, end: at, message: { kind: 'words', heading: message.heading, items: [] } },
    { ...entry, start: at, standing: 'full' },
  ]
}
