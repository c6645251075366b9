import { colorThemes } from '../../../../src/shared/video/color-themes.ts'
import type { QuestionKind } from './chat.ts'
import { GENERAL, parts, type SceneType, SUBJECTS, type Thought } from './script-texts.ts'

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

/** What a picture says, and the segments with which it is shown. */
interface Picture {
  heading: string
  type: SceneType
  points: { text: string; segment: number }[]
  first: number
  last: number
}

const SHORTEST = 1.8 // seconds
const LONGEST = 12.5

const spoken = (text: string) => text.replace(/[\p{P}\p{S}\s]/gu, '')

const THOUGHTS = [...SUBJECTS, { ...GENERAL, more: [] }].flatMap(({ openings, thoughts, more = [], closings }) => [
  ...openings,
  ...thoughts,
  ...more,
  ...closings,
])

/** Pictures of the model's own sentences, where the narration has them. */
function knownPictures(segments: Segment[]): Picture[] {
  const texts = segments.map(({ text }) => spoken(text))
  const whole = texts.join('')
  const owners = texts.flatMap((text, index) => Array<number>(text.length).fill(index))
  const locate = ({ heading, type, says }: Thought): Picture[] => {
    const found = says.map(parts).flatMap(([sentence, note]) => {
      const match = whole.match(new RegExp(spoken(sentence).replace('主题', '(.{1,22})')))
      if (!match) return []
      const end = match.index! + match[0].length
      return { note, subject: match[1], first: owners[match.index!]!, last: owners[end - 1]! }
    })
    if (!found.length) return []
    return [
      {
        heading: heading.replace('{主题}', found[0]!.subject ?? ''),
        type,
        points: found.flatMap(({ note, first }) => (note ? { text: note, segment: first } : [])),
        first: found[0]!.first,
        last: found.at(-1)!.last,
      },
    ]
  }
  return THOUGHTS.flatMap(locate).sort((a, b) => a.first - b.first)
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
  [/和.*和|包括|连接|一起/, 'network'],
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
  const known = joined(knownPictures(segments), segments)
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
    return { ...picture, last, points: picture.points.filter(({ segment }) => segment <= last) }
  })
}

const NUMERALS = '零一两三四'

/** Thoughts of which only the name is said become the points of one picture. */
function joined(pictures: Picture[], segments: Segment[]): Picture[] {
  const result: Picture[] = []
  const follows = (i: number, end: number) => end === i || pictures[end]!.first === pictures[end - 1]!.last + 1
  for (let i = 0; i < pictures.length; ) {
    let end = i
    while (end < pictures.length && end < i + 4 && !pictures[end]!.points.length && follows(i, end)) end++
    const named = pictures.slice(i, end)
    if (named.length > 1)
      result.push({
        heading: `就是这${NUMERALS[named.length]}点`,
        type: 'process',
        points: named.map(({ first }) => ({ text: core(segments[first]!.text, 12), segment: first })),
        first: named[0]!.first,
        last: named.at(-1)!.last,
      })
    else if (!named.length) result.push(pictures[i]!)
    i = Math.max(end, i + 1)
  }
  return result
}

const MOVES: Record<SceneType, [layout: string, animation: string]> = {
  process: ['stack', 'flow'],
  features: ['grid', 'build'],
  comparison: ['split', 'reveal'],
  statement: ['center', 'reveal'],
  closing: ['center', 'pulse'],
  network: ['grid', 'pulse'],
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

function planStoryboard({ segments, materials }: { segments: Segment[]; materials: Material[] }): object {
  const pictures = picturesOf(segments).filter(
    ({ first, last, points }) => points.length && segments[last]!.end - segments[first]!.start >= SHORTEST,
  )
  const places = placeMaterials(pictures, segments, materials)
  const opens = ({ heading }: Thought) => heading === pictures[0]?.heading
  const theme = SUBJECTS.find(({ openings }) => openings.some(opens))?.theme ?? 'sage'
  return {
    title: core(segments[0]?.text ?? '', 12),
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
        itemTriggers: points.map(({ segment }) => segments[segment]!.text),
        type: material ? 'material' : type,
        goal: `让观众看懂：${heading}`,
        heading,
        items: points.map(point => point.text),
        layout,
        animation,
        // The presenter opens and closes the video, and comes forward now and then.
        presenter: first === 0 || last === segments.length - 1 || i % 3 === 2 ? 'full' : 'circle',
        materialId: material?.id ?? '',
        sourceStart: 0,
      }
    }),
    visualTheme: colorThemes[theme],
  }
}

export const storyboardQuestion: QuestionKind = {
  recognises: ({ asked }) => 'script' in asked && 'segments' in asked && 'selection' in asked,
  answer: ({ asked }) => planStoryboard(asked as unknown as Parameters<typeof planStoryboard>[0]),
}
