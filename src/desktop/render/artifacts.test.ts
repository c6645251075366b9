import assert from 'node:assert/strict'
import { test } from 'node:test'
import { clock, subtitles } from './artifacts.ts'

test('subtitle files carry exact times', () => {
  assert.equal(clock(3725.042), '01:02:05,042')
  assert.equal(clock(59.9996), '00:01:00,000')
  const cues = [
    { start: 0, end: 1.5, text: '你\u2002好\r' },
    { start: 61.5, end: 62, text: '再见' },
  ]
  assert.equal(subtitles(cues), '1\n00:00:00,000 --> 00:00:01,500\n你 好\n\n2\n00:01:01,500 --> 00:01:02,000\n再见\n')
  assert.equal(subtitles([], 'vtt'), 'WEBVTT\n\n\n')
})
