import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Material } from '../../../shared/library/library.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import { cuesFromAlignment } from './narration-cues.ts'
import { validatePlan } from './plan-validation.ts'

const spoken = (text: string, length = 200, gap = 0) =>
  [...text].map((char, i) => ({ text: char, start: i * length - gap * i, end: (i + 1) * length - gap * i }))
const aligned = (units: { text: string; start: number; end: number }[], text?: string, method?: string) =>
  ({ timestamp_unit: 'ms', units, text, method }) as const

test('aligned characters become half-sentences with their marks', () => {
  const script = '今天天气很好。我们出发吧！'
  const cues = cuesFromAlignment(aligned(spoken('今天天气很好我们出发吧'), script), 60)
  assert.deepEqual(
    cues.map(cue => [cue.text, cue.start, cue.end, cue.sentenceIndex]),
    [
      ['今天天气很好。', 0, 1.2, 0],
      ['我们出发吧！', 1.2, 2.2, 1],
    ],
  )
  const [typed] = cuesFromAlignment(aligned(spoken('三件事第一少穿'), '三件事:第一,少穿'), 60)
  assert.equal(typed!.text, '三件事:第一,少穿', 'whichever keyboard has written them')
  const lengths = (units: Parameters<typeof aligned>[0]) =>
    cuesFromAlignment(aligned(units), 60).map(({ text }) => text.length)
  assert.deepEqual(lengths(spoken('一'.repeat(15), 100)), [12, 3], 'long enough to read')
  assert.deepEqual(lengths(spoken('一'.repeat(5), 1600)), [2, 2, 1], 'long enough to look at')
  assert.equal(
    lengths([
      { text: '一', start: 0, end: 100 },
      { text: '二', start: 99.95, end: 200 },
    ]).length,
    1,
  )
})

test('recognised phrases stay as they are and end with the video', () => {
  const units = [
    { text: '第一句', start: 0, end: 1000 },
    { text: '第二句', start: 1000, end: 3000 },
    { text: '第三句', start: 3000, end: 4000 },
  ]
  const cues = cuesFromAlignment(aligned(units, '', 'recognize'), 2.5)
  assert.deepEqual(
    cues.map(({ end, sentenceIndex }) => [end, sentenceIndex]),
    [
      [1, 0],
      [2.5, 1],
    ],
  )
  const early = [units[0]!, { ...units[1]!, start: 999.95 }]
  assert.throws(() => cuesFromAlignment(aligned(early, '', 'recognize'), 9), { message: '识别字幕时间无效' })
  assert.throws(() => cuesFromAlignment(aligned([units[1]!, units[0]!]), 9), { message: '字幕对齐时间区间无效' })
  assert.throws(() => cuesFromAlignment({ timestamp_unit: 's' } as never, 9), { message: '字幕时间单位无效' })
})

const cues = ['先烧水，水温要合适', '再磨豆子', '最后慢慢注水'].map((text, i) => ({
  start: i * 4,
  end: i * 4 + 4,
  text,
  sentenceIndex: i,
}))
const materials = [
  { id: 'picture', kind: '图片', duration: 5 },
  { id: 'film', kind: '视频', duration: 3 },
] as Material[]
const planned = (raw: Record<string, unknown>, style: RenderPlan['style'] = 'highlight', disabledEffects?: number[]) =>
  validatePlan(raw, { cues, materials, duration: 12, style, disabledEffects })

test('keywords must be said in their sentence', () => {
  const mark = (cueIndex: number, keyword: string) => ({ cueIndex, keyword })
  const emphasis = [mark(0, '水温'), mark(0, '烧水'), mark(1, '牛奶'), mark(2, '最后慢慢注水再等一会儿吧吧'), null, 'x']
  assert.deepEqual(planned({ emphasis }).emphasis, [{ cueIndex: 0, keyword: '水温', start: 0, end: 4 }])
  assert.deepEqual(
    planned({}, 'highlight', [1]).emphasis.map(({ keyword }) => keyword),
    ['先烧水，水温要合', '最后慢慢注水'],
    'without any, every sentence has one',
  )
  assert.deepEqual(planned({ emphasis }, 'title').emphasis, [])
  assert.equal(planned({ title: '标题\n第二行' }).title, '标题第二行')
  const long = '手机掉水里|千万别放大米里|先关机|再晾干它吧' // 20 characters without its marks
  assert.equal(planned({ title: long }).title.replaceAll('\u200b', '|'), long)
  assert.equal(planned({ title: '标题' }, 'title', [0]).title, '')
})

test('inserts keep to their sentence, their material and each other', () => {
  const insert = (cueIndex: number, materialId: string, duration = 9, sourceStart = 0) => ({
    cueIndex,
    materialId,
    duration,
    sourceStart,
  })
  const inserts = [
    insert(0, 'picture'),
    insert(1, 'film', 9, 2.6), // 0.4 s are left of the film
    insert(1, 'film'), // begins before the picture is gone
    insert(2, 'film', 9, 1),
    insert(2, 'unknown'),
    insert(9, 'film'),
  ]
  assert.deepEqual(
    planned({ inserts }).inserts.map(({ kind, start, end, sourceStart }) => [kind, start, end, sourceStart]),
    [
      ['image', 0.25, 5.25, 0],
      [undefined, 8, 10, 1],
    ],
  )
})
