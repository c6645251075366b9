import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { TaskView } from '../../shared/tasks/task.ts'
import { renderKind } from '../render/kind.ts'
import { Engine } from '../tasks/engine.ts'
import { creationsShowing, creationTasks, taskList } from './task-lists.ts'

test('the page hears of all tasks once, then of what is new, and of plans when it opens a creation', async t => {
  const root = mkdtempSync(join(tmpdir(), 'lists-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const engine = new Engine(root, { kinds: { render: renderKind } })
  const add = (id: string, payload: object = {}) =>
    engine.add({
      id,
      operation: 'render',
      status: 'succeeded',
      payload,
      plan: { cues: [] },
      artifacts: { cover: 'picture' },
      aside: true,
    } as never)
  const old = await add('old', { creationId: 'c' })
  await add('part', { segmentOf: 'old' })
  const gone = await add('gone')
  const ids = (tasks: TaskView[]) => tasks.map(({ id }) => id)

  await engine.add({
    id: 'spoken',
    operation: 'speech',
    status: 'succeeded',
    name: '开场白',
    payload: { alone: true, text: '你好' },
  } as never)
  const all = taskList(engine)
  assert.deepEqual([ids(all.tasks), all.gone, 'plan' in all.tasks[1]!], [['spoken', 'gone', 'old'], undefined, false])
  assert.equal((all.tasks[0] as TaskView<'speech'>).name, '开场白', 'no creation is opened for it')
  const { aside, artifactURLs } = all.tasks[1]!
  assert.deepEqual([aside, Object.keys(artifactURLs)], [true, ['cover']], 'the list of creations asks for them')
  assert.ok('plan' in creationTasks(engine, 'c')[0]!)
  const nothing = taskList(engine, all.at)
  assert.deepEqual([nothing.tasks, nothing.gone], [[], []])

  engine.inflight.set('old', Promise.resolve())
  engine.state.tasks = engine.state.tasks.filter(task => task !== gone)
  await add('new')
  const news = taskList(engine, all.at)
  assert.deepEqual([ids(news.tasks), news.gone], [['new', 'old'], ['gone']])
  engine.inflight.delete('old')
  const [rested, ...others] = taskList(engine, news.at).tasks
  assert.deepEqual([rested?.id, rested?.executing, others], [old.id, false, []])
})

test('a creation shows the materials that its plan inserts, not all that it was given', async t => {
  const root = mkdtempSync(join(tmpdir(), 'showing-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const engine = new Engine(root, { kinds: { render: renderKind } })
  for (const [id, creationId, shown] of [
    ['first', 'a', 'cup'],
    ['again', 'a', 'cup'],
    ['other', 'b', 'vase'],
  ]) {
    const payload = { creationId, materials: ['cup', 'vase'] }
    const plan = { inserts: [{ materialId: shown }] }
    await engine.add({ id, operation: 'render', status: 'succeeded', payload, plan } as never)
  }
  assert.deepEqual([creationsShowing(engine, 'cup'), creationsShowing(engine, 'vase')], [['a'], ['b']])
})
