import type { SpeechInput } from '../../../shared/narration/speech-request.ts'
import { divide } from './breaks.ts'

// A high-quality talk is animated in pieces of at most 15 seconds. A narration spoken in segments of some 10 seconds
// can be cut where one of them ends, and real speech still has room to last longer than its estimate.

export const TARGET = 10
export const MAX = 13
export const MIN = 2

type Pace = Pick<SpeechInput, 'durationFactor'>

const TOKENS =
  /(?<word>[A-Za-z]+(?:['’-][A-Za-z]+)*)|(?<number>[0-9]+(?:[.,][0-9]+)*)|(?<pause>[，,、；;：:])|(?<stop>[。.!?！？…])|\S/gu

/** How many seconds a text takes to speak, before anybody has spoken it. */
export function estimate(text: string, { durationFactor = 1 }: Pace): number {
  if (!(durationFactor >= 0.5 && durationFactor <= 2)) throw new Error('配音语速无效')
  let seconds = 0
  for (const { groups = {} } of text.matchAll(TOKENS)) {
    const { word, number, pause, stop } = groups
    if (word) seconds += Math.max(0.34, word.length / 15)
    else if (number) seconds += Math.max(0.25, 0.16 * number.replace(/[.,]/g, '').length)
    else seconds += pause ? 0.12 : stop ? 0.24 : 0.25
  }
  return seconds * durationFactor
}

/** Cuts segments into pieces that fit the budget; a piece keeps the other fields of the segment it came from. */
export function apply<S extends { text: string }>(segments: S[], pace: Pace): S[] {
  const seconds = (text: string) => estimate(text, pace)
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
