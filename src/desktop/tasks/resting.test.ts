import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Task } from '../../shared/tasks/task.ts'
import { renderKind } from '../render/kind.ts'
import { Engine } from './engine.ts'
import { restOf } from './resting.ts'
import { parseState } from './state-text.ts'

test('finished work of a large library is read when somebody wants it, and nothing of it is lost', async t => {
  const root = mkdtempSync(join(tmpdir(), 'resting-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const [file, contents] = ['json', 'contents'].map(kind => join(root, `media-tasks.${kind}`)) as [string, string]
  const open = () => new Engine(root, { kinds: { render: renderKind } })
  const film = (id: string, status = 'succeeded', more = {}) => {
    const plan = { cues: [{ text: `“${id}”\n`.repeat(120_000) }], inserts: [] }
    const payload = { creationId: id, requestedMaterials: [`material-${id}`] }
    return { id, operation: 'render', status, payload, plan, quality: null, stage: 'done', ...more } as never
  }
  const first = open()
  for (const id of ['a', 'b', 'c', 'd', 'e']) await first.add(film(id))
  await first.add(film('open', 'interrupted'))
  await first.add(film('unpaid', 'succeeded', { billing: { pending: true } }))
  const whole = structuredClone(first.state)
  await first.close()
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), whole)
  const { tasks, ...rest } = whole
  assert.ok(readFileSync(file, 'utf8') === JSON.stringify({ ...rest, tasks }, null, 2), 'as earlier versions write it')
  assert.deepEqual(parseState(readFileSync(file), 9), whole, 'also when it is longer than a text can be')

  const engine = open()
  const named = Object.fromEntries(engine.state.tasks.map(task => [task.id, task])) as Record<string, Task<'render'>>
  const resting = () => Object.keys(named).filter(id => restOf(named[id] as Task))
  const { a, b, c, d } = named
  assert.equal(a!.payload.creationId, 'a')
  const naming = (...words: string[]) => [...engine.naming(engine.state.tasks, new Set(words))].map(({ id }) => id)
  assert.deepEqual(naming('material-c', 'material-cc', 'output-a', '“e”'), ['e', 'c'])
  assert.deepEqual(resting(), ['e', 'd', 'c', 'b', 'a'])
  const { payload } = a!
  assert.deepEqual({ ...a }, whole.tasks.at(-1))
  assert.deepEqual(resting(), ['e', 'd', 'c', 'b'])
  payload.revision = 'changed through what was held before'
  assert.ok(!('plan' in engine.listed(a as Task)))
  assert.throws(() => a!.plan!.cues.pop(), TypeError)
  await engine.notify(b!, 'running')
  b!.plan!.cues = []
  c!.plan = { cues: [] } as never
  engine.state.tasks = engine.state.tasks.filter(task => task !== (d as Task))
  await engine.save()
  assert.ok(resting().includes('e'), 'a save reads nothing')
  const crashed = open()
  const now = JSON.parse(JSON.stringify(crashed.state))
  assert.deepEqual([now.tasks.length, now.tasks.at(-1).payload.revision], [6, payload.revision])
  await engine.close()
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), JSON.parse(JSON.stringify(engine.state)))

  // The power went while the contents were written, or another version has written the document.
  writeFileSync(contents, readFileSync(contents, 'utf8').slice(0, -9))
  assert.equal(open().state.tasks.length, 6)
  writeFileSync(file, JSON.stringify({ ...whole, tasks: [film('theirs')] }))
  assert.deepEqual(
    open().state.tasks.map(({ id }) => id),
    ['theirs'],
  )
  assert.ok(existsSync(contents))

  // Somebody who only looks around after such a change doesn't wait for it again.
  writeFileSync(file, JSON.stringify(whole))
  const looked = open()
  assert.ok(!looked.state.tasks.some(restOf))
  await looked.close()
  const running = open()
  assert.ok(running.state.tasks.some(restOf))

  // A backup is put back while the application runs.
  const backup = JSON.stringify({ ...whole, tasks: [film('theirs'), ...whole.tasks] }, null, 2)
  writeFileSync(file, backup)
  assert.throws(() => [...running.naming(running.state.tasks, new Set(['material-a']))], { message: /请重启客户端/ })
  await running.add(film('f'))
  await running.close()
  assert.ok(readFileSync(file, 'utf8') === backup)
  assert.deepEqual(
    open().state.tasks.map(({ id }) => id),
    ['f', 'theirs', ...whole.tasks.map(({ id }) => id)],
  )
})
