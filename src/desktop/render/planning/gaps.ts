import { inMilliseconds } from '../../../shared/seconds.ts'
import { namesAmount } from '../../../shared/video/dictionary.ts'
import { MOST_SAID, saysNothing } from '../../../shared/video/large-texts.ts'
import { leadsOn, PAUSE, withoutTurns } from '../../../shared/video/line-breaks.ts'
import { messageOfScene, READ } from '../../../shared/video/message.ts'
import { type Clause, clausesOf } from '../../../shared/video/pauses.ts'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import { clausesInTitle, inWords, saysTheSame, tellsMostOf } from '../../../shared/video/typesetting.ts'
import { selectedVisualOptions } from '../../../shared/video/visual-elements.ts'
import { CLOSING, PAUSE as GAP, isSentence, lastsUntil } from '../composition/scene-plot.ts'
import { withFace, withLastWords, withoutVisits } from './presence.ts'
import { type Cue, tellsWhen, withEnds } from './subtitles-in-script.ts'

// What is large in the picture where the storyboard has no scene: the title, then the sentence that is said. No artwork
// is made for them.

const TITLE = 3 // seconds, where no sentence begins in time to end it
const LONGEST_TITLE = 5.5
const LONG = 3
const OPENS = 2 // so long the title stands before a scene that would come at once
const HEARD = 1.2 // so long a sentence stands at least: whoever hears it reads it sooner

export function withoutGaps(plan: RenderPlan): StoryboardScene[] {
  const { title, duration, scenes: planned = [], visualElements } = plan
  const fills = selectedVisualOptions(visualElements!, 'presenter').includes('full')
  if (!fills && saysTheSame(planned[0]!.heading, title)) return planned
  const cues = withEnds(plan)
  const says = visualElements!.information.includes('subtitles')
  const shown = afterTitle(plan, cues)
  const fitted = shown.map((one, i) => {
    if (!says) return one
    const timed = untilSaid(fromSaid(one, i ? '' : title, cues), cues)
    return fills && i === shown.length - 1 ? withLastWords(timed, cues, duration) : timed
  })
  const timed = withoutVisits(fitted, cues, fills)
  const scenes = fills ? withFace(timed, says ? cues : []) : timed
  const isTitle = ({ text }: Cue) => !!title && (saysTheSame(text, title) || saysTheSame(title, text))
  const fresh = cues.flatMap(cue => (isTitle(cue) ? afterwards(title, [cue], clausesOf(cue)[0]!.end) : cue)) // nobody reads the same twice
  const first = scenes[0]?.start ?? duration
  const due = titleEnd(title, fresh, cues.find(isTitle))
  const until = first - due < READ ? first : due // nothing else could be read meanwhile
  const hook = title && fills && says ? hookOf(cues, title, until) : []
  const opening = [...scene('scene-title', 'statement', clausesInTitle(title), 0, hook[0]?.start ?? until), ...hook]
  // Beside a presenter who never fills the frame, the composition writes what is said.
  if (!fills) return [...opening.map(one => ({ ...one, presenter: 'circle' as const })), ...scenes]
  const told = [...opening, ...scenes].flatMap((one, i, all) => {
    const next = all[i + 1]?.start
    // A shorter one isn't worth the way back to the window.
    const least = next && one.presenter === 'circle' && all[i + 1]!.presenter === 'circle' ? GAP : READ
    const left = i && one !== hook[0] ? afterwards('', cues, one.end) : afterwards(title, fresh, one.end)
    return says ? [one, ...sentences(left, one.end, next ?? duration, least)] : [one]
  })
  // Nobody ends a video alone: where nothing is said at its end, what it is about stands there once more.
  const { end } = told.at(-1)!
  const ending = duration - end < CLOSING ? duration : inMilliseconds(Math.max(end + 0.5, duration - CLOSING))
  const all = [...told, ...scene('scene-ending', 'statement', clausesInTitle(title), ending, duration)]
  return all.map((one, i, all) => {
    const next = all[i + 1]?.start
    // The opening ends with its title, a picture when it has been seen, a sentence with the next one, unless that only leads on.
    const isNear = next && isSentence(all[i + 1]!) && next - one.end < READ
    const isOver = !i || one.materialId || (next && isSentence(one) && !isNear)
    return isOver ? one : { ...one, end: lastsUntil(one, next, duration) }
  })
}

