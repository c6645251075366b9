import { colorThemes } from '../../../../src/shared/video/color-themes.ts'
import { breaths } from '../../../content/presenters/voice/reading.ts'
import type { QuestionKind } from './chat.ts'
import { anything, fields, type SceneType, type Thought, TOPIC } from './library.ts'

// Plans the pictures of a narration. The model knows what to show with its own sentences; in any other text the first
// phrase of a thought becomes the heading, and what follows becomes its points.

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
  theme?: string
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
    const said = breaths(note).flatMap(({ tokens }) => tokens.flatMap(({ say }) => say))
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

  const locate = ({ heading, type, lines }: Thought, theme: string): Picture[] => {
    const found = lines.flatMap(({ says, shows }) => {
      const text = spoken(told(says))
      const at = whole.indexOf(text)
      return at < 0 ? [] : [{ shows: told(shows), first: owners[at]!, last: owners[at + text.length - 1]! }]
    })
    if (!found.length) return []
    const { last } = found.at(-1)!
    const points = found.map(line => pointOf(line.shows, line.first, line.last, segments[last]!.end))
    return [{ heading: told(heading), type, points, first: found[0]!.first, last, theme }]
  }
  return [...fields.flat(), ...(topic ? anything : [])]
    .flatMap(({ openings, thoughts, endings, theme }) =>
      [...openings, ...thoughts, ...endings].flatMap(thought => locate(thought, theme)),
    )
    .sort((a, b) => a.first - b.first)
}

const LEADS =
  /^(其实|所以|但是|而且|因为|如果|然后|接着|首先|最后|我们|你们|就是|那么|这样|第[一二三四五]步?|也|还|就|再|先|把)+/
const words = new Intl.Segmenter('zh-CN', { granularity: 'word' })

/** The core of a phrase: without what only leads into it, cut after a whole word. */
export function core(text: string, longest: number): string {
  const plain = spoken(text)
  const stripped = plain.replace(LEADS, '')
  let short = ''
  for (const { segment } of words.segment(stripped.length >= 3 ? stripped : plain)) {
    if (short.length + segment.length > longest) break
    short += segment
  }
  return short.replace(/[的了吗呢吧啊和与]$/, '') || plain.slice(0, longest)
}

const KINDS: [says: RegExp, type: SceneType][] = [
  [/不是.*(而是|是)|相比|区别|反而|更好|却/, 'comparison'],
  [/第[一二三四]|首先|然后|接着|先.*再|步/, 'process'],
  [/早上|晚上|每天|每周|过去|后来|天后/, 'timeline'],
]

/** Pictures of sentences that the model has never seen; where the voice pauses, a sentence ends. */
function newPictures(segments: Segment[]): Picture[] {
  const pictures: Picture[] = []
  const pauses = (last: number) => segments[last + 1]!.start - segments[last]!.end > 0.25
  // Whoever begins the video is seen alone for a sentence.
  let first = segments[0]!.index ? 0 : segments.findIndex((_, i) => i === segments.length - 1 || pauses(i)) + 1
  while (first < segments.length) {
    const lasts = (last: number) => segments[last]!.end - segments[first]!.start
    let last = first
    while (last + 1 < segments.length && lasts(last + 1) <= 8 && !(last > first + 1 && pauses(last))) last++
    const [lead, ...rest] = segments.slice(first, last + 1)
    const text = segments.slice(first, last + 1).reduce((sum, segment) => sum + segment.text, '')
    const points = rest.slice(0, 4).map(({ text: said, index }) => ({ text: core(said, 16), segment: index }))
    const type = KINDS.find(([says]) => says.test(text))?.[1] ?? 'features'
    pictures.push({ heading: core(lead!.text, 16), type, points, first: lead!.index, last: lead!.index + rest.length })
    first = last + 1
  }
  return pictures
}

/** Every part of the narration has its picture, or the presenter alone where there is little to show. */
function picturesOf(segments: Segment[]): Picture[] {
  const known = knownPictures(segments)
  const isNew = ({ index }: Segment) => !known.some(({ first, last }) => first <= index && index <= last)
  const runs: Segment[][] = []
  for (const segment of segments.filter(isNew)) {
    const run = runs.at(-1)
    if (run?.at(-1)?.index === segment.index - 1) run!.push(segment)
    else runs.push([segment])
  }
  const all = [...known, ...runs.flatMap(newPictures)].sort((a, b) => a.first - b.first)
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
}

/** Each material goes to the picture that speaks of it, else to the next one that is free. */
function placeMaterials(pictures: Picture[], segments: Segment[], materials: Material[]): Map<number, Material> {
  const places = new Map<number, Material>()
  for (const material of materials) {
    const names = [...words.segment(`${material.name} ${material.description ?? ''}`)]
      .filter(({ isWordLike, segment }) => isWordLike && segment.length > 1)
      .map(({ segment }) => segment)
    const speaksOf = ({ first, last }: Picture) =>
      segments.slice(first, last + 1).some(({ text }) => names.some(name => text.includes(name)))
    const free = pictures.map((_, i) => i).filter(i => !places.has(i))
    const place = free.find(i => speaksOf(pictures[i]!)) ?? free[Math.floor(free.length / 2)]
    if (place !== undefined) places.set(place, material)
  }
  return places
}

/** A figure and two sides need the frame; otherwise the presenter comes back to it after every such picture. */
function standingIn(pictures: Picture[]): ('full' | 'circle')[] {
  const standing: ('full' | 'circle')[] = []
  for (const { type } of pictures) {
    const needsFrame = type === 'price' || type === 'comparison'
    const speaks = type === 'statement' || type === 'closing'
    standing.push(speaks || (!needsFrame && standing.at(-1) === 'circle') ? 'full' : 'circle')
  }
  return standing
}

function planStoryboard({ segments, materials }: { segments: Segment[]; materials: Material[] }): object {
  const pictures = picturesOf(segments).filter(
    ({ first, last, points }) => points.length && segments[last]!.end - segments[first]!.start >= SHORTEST,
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
        presenter: standing[i],
        materialId: material?.id ?? '',
        sourceStart: 0,
      }
    }),
    visualTheme: colorThemes[pictures[0]?.theme ?? 'sage'],
  }
}

export const storyboardQuestion: QuestionKind = {
  recognises: ({ asked }) => 'script' in asked && 'segments' in asked && 'selection' in asked,
  answer: ({ asked }) => planStoryboard(asked as unknown as Parameters<typeof planStoryboard>[0]),
}
