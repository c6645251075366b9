import { type Pace, spokenSeconds } from '../../../shared/narration/speech-length.ts'
import { divide } from './breaks.ts'

// A high-quality talk is animated in pieces of at most 15 seconds. A narration spoken in segments of some 10 seconds
// can be cut where one of them ends, and real speech still has room to last longer than its estimate.

export const TARGET = 10
export const MAX = 13
export const MIN = 2

/** Cuts segments into pieces that fit the budget; a piece keeps the other fields of the segment it came from. */
export function apply<S extends { text: string }>(segments: S[], pace: Pace): S[] {
  const seconds = (text: string) => spokenSeconds(text, pace)
  const pieces = segments.flatMap(segment =>
    divide(segment.text, seconds, { usual: TARGET + 1, most: MAX }).map(text => ({ ...segment, text })),
  )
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

export const joined = (segments: { text: string }[]): string => segments.map(({ text }) => text).join('')