/** A title stays until something else is said, and as long as its own words are. */
function titleEnd(title: string, cues: Cue[], said?: Cue): number {
  const isDue = ({ start }: Clause) => start >= OPENS && start <= LONGEST_TITLE
  const clauses = cues.flatMap(clausesOf).filter(isDue)
  const next = cues.find(isDue) ?? clauses.find(({ text }) => !tellsMostOf(title, text))
  const told = said ?? clauses.at(-1)
  return next?.start ?? (told && told.start < LONGEST_TITLE ? Math.max(TITLE, told.end) : TITLE)
}

const STILL_SAID = 0.8 // seconds: what was said before needs no large type any more
const KNOWN = 0.3 // of its letters
const GOES_ON = /^\p{Script=Han}[了过着]/u // 我在银行坐柜台，坐了九年: alone it says something else

/** An amount or a question makes people stay. What the title lacks of the opening is large, too, once that has been read. */
function hookOf(cues: Cue[], title: string, until: number): StoryboardScene[] {
  const told = inWords(title)
  const isCatchy = (text: string) =>
    (text.endsWith('？') || namesAmount(text)) &&
    [...text].filter(char => told.includes(char)).length <= KNOWN * text.length
  return cues
    .flatMap(cue => {
      const clauses = clausesOf(cue)
      const catchy = clauses.findIndex(({ text }) => isCatchy(withoutTurns(text)))
      const from = catchy > 0 && GOES_ON.test(clauses[catchy]!.text) ? catchy - 1 : catchy
      const start = Math.max(OPENS, clauses[from]?.start ?? cue.end)
      const fresh = clauses.slice(from).filter(({ text }) => !tellsMostOf(title, text))
      if (!fresh.length || fresh.at(-1)!.end - start < STILL_SAID) return []
      return scene('scene-hook', 'presenter', fresh.map(({ text }) => text).join(PAUSE), start, until, HEARD)
    })
    .slice(0, 1)
}

/** What follows the title: of a sentence that has begun below it, the clauses that are left and tell more. */
const afterwards = (title: string, cues: Cue[], from: number): Cue[] =>
  cues.flatMap(cue => {
    const isNew = (text: string) => cue.start >= from || !tellsMostOf(title, text)
    const left = clausesOf(cue).filter(({ start, text }) => start >= from && isNew(text))
    return left.length ? [{ ...cue, text: left.map(({ text }) => text).join(PAUSE), start: left[0]!.start }] : []
  })

/**
 * A video opens with its title, also where the storyboard begins with something else. A scene that then has no time left is
 * left out; a picture of the user's own stays for longer.
 */
function afterTitle({ title, duration, scenes = [] }: RenderPlan, cues: Cue[]): StoryboardScene[] {
  const [first, ...rest] = scenes as [StoryboardScene, ...StoryboardScene[]]
  const { start, presenter, heading, materialId } = first
  if (!title || start >= OPENS || duration < OPENS + LONG) return scenes
  if (presenter === 'full' && saysTheSame(heading, title)) return [{ ...first, plain: true }, ...rest]
  const next = rest[0]?.start ?? duration
  const end = materialId ? Math.max(first.end, Math.min(next, OPENS + LONG)) : first.end
  const said = cues.find(cue => cue.start >= end)?.start ?? duration
  const stays = lastsUntil({ end }, Math.min(next, said), duration) - OPENS
  if (stays >= (presenter === 'full' ? READ : GAP)) return [{ ...first, start: OPENS, end }, ...rest]
  return materialId ? scenes : rest
}

/**
 * A scene beside the window whose heading would stand alone for long leaves the time before to what is said then. One that
 * says what the title or that sentence has just said never stands alone.
 */
function fromSaid(one: StoryboardScene, title: string, cues: Cue[]): StoryboardScene {
  if (one.presenter !== 'circle' || one.materialId) return one
  const { kind, items } = messageOfScene(one)
  if (kind === 'claim' || !items.length) return one
  const isKnown = saysTheSame(title, one.heading)
  const { at } = items[0]!
  const start = inMilliseconds(at - (isKnown ? 0 : READ))
  if (start - one.start >= GAP) {
    const said = cues.findIndex(
      ({ text, start, end }) => start < at && end > one.start && saysTheSame(text, one.heading),
    )
    const asks = cues.findLast(({ start }) => start < at)?.text.endsWith('？') // its answer comes at once
    if (said < 0) return { ...one, start: asks ? at : start }
    // Its first item comes with the sentence that leads to it, unless that would give an amount away.
    const leads = cues.find(({ start }, n) => n > said && start < at && at - start < GAP)
    const from = leads && !namesAmount(items[0]!.text) ? leads.start : at
    return { ...one, start: from, itemStarts: [from, ...one.itemStarts.slice(1)] }
  }
  return isKnown ? { ...one, itemStarts: [one.start, ...one.itemStarts.slice(1)] } : one
}

