import { inMilliseconds } from '../seconds.ts'
import { captionStyle } from './caption-style.ts'
import { kindOf, wordsOf } from './dictionary.ts'
import { subtitleStyle } from './subtitle-styles.ts'
import { cleanText, glyphs, lettersOf } from './subtitle-text.ts'
import type { SubtitleBox, SubtitleCue, SubtitlePreset } from './subtitle-types.ts'
import { evenLines, widthOf } from './typesetting.ts'

// What the viewer reads: short phrases, each shown while its own characters are spoken.

const LONGEST = 16
const CENTRE = { x: 50, y: 88 }

const lengthOf = (text: string) => [...text].length

/** A mark of a figure or a key ends nothing: 8:30, 1,299, Ctrl+; */
const HELD = String.raw`(?<=[\d０-９])(?:[:：](?=[\d０-９])|,(?=\d{3}(?!\d)))|(?<=[a-z]\+)[,;!?]`
const SENTENCE = new RegExp(`(?:[^。！？；!?;\\n]|${HELD})+[。！？；!?;\\n]*`, 'gi')

/** Cuts a script into phrases of at most 16 displayed characters; none spans two sentences, or what a semicolon parts. */
export function phrases(source: string): string[] {
  const script = displayed(source)
  return spansOf(SENTENCE, source).flatMap(sentence => grouped(script, pieces(script, sentence)))
}

/** A script and what each of its characters shows as, so that all who cut it read it alike. */
interface Script {
  source: string
  shown: string[]
}

/** Part of a script, from one place to another. */
interface Span {
  from: number
  to: number
}

/** What a script shows, with one entry for each of its code units. */
const displayed = (source: string): Script => {
  const raw = [...source]
  return { source, shown: glyphs(source).flatMap((glyph, i) => (raw[i]!.length > 1 ? [glyph, ''] : [glyph])) }
}

const textOf = ({ shown }: Script, { from, to }: Span): string =>
  shown.slice(from, to).join('').replace(/\s+/g, ' ').trim()

function spansOf(pattern: RegExp, source: string, { from, to }: Span = { from: 0, to: source.length }): Span[] {
  const found = [...source.slice(from, to).matchAll(pattern)]
  if (!found.length) return [{ from, to }]
  return found.map(({ 0: text, index }) => ({ from: from + index, to: from + index + text.length }))
}

/** As few phrases as a sentence can have, about equally long, which end where a listener pauses. */
function grouped(script: Script, pieces: Piece[]): string[] {
  // ways[to]: the best way to group the first `to` pieces.
  const ways: { phrases: string[]; cost: number }[] = [{ phrases: [], cost: 0 }]
  for (let to = 1; to <= pieces.length; to++) {
    const last = pieces[to - 1]!
    for (let from = to - 1; from >= 0; from--) {
      const text = textOf(script, { from: pieces[from]!.from, to: last.to })
      if (lengthOf(text) > LONGEST) break
      const before = ways[from]!
      const cost = before.cost + (text ? A_PHRASE + (lengthOf(text) / LONGEST) ** 2 : 0) + last.cost
      if (ways[to] && ways[to].cost <= cost) continue
      ways[to] = { phrases: text ? [...before.phrases, text] : before.phrases, cost }
    }
  }
  return ways.at(-1)!.phrases
}

/** A clause that is too long for a subtitle, in about equal parts. */
function partsOf({ source, shown }: Script, clause: Span): Span[] {
  const places: number[] = [] // where each character of the text stands in the script
  let text = ''
  for (let at = clause.from; at < clause.to; at++) {
    const glyph = /[点至]/.test(shown[at]!) ? source[at]! : shown[at]! // 44.2 is one word, 44点2 are two
    if (!glyph.trim() && /^$|\s$/.test(text)) continue
    text += glyph
    while (places.length < text.length) places.push(at)
  }
  const parts: Span[] = []
  for (let at = 0; at < text.length; ) {
    const lines = linesOf(text.slice(at, at + AT_ONCE))
    if (lines.length > 1 && at + AT_ONCE < text.length) lines.pop() // it isn't whole
    for (const line of lines) {
      at += line.length
      parts.push({ from: parts.at(-1)?.to ?? clause.from, to: places[at] ?? clause.to })
    }
  }
  return parts
}

