import type { VisualTheme } from '../../../../src/shared/video/color-themes.ts'
import { wordsOf } from '../../../../src/shared/video/dictionary.ts'
import { breaths } from '../../../content/presenters/voice/reading.ts'
import type { QuestionKind } from './chat.ts'
import { anything, fields, type SceneType, type Thought, TOPIC } from './library.ts'
import { clausesOf, newPictures } from './new-pictures.ts'
import { type Picture, type Point, type Segment, shared, spoken } from './picture.ts'

// Plans the pictures of a narration. The model knows what to show with its own sentences; any other text is shown
// sentence by sentence.

interface Material {
  id: string
  name: string
  duration: number
  description?: string
}

const SHORTEST = 1.8 // seconds
const READ = 2 // to read a note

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
  return [...known, ...runs.flatMap(run => newPictures(run, segments, clauses))].sort((a, b) => a.first - b.first)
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
  for (const [i, { type, points }] of pictures.entries()) {
    const needsFrame = ['price', 'comparison', 'features', 'timeline'].includes(type) || points.length > 3
    const speaks = type === 'statement' || type === 'closing' || !i || i === pictures.length - 1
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