const STILL = 2.5 // seconds

/** A scene beside the window that has said everything makes room for the sentences that still belong to it. */
function untilSaid(one: StoryboardScene, cues: Cue[]): StoryboardScene {
  if (one.presenter !== 'circle' || one.materialId) return one
  const next = cues.find(({ start }) => start >= Math.max(one.start, ...one.itemStarts) + STILL)
  return next && one.end - next.start >= GAP ? { ...one, end: next.start } : one
}

function scene(id: string, type: string, text: string, start: number, end: number, least = READ): StoryboardScene[] {
  if (!text || inMilliseconds(end - start) < least) return []
  const says = { goal: text, heading: text, items: [text], itemStarts: [start] }
  const looks = { presenter: 'full', layout: 'center', animation: 'reveal' } as const
  return [{ id, type, ...says, ...looks, start, end, semanticTimingVersion: 1, plain: true }]
}

const EARLIER = 1.9 // seconds: what begins right before a scene leads on to it

/** The sentences of that time, each until the next one. What only leads to the next scene isn't worth large type. */
function sentences(all: Cue[], from: number, to: number, least: number): StoryboardScene[] {
  if (to - from < least) return []
  const cues = all.map(cue => saidBefore(cue, to))
  const isSaid = ({ start, end }: Cue) => start >= from && start + MOST_SAID * (end - start) <= to
  const last = cues.findLastIndex(cue => isSaid(cue) && (cue.ends || to - cue.start >= EARLIER))
  return cues.slice(0, last + 1).flatMap((cue, i) => {
    if (!isSaid(cue)) return []
    const next = cues[i + 1]?.start ?? to
    // A short one before a scene has its time, though what leads to that has begun.
    const end = lastsUntil(cue, Math.min(to, i < last ? next : Math.max(next, cue.start + HEARD)), to)
    return readable(clausesOf(cue), end, cue.ends).flatMap(({ text, start }, k, all) =>
      scene(`scene-${cue.id}${k ? `-${k}` : ''}`, 'presenter', text, start, all[k + 1]?.start ?? end, HEARD),
    )
  })
}

/** Of a sentence that goes on below the next scene, the clauses that are over by then. */
function saidBefore(cue: Cue, to: number): Cue {
  const over = clausesOf(cue).filter(({ end }) => end <= to)
  if (!over.length || cue.end <= to || to - cue.start < READ) return cue
  return { ...cue, text: over.map(({ text }) => text).join(PAUSE), end: over.at(-1)!.end, ends: true }
}

const isBrief = ({ text }: Clause): boolean => withoutTurns(text).length < 4

const COUNTS = /^第/ // 第二，吃完酸的马上刷 is no advice

/**
 * What a sentence says, in as many parts as can each be read, a question as a whole, and without what only fills it or leads
 * on to the next text.
 */
function readable(said: Clause[], end: number, isWhole: boolean): Clause[] {
  const last = said.at(-1)!
  const begins = !isWhole && (leadsOn(last.text) || (said.length > 1 && isBrief(last))) // 后来我才明白，脚凉，
  const clauses = begins ? said.slice(0, -1) : said
  if (!clauses.length) return []
  const telling = clauses.filter(({ text }, k) => !saysNothing(text) || (COUNTS.test(text) && k < clauses.length - 1))
  const asks = clauses.at(-1)!.text.endsWith('？')
  return telling.reduce<Clause[]>((parts, clause) => {
    const before = parts.at(-1)
    const isRead = before && clause.start - before.start >= READ && end - clause.start >= READ
    if (before && (asks || !isRead || isBrief(clause) || tellsWhen(before.text))) before.text += PAUSE + clause.text
    else parts.push({ ...clause })
    return parts
  }, [])
}
