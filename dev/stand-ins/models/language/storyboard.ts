import type { VisualTheme } from '../../../../src/shared/video/color-themes.ts'
import { wordsOf } from '../../../../src/shared/video/dictionary.ts'
import { cleanText } from '../../../../src/shared/video/subtitle-text.ts'
import { widthOf } from '../../../../src/shared/video/typesetting.ts'
import { breaths } from '../../../content/presenters/voice/reading.ts'
import type { QuestionKind } from './chat.ts'
import { anything, fields, type SceneType, type Thought, TOPIC } from './library.ts'

// Plans the pictures of a narration. The model knows what to show with its own sentences; any other text is shown
// sentence by sentence: its figures as figures, else its first clause as the heading and the others as points.

interface Segment {
  index: number
  text: string
  start: number
  end: number
}

interface Material {
  id: string
  name: string
  duration: number
  description?: string
}

/** What a picture adds when certain words of a segment are said. */
interface Point {
  text: string
  segment: number
  words?: string
}

/** What a picture says, and the segments with which it is shown. */
interface Picture {
  heading: string
  type: SceneType
  points: Point[]
  first: number
  last: number
}

const SHORTEST = 1.8 // seconds
const LONGEST = 12.5
const READ = 2 // to read a note

const spoken = (text: string) => text.replace(/[\p{P}\p{S}\s]/gu, '')

/** The longest stretch that two texts have in common. */
function shared(one: string, other: string): string {
  let longest = ''
  for (let at = 0; at < one.length; at++)
    while (at + longest.length < one.length && other.includes(one.slice(at, at + longest.length + 1)))
      longest = one.slice(at, at + longest.length + 1)
  return longest
}

/** What a narration speaks of, when it is one that can speak of anything. */
function topicIn(whole: string): string | undefined {
  for (const { says } of anything.flatMap(({ openings }) => openings.flatMap(({ lines }) => lines))) {
    const [before, after] = says.split(TOPIC).map(spoken)
    const match = after && new RegExp(`${before}(.{1,40}?)${after}`).exec(whole)
    if (match) return match[1]
  }
}

/** Pictures of the model's own sentences, where the narration has them. */
function knownPictures(segments: Segment[]): Picture[] {
  const texts = segments.map(({ text }) => spoken(text))
  const whole = texts.join('')
  const owners = texts.flatMap((text, index) => Array<number>(text.length).fill(index))
  const topic = topicIn(whole)
  const told = (text: string) => text.replaceAll(TOPIC, topic ?? '')

  /** A note comes with the words of its sentence that it repeats, unless that leaves no time to read it. */
  const pointOf = (note: string, first: number, last: number, end: number): Point => {
    const [named = ''] = note.split('、') // of several things the first
    const said = breaths(named).flatMap(({ tokens }) => tokens.flatMap(({ say }) => say))
    let point: Point = { text: note, segment: first }
    for (let segment = first; segment <= last; segment++) {
      const words = shared(said.join(''), texts[segment]!)
      if (words.length > (point.words ?? '.').length) point = { text: note, segment, words }
    }
    const { start, end: stop } = segments[point.segment]!
    const text = texts[point.segment]!
    const at = start + ((stop - start) * text.indexOf(point.words ?? '')) / text.length
    return end - at < READ ? { text: note, segment: point.segment } : point
  }

  const locate = ({ heading, type, lines }: Thought): Picture[] => {
    const found = lines.flatMap(({ says, shows }) => {
      const text = spoken(told(says))
      const at = whole.indexOf(text)
      return at < 0 ? [] : [{ shows: told(shows), first: owners[at]!, last: owners[at + text.length - 1]! }]
    })
    if (!found.length) return []
    const { last } = found.at(-1)!
    const points = found.map(line => pointOf(line.shows, line.first, line.last, segments[last]!.end))
    return [{ heading: told(heading), type, points, first: found[0]!.first, last }]
  }
  return [...fields.flat(), ...(topic ? anything : [])]
    .flatMap(({ openings, thoughts, endings }) => [...openings, ...thoughts, ...endings].flatMap(locate))
    .sort((a, b) => a.first - b.first)
}

