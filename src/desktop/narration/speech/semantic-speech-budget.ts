import { type Pace, spokenSeconds } from '../../../shared/narration/speech-length.ts'
import { clauses, saidParts, words } from './breaks.ts'

// A high-quality talk is animated in pieces of at most 15 seconds. A narration spoken in segments of some 10 seconds
// can be cut where one of them ends, and real speech still has room to last longer than its estimate.

export const TARGET = 10
export const MAX = 13
export const MIN = 2

/** Cuts segments into pieces that fit the budget; a piece keeps the other fields of the segment it came from. */
export function apply<S extends { text: string }>(segments: S[], pace: Pace): S[] {
  const seconds = (text: string) => spokenSeconds(text, pace)
  const pieces = segments.flatMap(segment => split(segment.text, seconds).map(text => ({ ...segment, text })))
  for (let index = 0; index < pieces.length; ) {
    const { text } = pieces[index]!
    const before = pieces[index - 1]
    const after = pieces[index + 1]
    if (seconds(text) >= MIN) index++
    else if (before && seconds(before.text + text) <= MAX) {
      before.text += text
      pieces.splice(index, 1)
    } else if (after && seconds(text + after.text) <= MAX) {
      after.text = text + after.text
      pieces.splice(index, 1)
    } else index++
  }
  if (joined(pieces) !== joined(segments)) throw new Error('配音分段未完整保留文案')
  return pieces
}

/** Each piece ends with the clause that fills it: every join of two pieces can be seen in the video. */
function split(text: string, seconds: (text: string) => number): string[] {
  const atoms = clauses(text).flatMap(clause => (seconds(clause) <= MAX ? [clause] : words(clause)))
  const pieces: string[] = []
  let open = ''
  const close = () => {
    if (open) pieces.push(open)
    open = ''
  }
  for (const atom of atoms) {
    if (seconds(open + atom) > MAX) close()
    open += atom
    if (seconds(open) >= TARGET) close()
  }
  close()
  const tail = pieces.at(-1)!
  const before = pieces.at(-2)
  if (before && seconds(tail) < MIN) pieces.splice(-2, 2, ...withTail(before, tail, seconds))
  return saidParts(pieces)
}

/** A last piece that is too short to be animated takes words from the one before it. */
function withTail(before: string, tail: string, seconds: (text: string) => number): string[] {
  if (seconds(before + tail) <= MAX) return [before + tail]
  const rest = words(before)
  let last = tail
  while (rest.length > 1 && seconds(last) < MIN) last = rest.pop()! + last
  const first = rest.join('')
  return seconds(first) >= MIN && seconds(last) <= MAX ? [first, last] : [before, tail]
}

export const joined = (segments: { text: string }[]): string => segments.map(({ text }) => text).join('')
