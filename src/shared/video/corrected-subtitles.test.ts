import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Task } from '../tasks/task.ts'
import { correctedSubtitles, showsSubtitles } from './corrected-subtitles.ts'
import type { RenderPlan } from './render-plan.ts'

test('the last corrections of a talking video are found, in whichever composition they were made', () => {
  const cue = (text: string) => ({ id: text, text, start: 0, end: 1, x: 50, y: 88 })
  const render = (text: string, subtitlesCorrectedAt?: number, fields: object = {}) => ({
    operation: 'render',
    subtitlesCorrectedAt,
    payload: { mainId: 'talk', ...fields },
    plan: { subtitleCues: [cue(text)], subtitleEdited: text !== '没有改过' },
  })
  const tasks = [
    render('另一条口播', 9, { mainId: 'other' }),
    render('试看', 8, { previewSeconds: 8 }),
    render('先改的', 2),
    render('后改的', 3),
    render('没有改过'),
    render('早先改的'),
    render('更早改的'),
  ] as unknown as Task[]
  const corrected = correctedSubtitles(tasks, 'talk')
  assert.equal(corrected![0]!.text, '后改的')
  assert.deepEqual(
    tasks.slice(2, 5).map(task => showsSubtitles((task as Task<'render'>).plan as RenderPlan, corrected)),
    [false, true, false],
  )
  assert.equal(
    correctedSubtitles(tasks.slice(4), 'talk')![0]!.text,
    '早先改的',
    'without a time, the newest task tells',
  )
  assert.ok(showsSubtitles((tasks[4] as Task<'render'>).plan!, correctedSubtitles([tasks[4]!], 'talk')))
})

test('with another preset, corrected subtitles take its look, but for those that stood out', () => {
  const cue = (id: string, color?: string) => ({
    id,
    text: id,
    start: 0,
    end: 1,
    x: 30,
    y: 20,
    ...(color && { style: { color } }),
  })
  const cuesIn = (preset: string, ...subtitleCues: object[]) => {
    const payload = { mainId: 'talk', subtitlePreset: 'clean' }
    const task = { operation: 'render', subtitlesCorrectedAt: 1, payload, plan: { subtitleCues, subtitleEdited: true } }
    return correctedSubtitles([task as unknown as Task], 'talk', preset)
  }
  const all = [cue('a', 'red'), cue('b', 'red'), cue('c', 'blue')]
  assert.deepEqual(cuesIn('clean', ...all), all)
  assert.deepEqual(cuesIn('bold', ...all), [cue('a'), cue('b'), cue('c', 'blue')])
  assert.deepEqual(cuesIn('bold', cue('a'), cue('b'), cue('c', 'blue')), [cue('a'), cue('b'), cue('c', 'blue')])
})