/** What only leads into a clause, or counts it. */
const LEADS =
  /^(其实|所以|但是|而且|那么|然后|接着|首先|其次|最后|另外|还有|第[一二三四五六](?![次天年月周个名位批眼口])步?|[0-9]+[、.]|来|好)+(?=.{4})/
const ONLY_COUNTS = /^(第[一二三四五六]步?|首先|其次|然后|最后|另外|还有|其实|所以|但是|来|好|对)$/
const MOST = 16 // type sizes of a heading or a point

/** A clause as it is written, where need be cut after a whole word. */
function core(clause: string): string {
  const text = clause.replace(LEADS, '')
  if (widthOf(text) <= MOST) return text
  let short = ''
  for (const word of wordsOf(text)) {
    if (widthOf(short + word) > MOST) break
    short += word
  }
  return short.replace(/[的了吗呢吧啊和与把在\s]+$/, '') || text.slice(0, MOST)
}

interface Clause {
  text: string
  segment: number // in which it begins
  ends: boolean // a sentence
  halves?: boolean // a long one
}

const CLAUSE = /(?:[^，,。！？!?；;：:\n]|(?<=\d)[,:](?=\d))+[，,。！？!?；;：:\n”"]*/g

/** The clauses of a script as it was written; without marks every subtitle is one, and a pause ends a sentence. */
function clausesOf(script: string, segments: Segment[]): Clause[] {
  if (!/[，。！？；,!?;]/.test(script))
    return segments.map(({ text, index, end }, i) => {
      return { text, segment: index, ends: (segments[i + 1]?.start ?? end + 1) - end > 0.25 }
    })
  const owners = segments.flatMap(({ text, index }) => Array<number>(spoken(text).length).fill(index))
  let at = 0
  return (script.match(CLAUSE) ?? []).flatMap(clause => {
    const segment = owners[Math.min(at, owners.length - 1)]!
    at += spoken(cleanText(clause)).length
    const bare = clause.replace(/^\s+|[\s，,。！？!?；;：:]+(?=[”"]?\s*$)|\s+$/g, '')
    const quoted = /^[^“”]*(?:“[^“”]*”[^“”]*)*$/.test(bare) // and not cut in the middle
    const text = quoted ? bare : bare.replace(/[“”]/g, '')
    return spoken(text) ? [{ text, segment, ends: /[。！？!?\n]/.test(clause), halves: /[；;]/.test(clause) }] : []
  })
}

const NUMBER = String.raw`[-−]?[¥￥$]?\d[\d.,]*(?:\s*[-–~—至到]\s*\d[\d.,]*)?`
const UNIT =
  '%|％|℃|°C|元|块钱?|秒|分钟|小时|天|周|个月|年|岁|倍|万|亿|折|个|次|斤|克|米|公里|升|毫升|GB|TB|MB|mAh|W|Hz|kg|cm|mm'
/** What is counted, and the figure with which a clause ends. */
const FIGURE = new RegExp(
  `^(.*?)(?:是|为|到|约|只要|只需|大约|一共|总共)?\\s*(${NUMBER}\\s*(?:${UNIT})(?:起|左右|以上|以下|以内)?)$`,
)

const TURNS = /^(?:不是|别|不要)(.+)$/
const STEPS = /^(?:第[一二三四五六]|首先|先|然后|接着|最后)/

const MOST_POINTS = 4
const MOST_OF_A_TITLE = 16 // characters

/** Points that a picture has no room for join its last one, as far as that can be read. */
function withinRoom(points: Point[]): Point[] {
  const shown = points.slice(0, MOST_POINTS)
  const last = shown.at(-1)!
  const all = [last, ...points.slice(MOST_POINTS)].map(({ text }) => text).join('、')
  return widthOf(all) <= MOST ? [...shown.slice(0, -1), { ...last, text: all }] : shown
}

/** What makes one expect a list: 记住一个比例 */
const ANNOUNCES = /[一二两三四五六几\d][个点步样种件招条]/

/** Is everything in a sentence one of the same kind? 一勺料酒，两勺生抽，三勺白糖 */
function isList(points: Point[]): boolean {
  const widths = points.map(({ text }) => widthOf(text))
  return points.length > 2 && Math.max(...widths) <= 7 && Math.max(...widths) - Math.min(...widths) <= 2
}

const HEDGES = /差不多|大概|大约|将近/g

/** Of more than two, those that come last belong together: 只减月供，省18万 */
function inPairs(points: Point[]): Point[] {
  const [one, two] = points.slice(-2)
  const text = points.length > 2 && `${one!.text}，${two!.text}`
  return text && widthOf(text) <= MOST ? inPairs([...points.slice(0, -2), { ...one!, text }]) : points
}

/** A figure that comes soon, what it counts, and what else the sentence says. */
function figureIn(points: Point[]): Pick<Picture, 'heading' | 'points'> | undefined {
  const at = points.findIndex(({ text }) => FIGURE.test(text) && !/\d.*、/.test(text)) // 贷100万、30年 only says of what
  const point = points[at]
  if (!point || at > 1) return
  const [, before = '', figure = ''] = FIGURE.exec(point.text)!
  const what = before.replace(HEDGES, '').trim()
  const others = (used: Point[]) => inPairs(points.filter(other => !used.includes(other))).slice(0, 2)
  // 30 分钟充到 60%: the first figure belongs to the second one.
  if (/\d/.test(what)) {
    const heading = (points[at - 1] ?? point).text
    return { heading, points: [{ ...point, text: figure }, ...others([points[at - 1] ?? point])] }
  }
  // 省了 30%: what stands before the figure is too little for a heading.
  if (at && what.length < 4)
    return { heading: points[0]!.text, points: [{ ...point, text: what + figure }, ...others([points[0]!, point])] }
  if (what.length < 2) return
  return { heading: what, points: [{ ...point, text: figure }, ...others([point])] }
}

/** The picture of one sentence, or of so much of it as a picture has time for; `before` is what the last one was about. */
function pictureOf(
  clauses: Clause[],
  texts: string[],
  place: 'opens' | 'closes' | 'between',
  before?: string,
): Omit<Picture, 'last'>[] {
  const said = clauses.filter(({ text }) => !ONLY_COUNTS.test(text))
  const points = said.map(({ text, segment }): Point => {
    return { text: core(text), segment, words: shared(spoken(cleanText(text)), texts[segment]!) }
  })
  // 能，但要先备案: an answer in a word is no heading.
  if (place === 'between' && points.length > 1 && points[0]!.text.length < 3) {
    const [one, two] = points.splice(0, 2) as [Point, Point]
    points.unshift({ ...one, text: `${one.text}，${two.text}` })
  }
  // The first picture has to win whoever scrolls by: it says as much of the first sentence as a title holds.
  while (place === 'opens' && points.length > 1 && points[0]!.text.length + points[1]!.text.length < MOST_OF_A_TITLE) {
    const [one, two] = points.splice(0, 2) as [Point, Point]
    points.unshift({ ...one, text: `${one.text}，${two.text}` })
  }
  const [lead, ...rest] = points
  if (!lead) return []
  const first = clauses[0]!.segment
  const heading = lead.text
  const others = withinRoom(rest.length ? rest : [lead])
  // Whoever fills the frame says one thing after the other.
  if (place !== 'between')
    return [{ heading, type: place === 'opens' ? 'statement' : 'closing', points: others, first }]
  if (before && ANNOUNCES.test(before) && isList(points))
    return [{ heading: before, type: 'network', points: withinRoom(points), first }]
  const figure = figureIn(points)
  if (figure) return [{ ...figure, type: 'price', first }]
  if (points.length === 2 && TURNS.test(said[0]!.text) && /^(而是|是|要)/.test(said[1]!.text))
    return [{ heading: before?.split('，')[0] ?? heading, type: 'comparison', points, first }]
  const type = said.some(({ text }) => STEPS.test(text)) && rest.length > 1 ? 'process' : 'network'
  return [{ heading, type, points: others, first }]
}

const ENOUGH = 2.2 // seconds for a picture; a shorter sentence shares that of the next one
const TOO_LONG = 9
const LONG = 5

/** The clause that begins the last sentence, or the last two where that one is over too soon. */
function farewellIn(clauses: Clause[], all: Segment[]): number {
  const begins = clauses.flatMap((_, i) => (!i || clauses[i - 1]!.ends ? [i] : []))
  const [before, last] = [begins.at(-2) ?? 0, begins.at(-1)!]
  const startOf = (i: number) => all[clauses[i]!.segment]!.start
  return all.at(-1)!.end - startOf(last) < ENOUGH && startOf(last) - startOf(before) < 3.5 ? before : last
}

/** Pictures of sentences that the model has never seen. */
function newPictures(segments: Segment[], all: Segment[], clauses: Clause[]): Picture[] {
  const [from, to] = [segments[0]!.index, segments.at(-1)!.index]
  const texts = all.map(({ text }) => spoken(text))
  const own = clauses.filter(({ segment }) => from <= segment && segment <= to)
  const farewell = farewellIn(own, all)
  const parts: Clause[][] = []
  for (const [i, clause] of own.entries()) {
    const part = parts.at(-1)
    const before = own[i - 1]
    const lasts = part ? all[clause.segment]!.start - all[part[0]!.segment]!.start : 0
    const begins = i === farewell || /^(第[一二三四五六](?![次眼口])|首先)/.test(clause.text)
    // What is left of a sentence has to be enough for a picture.
    const next = own.findIndex((other, k) => k > i && own[k - 1]!.ends && other.segment > clause.segment)
    const left = (next < 0 ? all.at(-1)!.end : all[own[next]!.segment]!.start) - all[clause.segment]!.start
    const most = left < ENOUGH ? LONGEST : before?.halves ? LONG : TOO_LONG
    const isOver = i > farewell ? false : before?.ends ? lasts >= (begins ? SHORTEST : ENOUGH) : lasts > most
    if (!part || (isOver && clause.segment > before!.segment)) parts.push([clause])
    else part.push(clause)
  }
  let before: string | undefined
  return parts.flatMap((part, i) => {
    const last = (parts[i + 1] ? parts[i + 1]![0]!.segment : to + 1) - 1
    const place = part[0]!.segment === 0 ? 'opens' : last === all.length - 1 ? 'closes' : 'between'
    const pictures = pictureOf(part, texts, place, before)
    before = pictures.at(-1)?.heading
    return pictures.map(picture => ({ ...picture, last: Math.max(picture.first, last) }))
  })
}

/** Every part of the narration has its picture, or the presenter alone where there is little to show. */
function picturesOf(segments: Segment[], script: string): Picture[] {
  const known = knownPictures(segments)
  const isNew = ({ index }: Segment) => !known.some(({ first, last }) => first <= index && index <= last)
  const runs: Segment[][] = []
  for (const segment of segments.filter(isNew)) {
    const run = runs.at(-1)
    if (run?.at(-1)?.index === segment.index - 1) run!.push(segment)
    else runs.push([segment])
  }
  const clauses = clausesOf(script, segments)
  const all = [...known, ...runs.flatMap(run => newPictures(run, segments, clauses))].sort((a, b) => a.first - b.first)
  return all.map(picture => {
    let { first, last } = picture
    while (segments[last]!.end - segments[first]!.start > LONGEST && last > first) last--
    const points = picture.points.filter(({ segment }) => segment <= last)
    // A figure alone doesn't tell what it counts.
    if (picture.type === 'price' && points.length === 1) points.push({ ...points[0]!, text: picture.heading })
    return { ...picture, last, points }
  })
}

const MOVES: Record<SceneType, [layout: string, animation: string]> = {
  process: ['stack', 'flow'],
  features: ['grid', 'build'],
  comparison: ['split', 'reveal'],
  price: ['center', 'count'],
  statement: ['center', 'reveal'],
  closing: ['center', 'pulse'],
  timeline: ['stack', 'flow'],
  network: ['stack', 'build'],
}

/** Each material goes to the picture that speaks of it, else to the next one that is free. */
function placeMaterials(pictures: Picture[], segments: Segment[], materials: Material[]): Map<number, Material> {
  const places = new Map<number, Material>()
  for (const material of materials) {
    const names = wordsOf(`${material.name} ${material.description ?? ''}`).filter(word =>
      /^[\p{L}\d]{2,}$/u.test(word),
    )
    const speaksOf = ({ first, last }: Picture) =>
      segments.slice(first, last + 1).some(({ text }) => names.some(name => text.includes(name)))
    // A video begins with its title.
    const free = pictures.map((_, i) => i).filter(i => !places.has(i) && (i || pictures.length === 1))
    const place = free.find(i => speaksOf(pictures[i]!)) ?? free[Math.floor(free.length / 2)]
    if (place !== undefined) places.set(place, material)
  }
  return places
}

/** A figure, two sides and a long list need the frame; otherwise the presenter comes back to it after every such picture. */
function standingIn(pictures: Picture[]): ('full' | 'circle')[] {
  const standing: ('full' | 'circle')[] = []
  for (const { type, points } of pictures) {
    const needsFrame = type === 'price' || type === 'comparison' || points.length > 3
    const speaks = type === 'statement' || type === 'closing'
    standing.push(speaks || (!needsFrame && standing.at(-1) === 'circle') ? 'full' : 'circle')
  }
  return standing
}

interface Asked {
  script: string
  segments: Segment[]
  materials: Material[]
}

function planStoryboard({ script, segments, materials }: Asked): object {
  // The last one stays until the video is over.
  const lastsFor = ({ first, last }: Picture) =>
    segments[last]!.end - segments[first]!.start + (last === segments.length - 1 ? 0.3 : 0)
  const pictures = picturesOf(segments, script).filter(
    picture => picture.points.length && lastsFor(picture) >= SHORTEST,
  )
  const places = placeMaterials(pictures, segments, materials)
  const standing = standingIn(pictures)
  return {
    title: pictures[0]?.heading ?? '',
    emphasis: [],
    inserts: materials.slice(0, 6).map(({ id, duration }, i) => ({
      cueIndex: 2 + i * 4,
      materialId: id,
      sourceStart: 0,
      duration: Math.min(4, duration),
      layout: 'cover',
    })),
    scenes: pictures.map(({ heading, type, points, first, last }, i) => {
      const material = places.get(i)
      const [layout, animation] = MOVES[type]
      return {
        segmentStart: first,
        segmentEnd: last,
        triggerSegment: first,
        triggerText: segments[first]!.text,
        itemSegments: points.map(({ segment }) => segment),
        itemTriggers: points.map(({ segment, words }) => words ?? segments[segment]!.text),
        type: material ? 'material' : type,
        goal: `让观众看懂：${heading}`,
        heading,
        items: points.map(point => point.text),
        layout,
        animation,
        presenter: material ? 'circle' : standing[i],
        materialId: material?.id ?? '',
        sourceStart: 0,
      }
    }),
    visualTheme: coloursFor(segments[0]?.text ?? ''),
  }
}

/** Background, panel, text and accent: strong enough to stop a thumb. */
const COLOURS = [
  ['#1B1464', '#2A1FA0', '#FFFFFF', '#FFD43B'],
  ['#0B3D2E', '#11573F', '#FFF7E8', '#FF9A4D'],
  ['#141414', '#2A2A2A', '#FFFFFF', '#FF6257'],
  ['#43104F', '#5C1A6B', '#FFF3FB', '#FF9AD5'],
  ['#06283D', '#0B4565', '#F2FBFF', '#4FD8FF'],
  ['#FFF3D6', '#FFFFFF', '#201A14', '#C93A1B'],
  ['#E3F0FF', '#FFFFFF', '#0D1B3D', '#1F4FE0'],
] as const

/** Another video wears other colours. */
function coloursFor(words: string): VisualTheme {
  const turn = [...words].reduce((sum, letter) => sum + letter.codePointAt(0)!, 0) % COLOURS.length
  const [background, panel, text, accent] = COLOURS[turn]!
  return { background, panel, text, accent, texture: 'solid', radius: 0.012 }
}

export const storyboardQuestion: QuestionKind = {
  recognises: ({ asked }) => 'script' in asked && 'segments' in asked && 'selection' in asked,
  answer: ({ asked }) => planStoryboard(asked as unknown as Parameters<typeof planStoryboard>[0]),
}
