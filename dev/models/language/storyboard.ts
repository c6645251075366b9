/*
 * Answers a storyboard question by fixed rules instead of a model. The segments are first grouped
 * into spans, materials are then assigned to spans, and each span becomes a scene whose kind
 * depends on the words in it. Spans hold positions in the segment list while other parts use each
 * segment's index, so the two have to agree. Nothing is random: the same question gives the same
 * storyboard.
 */
import { colorThemes } from '../../../src/shared/color-themes.ts'
import type { QuestionKind } from './chat.ts'

// Plans the pictures of a narration from what it says: which sentences belong together, what they are about, and when
// each point is spoken.

interface Segment {
  index: number
  text: string
  start: number
  end: number
}

interface Asked {
  script: string
  duration: number
  segments: Segment[]
  materials: { id: string; name: string; kind: string; duration: number; description?: string }[]
  selection?: { theme?: string } | null
}

/**
 * Positions in the segment list, both inclusive, so [2, 2] is a single segment.
 */
type Span = [first: number, last: number]

const OPENING = 2.4
const CLOSING = 2.2
const LONGEST = 7.5
const SHORTEST = 3

/** Spans of whole sentences, each long enough to be read; the first and the last moments stay with the presenter. */
function spansOf({ script, segments, duration }: Asked): Span[] {
  // A span grows until a sentence ends after at least SHORTEST seconds, or until the next segment
  // would take it past LONGEST. With segments of 2 s and a sentence end after every second one, it
  // stops at 4 s; with no sentence end it stops at 6 s, as 8 s is too long. A single segment
  // longer than LONGEST still forms a span of its own.
  const ends = sentenceEnds(script, segments)
  const spans: Span[] = []
  let first = segments.findIndex(({ start }) => start >= OPENING)
  while (first >= 0 && first < segments.length) {
    const fits = (last: number) => segments[last]!.end - segments[first]!.start
    let last = first
    while (last + 1 < segments.length && fits(last + 1) <= LONGEST && !(ends.has(last) && fits(last) >= SHORTEST))
      last++
    if (segments[last]!.end > duration - CLOSING) break
    // From 2.2 s on a span is kept; a shorter one gets no scene.
    if (fits(last) >= SHORTEST - 0.8) spans.push([first, last])
    // One segment is left out whenever the number of spans so far is a multiple of three, which
    // includes zero.
    first = last + 1 + (spans.length % 3 === 0 ? 1 : 0) // now and then the presenter alone
  }
  return spans
}

const spoken = (text: string) => text.replace(/[\p{P}\p{S}\s]/gu, '')

/** Segments with which a sentence of the script ends. */
function sentenceEnds(script: string, segments: Segment[]): Set<number> {
  // Compares running character counts, so segments need no punctuation of their own. Sentences of
  // 10 and 8 characters end at 10 and 18; segments of 6, 4 and 8 reach 6, 10 and 18, so the second
  // and third are ends. A difference of one character is tolerated.
  const ends = new Set<number>()
  let said = 0
  const marks = script.split(/[。！？!?\n]+/).map(sentence => (said += spoken(sentence).length))
  let heard = 0
  for (const { index, text } of segments) {
    heard += spoken(text).length
    if (marks.some(mark => Math.abs(mark - heard) <= 1)) ends.add(index)
  }
  return ends
}

const FILLERS =
  /^(其实|所以|但是|而且|因为|如果|然后|接着|首先|最后|我们|你们|很多人|大家|就是|那么|这样|第[一二三四五]|你|我|也|还|就|再|先|把)+/
const words = new Intl.Segmenter('zh-CN', { granularity: 'word' })

/** The core of a phrase: without what only leads into it, cut after a whole word. */
export function core(text: string, longest: number): string {
  // "其实我们想错了" loses 其实 and 我们, and then the final 了, which leaves "想错". "我先走" would shrink to one
  // character, so it stays whole. If no whole word fits, the plain text is cut at the limit.
  const plain = spoken(text)
  const stripped = plain.replace(FILLERS, '')
  let short = ''
  for (const { segment } of words.segment(stripped.length >= 3 ? stripped : plain)) {
    if (short.length + segment.length > longest) break
    short += segment
  }
  return short.replace(/[的了吗呢吧啊和与]$/, '') || plain.slice(0, longest)
}

/**
 * The first match wins, so the order matters: "第三，价格 8999 元起" fits both price and process and
 * becomes a price.
 */
