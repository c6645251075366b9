import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Task } from '../../shared/tasks/task.ts'
import { renderKind } from '../render/kind.ts'
import { Engine } from './engine.ts'
import { parseState } from './state-text.ts'

test('a large library opens without what is large in it, and keeps all of that', async t => {
  const root = mkdtempSync(join(tmpdir(), 'shelf-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const [file, short] = ['json', 'short'].map(kind => join(root, `media-tasks.${kind}`)) as [string, string]
  const open = () => new Engine(root, { kinds: { render: renderKind } })
  const isRead = (task: object, name: string) => 'value' in Object.getOwnPropertyDescriptor(task, name)!
  const film = (id: string, status = 'succeeded') => {
    const plan = { cues: [{ text: `“${id}”\n`.repeat(120_000) }], inserts: [] }
    return {
      id,
      operation: 'render',
      status,
      payload: { requestedMaterials: [] },
      plan,
      quality: null,
      stage: 'done',
    } as never
  }
  const first = open()
  for (const id of ['a', 'b', 'c', 'd']) await first.add(film(id))
  await first.add(film('open', 'interrupted'))
  const whole = structuredClone(first.state)
  await first.close()
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), whole)
  const { tasks, ...rest } = whole
  assert.ok(readFileSync(file, 'utf8') === JSON.stringify({ ...rest, tasks }, null, 2), 'as earlier versions write it')
  assert.deepEqual(parseState(readFileSync(file), 9), whole, 'also when it is longer than a text can be')
  assert.ok(readFileSync(short).length < 3e6)

  const engine = open()
  const [unfinished, d, c, b, a] = engine.state.tasks as Task<'render'>[]
  assert.deepEqual(
    [a, b, c, d, unfinished].map(task => isRead(task!, 'plan')),
    [false, false, false, false, true],
  )
  assert.deepEqual(a!.plan, (whole.tasks[4] as Task<'render'>).plan)
  assert.ok(!('plan' in engine.listed(a!)))
  assert.throws(() => a!.plan!.cues.pop(), TypeError)
  await engine.notify(b!, 'running')
  b!.plan!.cues = []
  c!.plan = { cues: [] } as never
  engine.state.tasks = engine.state.tasks.filter(task => task !== d)
  await engine.save()
  const now = structuredClone(engine.state)
  await engine.close()
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), now)
  assert.deepEqual(a!.plan, (whole.tasks[4] as Task<'render'>).plan, 'it lies elsewhere by then')

  // Another version has written the document, or the power went while the short one was written.
  writeFileSync(short, readFileSync(short, 'utf8').slice(0, -9))
  assert.deepEqual(structuredClone(open().state.tasks.length), 4)
  writeFileSync(file, JSON.stringify({ ...now, tasks: [film('theirs')] }))
  assert.deepEqual(
    open().state.tasks.map(({ id }) => id),
    ['theirs'],
  )
  assert.ok(existsSync(short))
})
