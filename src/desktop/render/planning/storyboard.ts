import type { Material } from '../../../shared/library/library.ts'
import { inMilliseconds } from '../../../shared/seconds.ts'
import { namesAmount, wordsOf } from '../../../shared/video/dictionary.ts'
import { motionIsGenerated } from '../../../shared/video/generated-motion.ts'
import { saysNothing } from '../../../shared/video/large-texts.ts'
import { PAUSE, withoutTurns } from '../../../shared/video/line-breaks.ts'
import { withPauses } from '../../../shared/video/pauses.ts'
import type { MaterialInsert, RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import { sceneKinds } from '../../../shared/video/scene-kinds.ts'
import type { ChatRequest } from '../../../shared/video/storyboard-chunks.ts'
import { fromCues } from '../../../shared/video/subtitle-track.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import { inWords } from '../../../shared/video/typesetting.ts'
import { selectedVisualOptions, type VisualElementSelection } from '../../../shared/video/visual-elements.ts'
import { soundFocus } from '../composition/material-focus.ts'
import { GENERATED_MOTION_RULES, storyboardRules } from './prompts/storyboard-rules.ts'
import { shortText, spoken } from './turns.ts'

// Scenes that explain what is being said, each tied to the moment at which the narration says it.

export const types = Object.keys(sceneKinds)
export const layouts = ['center', 'split', 'stack', 'grid'] as const
export const animations = ['build', 'flow', 'reveal', 'pulse', 'count', 'drift'] as const

/** What the model plans from; its keys keep this order. */
export interface StoryboardRequest {
  script: string
  duration: number
  segments: (SubtitleCue & { index: number })[]
  materials: unknown[]
  selection?: VisualElementSelection | null
  aspectRatio: string
}

export const messages = ({
  script,
  duration,
  segments,
  materials,
  selection,
  aspectRatio,
}: StoryboardRequest): ChatRequest['messages'] => {
  const rules = storyboardRules(layouts, animations)
  return [
    { role: 'system', content: motionIsGenerated(selection) ? `${rules}\n${GENERATED_MOTION_RULES}` : rules },
    { role: 'user', content: JSON.stringify({ script, duration, segments, materials, selection, aspectRatio }) },
  ]
}

export interface StoryboardContext {
  segments: Pick<SubtitleCue, 'text' | 'start' | 'end'>[]
  duration: number
  materials: Pick<Material, 'id' | 'kind' | 'duration'>[]
  selection?: VisualElementSelection | null
}

/** The scenes of a reply that hold together; the others are left out. */
export function validate(raw: { scenes?: unknown }, context: StoryboardContext): StoryboardScene[] {
  const { duration, selection } = context
  if (!Array.isArray(raw.scenes) || !selection?.information.some(kind => kind !== 'subtitles')) return []
  const scenes: StoryboardScene[] = []
  for (const [position, reply] of raw.scenes.slice(0, Math.max(24, Math.ceil(duration / 3))).entries()) {
    const scene = reply && sceneOf(reply, position, { ...context, selection }, scenes.at(-1)?.end ?? 0)
    if (scene) scenes.push(scene)
  }
  return scenes
}

type Reply = Partial<Record<string, unknown>>

const SHORTEST = 1.5 // seconds
const LONGEST = 14 // a list has that twice: all of it is there in the end

function sceneOf(
  reply: Reply,
  position: number,
  context: StoryboardContext & { selection: VisualElementSelection },
  earliest: number,
): StoryboardScene | undefined {
  const { segments, duration, materials, selection } = context
  const free = motionIsGenerated(selection)
  const { type, segmentStart: first, segmentEnd: last } = reply
  const known = typeof type === 'string' && type && (free ? type.length <= 40 : types.includes(type))
  if (!known || type === 'presenter') return undefined
  if (!isIndex(first, segments) || !isIndex(last, segments) || last < first) return undefined

  const stop = Math.min(duration, segments[last]!.end)
  const trigger = triggerOf(reply, segments, first, last)
  const said = inMilliseconds(trigger.time + Math.min(0.25, 0.08 * (stop - trigger.time)))
  // A call to action is short: it comes a little earlier.
  const start = type === 'closing' && said >= earliest ? Math.max(earliest, Math.min(said, stop - SHORTEST)) : said
  if (start < earliest || stop - start < SHORTEST) return undefined

  const material = materials.find(({ id }) => id === reply.materialId)
  const [heading, goal] = [shortText(reply.heading), withoutTurns(shortText(reply.goal))]
  const items = (Array.isArray(reply.items) ? reply.items : [])
    .map(item => shortText(item))
    .filter(Boolean)
    .slice(0, 4)
  if ((type === 'material' && !material) || !heading || !goal || !items.length) return undefined
  if (stop - start > (items.length > 1 && !material ? 2 : 1) * LONGEST) return undefined

  const asked = Number.isFinite(reply.sourceStart) ? (reply.sourceStart as number) : 0
  const sourceStart = Math.max(0, asked)
  const available = !material
    ? Number.POSITIVE_INFINITY
    : material.kind === '图片'
      ? 6
      : (material.duration ?? Number.NaN) - sourceStart
  const end = Math.min(stop, start + available)
  if (!(end - start >= SHORTEST)) return undefined

  const times = itemTimes(reply, items, segments, trigger.index, last, { start, end })
  // A picture may go before all about it is said: the subtitle tells what comes too late for it.
  const isRead = (_: unknown, i: number) => !i || end === stop || times[i]! <= end - SHORTEST

  const focus = material && soundFocus(reply.focus)
  const layout = free ? shortText(reply.layout) || 'custom' : oneOf(layouts, reply.layout, 'stack')
  return {
    id: `scene-${position}`,
    type,
    goal,
    heading,
    items: items.filter(isRead),
    itemStarts: times.filter(isRead),
    start,
    end,
    semanticTimingVersion: 1,
    presenter: presenterOf(reply, selection),
    layout,
    animation: oneOf(animations, reply.animation, 'build'),
    ...(focus && { focus }),
    ...(material && { materialId: material.id, sourceStart, kind: material.kind === '图片' ? 'image' : 'video' }),
  }
}

const isIndex = (value: unknown, list: unknown[]): value is number =>
  Number.isInteger(value) && list[value as number] !== undefined

const oneOf = (list: readonly string[], value: unknown, otherwise: string): string =>
  list.find(one => one === value) ?? otherwise

function presenterOf(reply: Reply, selection: VisualElementSelection): StoryboardScene['presenter'] {
  const allowed = selectedVisualOptions(selection, 'presenter')
  const wanted = reply.presenter === 'full' ? 'full' : 'circle'
  if (allowed.includes(wanted)) return wanted
  return allowed.includes('circle') ? 'circle' : 'full'
}

const EARLIEST = 1.2 // seconds: a figure or the point of a sentence isn't given away
const HEADED = 1.2 // so long a heading stands alone, unless something is said sooner
const FIGURE = /[\d一二两三四五六七八九十百千万]/

interface Moment {
  at: number // when a phrase is spoken
  end: number
  since: number // from when on the voice is coming to it
}

/**
 * When a phrase is spoken within its segment; nothing when the segment doesn't hold it. Whoever names an item may quote the
 * last words that say it: the voice comes to it with the clause that has its first ones, `after` the item before.
 */
function momentOf(
  phrase: string,
  { text, start, end }: StoryboardContext['segments'][number],
  item = phrase,
  after = Number.NEGATIVE_INFINITY,
): Moment | undefined {
  const whole = spoken(text)
  const quoted = phrase ? whole.indexOf(phrase) : -1
  if (quoted < 0) return undefined
  const letter = (end - start) / whole.length
  const told = after >= start && after < end ? Math.round((after - start) / letter) : 0
  // What the item before has taken doesn't bring this one up, too: its own words do.
  const own = [...whole].findIndex((_, n) => n >= told && n < whole.length - 1 && item.includes(whole.slice(n, n + 2)))
  const at = quoted < told && own >= 0 ? own : quoted
  let first = Math.min(told, at)
  while (first < at && !item.includes(whole.slice(first, first + 2))) first++
  let [clause, next, leads] = [0, 0, false]
  for (const part of text.split(PAUSE)) {
    if (next <= first && !leads) clause = next
    leads = saysNothing(part) // 第二句，房屋维修由租客承担
    next += spoken(part).length
  }
  const latest = (FIGURE.test(phrase) ? at : first) - EARLIEST / letter
  const since = Math.max(clause < told ? first : clause, latest)
  return { at: start + letter * at, end: start + letter * (at + phrase.length), since: start + letter * since }
}

/** The segment and the moment at which the narration brings a scene up. */
function triggerOf(reply: Reply, segments: StoryboardContext['segments'], first: number, last: number) {
  const phrase = spoken(reply.triggerText)
  for (let index = first; index <= last; index++) {
    const moment = momentOf(phrase, segments[index]!)
    if (moment) return { index, time: moment.at }
  }
  const asked = reply.triggerSegment
  const index = isIndex(asked, segments) && asked >= first && asked <= last ? asked : first
  return { index, time: segments[index]!.start }
}

/** Where a reply names more moments than items, those count whose words an item has. */
function momentsOf(items: string[], ...lists: unknown[]): [segments: unknown[], phrases: unknown[]] {
  const [segments, phrases] = lists.map(list => (Array.isArray(list) ? list : [])) as [unknown[], unknown[]]
  const own = phrases.map(phrase => items.some(item => spoken(item).includes(spoken(phrase))))
  if (phrases.length <= items.length || own.filter(Boolean).length !== items.length) return [segments, phrases]
  return [segments.filter((_, n) => own[n]), phrases.filter((_, n) => own[n])]
}

const AMOUNT = /\d[\d.]*(?:[到至~-]\d[\d.]*)?/
const NUMERAL = '[零一二两三四五六七八九十百千万点]'

/** An amount that is said only after the segment which brings its item up: nobody reads the answer before it is given. */
function amountIn(item: string, segments: StoryboardContext['segments'], first: number, triggered: number) {
  const [figures = wordsOf(withoutTurns(item)).find(namesAmount) ?? ''] = AMOUNT.exec(item) ?? []
  const words = inWords(figures)
  if (words.length < 2) return undefined
  const short = words.replace(/(?<=[百千万].)[十百千]$/, '$&?') // 三千五
  const said = new RegExp(`(?<!${NUMERAL}|\\d)(?:${short}|${spoken(figures)})(?!${NUMERAL}|\\d)`)
  const index = segments.findIndex(({ text }, n) => n >= first && said.test(spoken(text)))
  return index > triggered ? { index, amount: said.exec(spoken(segments[index]!.text))![0] } : undefined
}

/** An item appears as soon as the voice comes to it, and stays long enough to be read. */
function itemTimes(
  { itemSegments, itemTriggers }: Reply,
  items: string[],
  segments: StoryboardContext['segments'],
  first: number,
  last: number,
  { start, end }: { start: number; end: number },
): number[] {
  const [asked, phrases] = momentsOf(items, itemSegments, itemTriggers)
  let after: number | undefined
  return items.map((item, i) => {
    const named = asked[i]
    const inRange = isIndex(named, segments) && named >= first && named <= last
    const found = segments.findIndex(
      ({ text }, index) => index >= first && index <= last && spoken(item) && spoken(text).includes(spoken(item)),
    )
    const spread = first + Math.floor((i * (last - first + 1)) / items.length)
    const triggered = inRange ? named : found >= 0 ? found : spread
    const later = amountIn(item, segments.slice(0, last + 1), first, triggered)
    const segment = segments[later?.index ?? triggered]!
    const known = Number.isInteger(named) || found >= 0
    const time = known ? segment.start : start + ((end - start) * i) / items.length
    const moment = momentOf(later?.amount ?? (spoken(phrases[i]) || spoken(item)), segment, spoken(item), after)
    const said = moment ?? { at: time, end: time, since: time }
    after = said.end
    const headed = i ? start : Math.min(said.at, start + HEADED)
    return inMilliseconds(Math.max(start, Math.min(Math.max(headed, said.since), end - 0.6)))
  })
}

/** What the scenes show of the user's materials. */
export const insertsOf = (scenes: StoryboardScene[]): MaterialInsert[] =>
  scenes.flatMap(({ materialId, start, end, sourceStart = 0, kind, heading }) =>
    materialId ? [{ materialId, start, end, sourceStart, kind, layout: 'cover' as const, heading }] : [],
  )

/** Brings scenes that were timed in another way to their spoken moments; each keeps its id and its end. */
export function refreshTiming(
  plan: RenderPlan,
  materials: StoryboardContext['materials'],
  selection?: VisualElementSelection | null,
): RenderPlan {
  const segments = withPauses(fromCues(plan.cues), plan.cues)
  const { duration, scenes = [] } = plan
  const refreshed = scenes.map((scene): StoryboardScene => {
    if (scene.semanticTimingVersion === 1) return scene
    const covered = segments.flatMap(({ start, end }, index) =>
      end > scene.start + 0.001 && start < scene.end - 0.001 ? [index] : [],
    )
    const reply = { ...scene, segmentStart: covered[0], segmentEnd: covered.at(-1) }
    const [timed] = validate({ scenes: [reply] }, { segments, duration, materials, selection })
    if (!timed) return scene
    return {
      ...scene,
      start: Math.max(scene.start, timed.start),
      itemStarts: timed.itemStarts.map(time => Math.max(scene.start, Math.min(time, scene.end - 0.3))),
      semanticTimingVersion: 1,
    }
  })
  const inserts = plan.inserts.map(insert => {
    const owner = scenes.findIndex(
      ({ materialId, start }) => materialId === insert.materialId && Math.abs(start - insert.start) <= 0.001,
    )
    return owner < 0 ? insert : { ...insert, start: refreshed[owner]!.start, end: refreshed[owner]!.end }
  })
  return { ...plan, scenes: refreshed, inserts }
}