const KINDS: { says: RegExp; type: string; layout: string; animation: string }[] = [
  { says: /\d+\s*元|块钱|免费|价格/, type: 'price', layout: 'center', animation: 'count' },
  { says: /不是.*(而是|是)|相比|区别|反而|更好|却/, type: 'comparison', layout: 'split', animation: 'reveal' },
  { says: /第[一二三四]|首先|然后|接着|先.*再|步/, type: 'process', layout: 'stack', animation: 'flow' },
  { says: /早上|晚上|每天|每周|过去|后来|天后/, type: 'timeline', layout: 'stack', animation: 'flow' },
  { says: /和.*和|包括|连接|一起/, type: 'network', layout: 'grid', animation: 'pulse' },
]
/**
 * Used in turn when no kind matches: features at even positions, statement at odd ones.
 */
const OTHERS = [
  { type: 'features', layout: 'grid', animation: 'build' },
  { type: 'statement', layout: 'center', animation: 'reveal' },
]

function sceneOf(asked: Asked, [first, last]: Span, position: number, material?: Asked['materials'][number]) {
  const span = asked.segments.slice(first, last + 1)
  const text = span.map(segment => segment.text).join('')
  const kind = KINDS.find(({ says }) => says.test(text)) ?? OTHERS[position % OTHERS.length]!
  // In a span of more than three segments the first serves only as the heading. Of six segments,
  // the second to the fifth become items.
  const points = span.length > 1 ? span.slice(span.length > 3 ? 1 : 0) : span
  const chosen = points.slice(0, 4)
  // itemSegments, itemTriggers and items all come from the same chosen segments, so equal
  // positions in them belong together. A material replaces only the type; layout and animation
  // still follow the words.
  return {
    segmentStart: first,
    segmentEnd: last,
    triggerSegment: first,
    triggerText: span[0]!.text,
    itemSegments: chosen.map(({ index }) => index),
    itemTriggers: chosen.map(segment => segment.text),
    type: material ? 'material' : kind.type,
    goal: `让观众看懂：${core(text, 24)}`,
    heading: core(span[0]!.text, 10),
    items: chosen.map(segment => core(segment.text, 12)),
    layout: kind.layout,
    animation: kind.animation,
    presenter: position % 3 === 1 ? 'full' : 'circle',
    materialId: material?.id ?? '',
    sourceStart: 0,
  }
}

/** Each material goes to the span that speaks of it, else to the next one that is free. */
function placeMaterials({ segments, materials }: Asked, spans: Span[]): Map<number, Asked['materials'][number]> {
  const places = new Map<number, Asked['materials'][number]>()
  for (const material of materials) {
    // Single characters are left out, since they would turn up in almost any sentence.
    const names = [...words.segment(`${material.name} ${material.description ?? ''}`)]
      .filter(({ isWordLike, segment }) => isWordLike && segment.length > 1)
      .map(({ segment }) => segment)
    const speaksOf = ([first, last]: Span) =>
      segments.slice(first, last + 1).some(({ text }) => names.some(name => text.includes(name)))
    const free = spans.map((_, i) => i).filter(i => !places.has(i))
    // When no free span speaks of the material, it takes the middle one: the third of five. Once
    // every span is taken, the material gets no scene.
    const place = free.find(i => speaksOf(spans[i]!)) ?? free[Math.floor(free.length / 2)]
    if (place !== undefined) places.set(place, material)
  }
  return places
}

const THEMES = ['sage', ...Object.keys(colorThemes)]

function planStoryboard(asked: Asked): object {
  const spans = spansOf(asked)
  const materials = placeMaterials(asked, spans)
  // The sum of the character codes picks the theme, so a script keeps its theme from run to run,
  // as long as the list of themes stays the same.
  const sum = [...asked.script].reduce((total, char) => total + char.codePointAt(0)!, 0)
  const theme = colorThemes[THEMES[sum % THEMES.length]!]
  // Emphasis falls on segments 1, 5, 9 and so on. Inserts start at segments 2, 6, 10, held back to
  // the last segment when the narration is shorter.
  return {
    title: core(asked.segments[0]?.text ?? '', 12),
    emphasis: asked.segments
      .filter(({ index }) => index % 4 === 1)
      .map(({ index, text }) => ({ cueIndex: index, keyword: core(text, 8) })),
    inserts: asked.materials.slice(0, 6).map(({ id, duration }, i) => ({
      cueIndex: Math.min(asked.segments.length - 1, 2 + i * 4),
      materialId: id,
      sourceStart: 0,
      duration: Math.min(4, duration),
      layout: 'cover',
    })),
    scenes: spans.map((span, i) => sceneOf(asked, span, i, materials.get(i))),
    visualTheme: theme,
  }
}

export const storyboardQuestion: QuestionKind = {
  recognises: ({ asked }) => 'script' in asked && 'segments' in asked && 'selection' in asked,
  answer: ({ asked }) => planStoryboard(asked as unknown as Asked),
}
