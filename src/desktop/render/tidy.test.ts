import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Task } from '../../shared/tasks/task.ts'
import { Engine } from '../tasks/engine.ts'
import { tidyRenders } from './tidy.ts'

test('only what a render that is done was drawn from is cleared away', async t => {
  const root = mkdtempSync(join(tmpdir(), 'tidy-'))
  t.after(() => rmSync(root, { recursive: true }))
  const engine = new Engine(root)
  const left = ['index.html', 'plan.json', 'quality.json', 'render.log']
  const all = ['artwork-assets', ...left, 'main.mp4', 'render-before.log', 'voice.wav'].sort()
  const expected = { done: left, failed: all, running: all, planned: all, nobodys: all }
  const status = { done: 'succeeded', failed: 'failed', running: 'succeeded', planned: 'planned' }
  for (const id of Object.keys(expected)) {
    mkdirSync(join(root, 'renders', id, 'artwork-assets'), { recursive: true })
    mkdirSync(join(root, 'artwork', id), { recursive: true })
    for (const name of all.slice(1)) writeFileSync(join(root, 'renders', id, name), name)
  }
  engine.state.tasks = Object.entries(status).map(
    ([id, status]) => ({ id, operation: 'render', status, payload: {} }) as unknown as Task,
  )
  engine.inflight.set('running', Promise.resolve()) // its video was lost, and is drawn anew
  await tidyRenders(engine)
  for (const [id, names] of Object.entries(expected))
    assert.deepEqual(readdirSync(join(root, 'renders', id)), names, id)
  assert.ok(!readdirSync(join(root, 'artwork')).includes('done'))
})