const AT_ONCE = 64 // characters: who writes without any mark would wait for minutes

/** A text in lines of at most 16 characters; no word is torn that isn't too long itself. */
function linesOf(text: string): string[] {
  const words = wordsOf(text).flatMap(word => word.match(/.{1,16}/gsu) ?? [])
  for (let count = Math.ceil(lengthOf(text) / (LONGEST + 1)); count < words.length; count++) {
    let at = 0
    const starts = evenLines(text, count).map(line => {
      const start = text.indexOf(line, at)
      at = start + line.length
      return start
    })
    const lines = starts.map((start, i) => text.slice(i && start, starts[i + 1])) // with the last sign of Ctrl+;
    if (lines.every(line => lengthOf(line.trim()) <= LONGEST)) return lines
  }
  return words
}

/** A part of a sentence, and what it costs a phrase to end with it. */
interface Piece extends Span {
  cost: number
}

const A_PHRASE = 5
const WITHIN_A_CLAUSE = 1
const COSTS: Record<string, number> = { '，': 0.25, ',': 0.25, '、': 0.75 } // behind other marks it costs nothing
const CALLS = 1 // behind 妈， or 他说，
const PARTS_AN_AMOUNT = 6 // 房租押一付三，一万六

/** A clause with its marks. What only leads to it, as "第二，" does, belongs to it. */
const LEAD = '第[^，,]{1,2}|首先|其次|再次|然后|后来|最后|另外|还有|但是?|不过|可是|所以|而且|其实|比如|那么'
const CLAUSE = new RegExp(`(?:(?:${LEAD})[，,]\\s*)?(?:[^，,、；;：:()（）]|${HELD})+[，,、；;：:()（）]*`, 'gi')

/** The clauses of a sentence, cut where one is too long for a subtitle. */
function pieces(script: Script, sentence: Span): Piece[] {
  const clauses = spansOf(CLAUSE, script.source, sentence)
  const texts = clauses.map(clause => textOf(script, clause))
  return clauses.flatMap((clause, i) => {
    const length = lengthOf(texts[i]!)
    const parts = length <= LONGEST ? [clause] : partsOf(script, clause)
    const pause = COSTS[script.source[clause.to - 1]!] ?? 0
    const end = isAmount(texts[i + 1]) ? PARTS_AN_AMOUNT : pause && length < 3 ? CALLS : pause
    return parts.map((part, k) => ({ ...part, cost: k < parts.length - 1 ? WITHIN_A_CLAUSE : end }))
  })
}

/** An amount alone says what was named before it; 一， and 第二， only count. */
const isAmount = (text = ''): boolean => lengthOf(text) > 1 && kindOf(text) === 'm' && !/^[第这那每某哪]/.test(text)

interface TimedText {
  start: number
  end: number
  text: string
}

/** Lays the phrases of the script (or of the cues themselves) over the moments at which their characters are spoken. */
export function fromCues(cues: readonly TimedText[], script = ''): SubtitleCue[] {
  const spoken = characterTimes(cues)
  let next = 0
  return phrases(script || cues.map(cue => cue.text).join('')).flatMap((text, p) => {
    const length = lengthOf(lettersOf(text))
    const first = spoken[next]
    const last = spoken[next + length - 1]
    next += length
    if (!first || !last || last.end <= first.start) return []
    return { id: `subtitle-${p}`, text, start: inMilliseconds(first.start), end: inMilliseconds(last.end), ...CENTRE }
  })
}

/**
 * When each displayed letter is spoken: those of a cue share its span evenly. Signs have no time: a phrase may lose the one at
 * its end, as the first one of 老人/ and 小孩.
 */
