import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Material } from '../../../shared/library/library.ts'
import type { MaterialInsert, RenderPlan } from '../../../shared/video/render-plan.ts'
import { createDefaultVisualElements } from '../../../shared/video/visual-elements.ts'
import { pacedSample, type Sample, withOption } from './option-sample.ts'
import { externalizePreviewScripts, previewHTML } from './style-preview.ts'

const cue = (start: number, end: number, text: string) => ({ start, end, text, sentenceIndex: 0 })

test('a preview is the beginning of the video, with addresses for files', async () => {
  const insert = (materialId: string, start: number): MaterialInsert => {
    return { materialId, start, end: start + 3, kind: 'image', sourceStart: 0, layout: 'cover' }
  }
  const plan: RenderPlan = {
    version: 1,
    renderer: '',
    rendererVersion: '',
    style: 'clean',
    title: '',
    emphasis: [],
    inserts: [insert('late', 8.2), insert('second', 6), insert('first', 1)],
    cues: [cue(0, 6, '开头'), cue(6, 12, '后来')],
    duration: 30,
  }
  const sources = {
    'main.mp4': '/media/talk?a=1&b="',
    'insert-0.png': 'late',
    'insert-1.png': 'second',
    'insert-2.png': 'first',
  }
  const html = await previewHTML({ plan, width: 432, height: 768, musicVolume: 0, sources })
  const element = (id: string) => html.match(new RegExp(`<\\w+ id="${id}"[^>]*>`))?.[0] ?? ''
  assert.match(element('main-video'), /src="\/media\/talk\?a=1&amp;b=&quot;".*data-duration="8"/)
  assert.match(element('insert-0'), /src="second".*data-duration="2"/)
  assert.match(element('insert-1'), /src="first"/)
  assert.equal(element('insert-2'), '')

  const scripts: string[] = []
  const text = externalizePreviewScripts(html, script => `/script-${scripts.push(script)}`)
  assert.equal(scripts.length, 2)
  assert.match(text, /<script src="\/script-2"><\/script><\/body>/)
})

test('an option is shown on what the presenter says', () => {
  const asset = { id: 'm', kind: '图片', duration: 5 } as Material
  const sample = (key: string, value: string, change: Partial<Sample> = {}): RenderPlan =>
    pacedSample({
      selection: withOption(createDefaultVisualElements(), key, value),
      key,
      value,
      talkDuration: 20,
      script: '没有数字的一句话',
      materials: [asset],
      pictures: [],
      ...change,
    })
  const told = sample('pace', 'brisk')
  assert.deepEqual(
    [told.title, told.duration, told.cues[0]!.text, told.inserts[0]!.start],
    ['', 4, '没有数字的一句话', 0.6],
  )
  const steps = sample('information', 'steps')
  assert.deepEqual([steps.inserts.length, steps.graphics![0]!.text], [0, '没有数字的一句话'])
  assert.equal(sample('information', 'keywords').emphasis.length, 1)
  assert.equal(sample('motion', 'number').graphics![0]!.number, '100')

  const mark = { cueIndex: 1, keyword: '三成', start: 12.5, end: 15 }
  const cues = [cue(10, 13, '先看结果'), cue(13, 18, '时间省了32.5%')]
  const example = { cues, emphasis: [mark], title: '', inserts: [] } as unknown as RenderPlan
  const spoken = sample('motion', 'number', { example })
  assert.deepEqual([spoken.sourceOffset, spoken.graphics![0]!.number, spoken.inserts.length], [12.5, '32.5%', 0])
  assert.deepEqual(
    spoken.cues.map(({ start, end }) => [start, end]),
    [
      [0, 0.5],
      [0.5, 4],
    ],
  )
})
