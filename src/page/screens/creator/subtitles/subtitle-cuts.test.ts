/*
 * Pins down the rules for retiming, moving, cutting and joining subtitles and for the marks of the
 * ruler, mostly on one track of three cues in a five-second video.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { validate } from '../../../../shared/video/subtitle-track.ts'
import type { SubtitleCue } from '../../../../shared/video/subtitle-types.ts'
import { joined, marks, moved, preciseClock, split, timed } from './subtitle-cuts.ts'

const cue = (start: number, end: number, text = '剪根'): SubtitleCue => ({ id: 'a', text, start, end, x: 50, y: 88 })
/**
 * 1.543 and 3.457 are finer than hundredths, so the cases show that a neighbour's edge is taken
 * exactly while a wanted time is rounded.
 */
const track = [cue(0.2, 1.543), cue(2, 3), cue(3.457, 4.9)]
const LENGTH = 5

test('a subtitle goes as far as its neighbours let it', () => {
  // Moving cue 0 left by 1 stops after 0.2, at zero; its end, 1.343 by then, is rounded to 1.34.
  const cases: [name: string, span: object, expected: object][] = [
    ['start past the one before', timed(track, 1, { start: 1, end: 3 }, LENGTH), { start: 1.543, end: 3 }],
    ['end past the next', timed(track, 1, { start: 2, end: 4 }, LENGTH), { start: 2, end: 3.457 }],
    ['end before start', timed(track, 1, { start: 2, end: 1 }, LENGTH), { start: 2, end: 2.05 }],
    ['to the left', moved(track, 0, track[0]!, -1, LENGTH), { start: 0, end: 1.34 }],
    ['to the right', moved(track, 2, track[2]!, 1, LENGTH), { start: 3.56, end: 5 }],
    ['a little', moved(track, 1, track[1]!, 0.1, LENGTH), { start: 2.1, end: 3.1 }],
  ]
  for (const [name, span, expected] of cases) assert.deepEqual(span, expected, name)
})

test('what touches its neighbour can be kept', () => {
  const between = { ...track[1]!, ...timed(track, 1, { start: 0, end: 9 }, LENGTH) }
  assert.doesNotThrow(() => validate([track[0], between, track[2]], LENGTH))
})

test('a subtitle is cut where the caret stands', () => {
  const parts = (text: string, caret: number) =>
    split(cue(1, 2, text), caret)?.map(({ text, start, end }) => [text, start, end])
  assert.deepEqual(parts('花要剪根', 1), [
    ['花', 1, 1.25],
    ['要剪根', 1.25, 2],
  ])
  assert.deepEqual(parts('🌷要剪根', 2)?.[0], ['🌷', 1, 1.25], 'a character may be two units long')
  // With no letters before the caret the cut goes to half of three, rounded up to 2, so the time
  // is 1 + 2/3, rounded to 1.67.
  assert.deepEqual(parts('花要剪', 0)?.[0], ['花要', 1, 1.67], 'at the start it means the middle')
  assert.deepEqual([parts('花要剪根', 4), parts('花', 0)], [undefined, undefined])
})

test('two are joined while the text is short', () => {
  // Ten characters; five more stay within the limit of 16, seven more make 17.
  const one = cue(0, 1, '花瓶里放三分之一就够')
  assert.deepEqual(joined(one, cue(1.2, 2, '每天换一次')), cue(0, 2, '花瓶里放三分之一就够每天换一次'))
  assert.equal(joined(one, cue(1.2, 2, '每天都换一次水')), undefined)
})

test('times and marks of the ruler', () => {
  assert.deepEqual([75.5, 0.999, 59.996].map(preciseClock), ['1:15.50', '0:01.00', '1:00.00'])
  assert.deepEqual(marks(90, 6).slice(0, 3), [0, 2, 4])
  // At zoom 1 the whole length is seen: 60 is not above 60 and gets steps of 5, 8 gets steps of 1,
  // and five seconds end without a mark at 5.
  assert.deepEqual([marks(61, 1)[1], marks(60, 1)[1], marks(8, 1)[1], marks(5, 1).length], [10, 5, 1, 5])
})
