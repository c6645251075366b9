import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Task } from '../tasks/task.ts'
import { correctedSubtitles, showsSubtitles } from './corrected-subtitles.ts'
import type { RenderPlan } from './render-plan.ts'

test('the last corrections of a talking video are found, in whichever composition they were made', () => {
  const cue = (text: string) => ({ id: text, text, start: 0, end: 1, x: 50, y: 88 })
  const render = (text: string, updatedAt: number, fields: object = {}) => ({
    operation: 'render',
    updatedAt,
    payload: { mainId: 'talk', ...fields },
    plan: { subtitleCues: [cue(text)], subtitleEdited: updatedAt > 1 },
  })
  const tasks = [
    render('另一条口播', 9, { mainId: 'other' }),
    render('试看', 8, { previewSeconds: 8 }),
    render('先改的', 2),
    render('后改的', 3),
    render('没有改过', 1),
  ] as unknown as Task[]
  const corrected = correctedSubtitles(tasks, 'talk')
  assert.equal(corrected![0]!.text, '后改的')
  assert.deepEqual(
    tasks.slice(2).map(task => showsSubtitles((task as Task<'render'>).plan as RenderPlan, corrected)),
    [false, true, false],
  )
  assert.ok(showsSubtitles((tasks[4] as Task<'render'>).plan!, correctedSubtitles([tasks[4]!], 'talk')))
})