function characterTimes(cues: readonly TimedText[]): { start: number; end: number }[] {
  const all = glyphs(cues.map(cue => cue.text).join(''))
  let position = 0
  return cues.flatMap(({ start, end, text }) => {
    const shown = [...text].filter(() => lettersOf(all[position++]!))
    const share = (end - start) / shown.length
    return shown.map((_, k) => ({ start: start + share * k, end: start + share * (k + 1) }))
  })
}

/** Checks a track that the user has edited. */
export function validate(cues: unknown, duration: number): SubtitleCue[] {
  if (!Array.isArray(cues) || cues.length > 500) throw new Error('字幕轨道无效')
  let previousEnd = 0
  return cues.map((entry: Partial<SubtitleCue> | null, i) => {
    if (typeof entry?.text !== 'string') throw new Error('字幕文字无效')
    const text = entry.text.replace(/\s+/g, ' ').trim() // marks that the user has written stay
    const { start = Number.NaN, end = Number.NaN, x = CENTRE.x, y = CENTRE.y } = entry
    const sound =
      cleanText(text) &&
      lengthOf(text) <= LONGEST &&
      [start, end, x, y].every(Number.isFinite) &&
      start >= previousEnd - 0.001 &&
      end > start &&
      end <= duration + 0.001 &&
      x >= 10 &&
      x <= 90 &&
      y >= 5 &&
      y <= 95
    if (!sound) throw new Error(`第 ${i + 1} 条字幕请控制在16字以内，并检查时间和位置，时间不能重叠`)
    previousEnd = end
    return {
      ...(entry.style && { style: subtitleStyle(entry.style) }),
      id: typeof entry.id === 'string' ? entry.id : `subtitle-${i}`,
      text,
      start: inMilliseconds(start),
      end: inMilliseconds(end),
      x,
      y,
    }
  })
}

type Placed = Pick<SubtitleCue, 'text' | 'style'> & Partial<Pick<SubtitleCue, 'x' | 'y'>>

const LINE = 1.4 // type sizes from one line to the next
const PADDING = 1 // and at the sides of its ground
const MOST_LINES = 8

/** The box, the lines and the type size of one subtitle, so that it stays inside the frame wherever it is put. */
export function layout(
  { text, x = CENTRE.x, y = CENTRE.y, style }: Placed,
  width: number,
  height: number,
  preset?: SubtitlePreset,
): SubtitleBox {
  const boxWidth = Math.min(86, 2 * x, 2 * (100 - x))
  const across = (width * boxWidth) / 100
  const down = (2 * Math.min(y, 100 - y) * height) / 100 - 4
  const most = ((style?.size ?? preset?.size ?? 48) * Math.min(width, height)) / 1080
  // As few lines as hold it in full size; near an edge those with the largest type.
  let best = { lines: [text], fontSize: 1 }
  for (let count = 1; count <= MOST_LINES && best.fontSize < most; count++) {
    const lines = evenLines(text, count)
    const wide = Math.max(...lines.map(widthOf)) + PADDING
    const fontSize = Math.min(most, across / wide, down / (lines.length * LINE))
    if (fontSize > best.fontSize) best = { lines, fontSize }
  }
  return { x, y, width: boxWidth, ...best }
}

export interface Caption {
  lines: string[]
  /** Its middle in the frame, and its type size. */
  place: { left: string; top: string; 'font-size': string }
  style: Record<string, string>
}

/** One subtitle as it is drawn: the same in previews, over a video that plays, and in the finished picture. */
export function captionOf(cue: Placed, preset: SubtitlePreset | undefined, width: number, height: number): Caption {
  const box = layout(cue, width, height, preset)
  return {
    lines: box.lines,
    place: { left: `${box.x}%`, top: `${box.y}%`, 'font-size': `${box.fontSize.toFixed(2)}px` },
    style: captionStyle(cue, preset, width, height),
  }
}
