import type { SubtitleCue } from '../../../../shared/video/subtitle-types.ts'

// What can be done to the subtitles of a video, without the screen on which it is done. Times are in seconds.

export type Span = Pick<SubtitleCue, 'start' | 'end'>

const SHORTEST = 0.05
const LONGEST = 16 // characters

const hundredths = (value: number) => Math.round(value * 100) / 100
export const within = (value: number, low: number, high: number) => Math.max(low, Math.min(high, value))

/** The room that its neighbours leave a subtitle. */
const roomOf = (cues: readonly SubtitleCue[], index: number, duration: number) => ({
  lower: cues[index - 1]?.end ?? 0,
  upper: cues[index + 1]?.start ?? duration,
})

/** The nearest times to those wanted that a subtitle can have. They may be finer than the pointer's where it touches another. */
export function timed(cues: readonly SubtitleCue[], index: number, wanted: Span, duration: number): Span {
  const { lower, upper } = roomOf(cues, index, duration)
  const start = within(hundredths(wanted.start), lower, upper - SHORTEST)
  return { start, end: within(hundredths(wanted.end), start + SHORTEST, upper) }
}

/** The same subtitle earlier or later, as far as there is room. */
export function moved(cues: readonly SubtitleCue[], index: number, from: Span, by: number, duration: number): Span {
  const { lower, upper } = roomOf(cues, index, duration)
  const distance = within(by, lower - from.start, upper - from.end)
  return timed(cues, index, { start: from.start + distance, end: from.end + distance }, duration)
}

/** Two subtitles in the place of one, cut at a character; nothing where there is nothing to cut. */
export function split(cue: SubtitleCue, caret: number): [SubtitleCue, SubtitleCue] | undefined {
  const { text, start, end } = cue
  const letters = [...text]
  const point = [...text.slice(0, caret)].length || Math.ceil(letters.length / 2)
  if (letters.length < 2 || point === letters.length) return undefined
  const time = hundredths(start + ((end - start) * point) / letters.length)
  if (time <= start || time >= end) return undefined
  const second = { ...structuredClone(cue), id: `subtitle-${crypto.randomUUID()}`, start: time }
  return [
    { ...cue, text: letters.slice(0, point).join(''), end: time },
    { ...second, text: letters.slice(point).join('') },
  ]
}

/** Why a subtitle can't be joined to the next one; nothing when it can. */
export const whyApart = (one?: SubtitleCue, next?: SubtitleCue): string =>
  joined(one, next) ? '' : !one ? '请先选择字幕' : next ? `合并后超过 ${LONGEST} 个字，一眼读不完` : '后面没有字幕了'

/** One subtitle in the place of two, if it can still be read at a glance. */
export function joined(one?: SubtitleCue, next?: SubtitleCue): SubtitleCue | undefined {
  if (!one || !next || [...one.text, ...next.text].length > LONGEST) return undefined
  return { ...one, text: one.text + next.text, end: next.end }
}

/** 1:15.50 */
export function preciseClock(seconds: number): string {
  const all = Math.round(seconds * 100)
  const two = (value: number) => String(value).padStart(2, '0')
  return `${Math.floor(all / 6000)}:${two(Math.floor(all / 100) % 60)}.${two(all % 100)}`
}

/** The moments that a ruler names, closer together the less of it is seen. */
export function marks(duration: number, zoom: number): number[] {
  const seen = duration / zoom
  const step = seen > 60 ? 10 : seen > 20 ? 5 : seen > 8 ? 2 : 1
  return Array.from({ length: Math.ceil(duration / step) }, (_, index) => index * step)
}
