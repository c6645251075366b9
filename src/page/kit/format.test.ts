/*
 * Checks the texts for lengths, file sizes and lists against literal tables, with negative and
 * missing input beside the ordinary values.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { clock, formatWorkFileSize, listed, workDurationLabel } from './format.ts'

test('clocks and sizes', () => {
  // Seconds are cut off here, so 59.9 gives 0:59; the spoken length further down rounds, and 59.6
  // carries over into 1分0秒.
  const clocks: [number, string][] = [
    [59.9, '0:59'],
    [65, '1:05'],
    [3600, '60:00'],
    [-1, '0:00'],
    [Number.NaN, '0:00'],
  ]
  for (const [value, text] of clocks) assert.equal(clock(value), text)
  const lengths: [number | undefined, string][] = [
    [59.6, '1分0秒'],
    [3600, '1小时0分0秒'],
    [-1, '时长未知'],
    [undefined, '时长未知'],
  ]
  for (const [value, text] of lengths) assert.equal(workDurationLabel(value), text)
  // TB is the last unit, so 5 * 1024 ** 5 stays at 5120 TB.
  const sizes: [unknown, string][] = [
    [0, '0 B'],
    [1023, '1023 B'],
    [1536, '1.5 KB'],
    [1_048_576, '1 MB'],
    [5 * 1024 ** 5, '5120 TB'],
    [-1, '文件不可用'],
    [1.5, '文件不可用'],
    [null, '文件不可用'],
  ]
  for (const [value, text] of sizes) assert.equal(formatWorkFileSize(value), text)
})

test('a question names what it is about, as far as that takes no more lines', () => {
  assert.deepEqual(listed(['甲', '乙', '丙', '丁'], '条'), ['· 甲', '· 乙', '· 丙', '· 丁'])
  // The last line gives the total of 5, not the 2 names left out.
  assert.deepEqual(listed(['甲', '乙', '丙', '丁', '戊'], '条'), ['· 甲', '· 乙', '· 丙', '等 5 条'])
})
