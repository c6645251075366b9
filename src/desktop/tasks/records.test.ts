import assert from 'node:assert/strict'
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { open as openFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { storedState } from '../../../dev/stored-state.ts'
import { fold, isAs } from '../../shared/record-changes.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { renderKind } from '../render/kind.ts'
import { Engine } from './engine.ts'

const kinds = { render: renderKind }
const film = (id: string) =>
  ({ id, operation: 'render', status: 'succeeded', payload: { creationId: id }, plan: { cues: [id] } }) as never

function library(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'records-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const file = join(root, 'media-tasks.json')
  const journal = join(root, 'media-tasks.journal')
  return { root, file, journal, open: () => new Engine(root, { kinds }), stored: () => storedState(root) }
}

test('whatever is changed in a record is told from what it was', () => {
  const plan = {}
  const record = { id: 'a', media: { bytes: 1 }, list: [{ n: 1 }, []], none: null, plan }
  const was = fold(record, ['plan'])
  assert.ok(isAs({ ...structuredClone(record), plan }, was, ['plan']))
  const others = [
    { ...record, id: 'b' },
    { ...record, media: { bytes: 2 } },
    { ...record, list: [{ n: 1 }] },
    { ...record, list: [{ n: 1 }, {}] },
    { ...record, more: undefined },
    { ...record, media: 'bytes', list: {} },
    { ...record, plan: {} },
    { id: 'a', media: { bytes: 1 }, list: record.list },
  ]
  for (const other of others) assert.ok(!isAs(other, was, ['plan']), JSON.stringify(other))
  assert.ok(!isAs(record, was))
})

test('records are changed in place, at any depth; the document follows when the library is closed', async t => {
  const { open, stored, file, journal } = library(t)
  const first = open()
  await first.add(film('old'))
  await first.add(film('new'))
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')).tasks, [])

  const engine = open() // as after a crash
  const [newer, older] = engine.state.tasks as Task<'render'>[]
  assert.deepEqual([newer!.id, older!.id], ['new', 'old'])
  await engine.save()
  assert.deepEqual([existsSync(journal), JSON.parse(readFileSync(file, 'utf8')).tasks.length], [false, 2])

  const edit = (task = older) => Object.assign(task!.plan!, { subtitleEdited: true })
  for (const finished of [older, newer]) assert.throws(() => edit(finished), TypeError)
  await engine.notify(older!, 'running')
  edit()
  newer!.plan = { cues: [] } as never
  engine.state.files.video = 'video.mp4'
  await engine.save()
  const plans = stored().tasks.map(task => (task as Task<'render'>).plan)
  assert.deepEqual(plans, [{ cues: [] }, { cues: ['old'], subtitleEdited: true }])
  assert.deepEqual(stored().files, { video: 'video.mp4' })

  engine.state.tasks = engine.state.tasks.filter(({ id }) => id !== 'new')
  delete engine.state.files.video
  await engine.add(film('newest'))
  const now = stored()
  assert.deepEqual([now.tasks.map(({ id }) => id), now.files], [['newest', 'old'], {}])
  await engine.close()
  assert.deepEqual([existsSync(journal), JSON.parse(readFileSync(file, 'utf8'))], [false, now])
})

test('a deletion that comes while a save looks at the tasks is saved as a whole', async t => {
  const { open, stored, file } = library(t)
  const engine = open()
  engine.state.tasks = [film('c'), film('b'), film('a')]
  await engine.save()
  let now = 0
  t.mock.method(performance, 'now', () => (now += 1000)) // each task takes its time
  for (const save of [engine.save, engine.close]) {
    const saving = save.call(engine)
    while (!now) await setImmediate()
    engine.state.tasks = engine.state.tasks.slice(1)
    engine.state.lastCleanup = engine.state.tasks[0]!.id
    await saving
    const { tasks, lastCleanup } = stored()
    assert.deepEqual([tasks[0]!.id, lastCleanup], [lastCleanup, engine.state.tasks[0]!.id])
    now = 0
  }
  assert.equal(JSON.parse(readFileSync(file, 'utf8')).tasks.length, 1)
})

test('what was being written when the power went is left out; any other damage stops the start', async t => {
  const { open, stored, journal } = library(t)
  const engine = open()
  await engine.add(film('a'))
  const whole = readFileSync(journal, 'utf8')
  await engine.add(film('b'))
  const both = readFileSync(journal, 'utf8')
  for (const torn of [both.slice(0, -1), both.slice(0, whole.length + 9), `${whole}\0\0\0\n`]) {
    writeFileSync(journal, torn)
    assert.deepEqual(
      stored().tasks.map(({ id }) => id),
      ['a'],
    )
  }
  writeFileSync(journal, both.replace('"a"', 'a'))
  assert.throws(open, { message: '本机任务记录无法读取，请保留原文件后修复' })
  assert.equal(readFileSync(journal, 'utf8'), both.replace('"a"', 'a'))
})

test('a save that fails leaves the journal as it was, and the next one brings everything', async t => {
  const { open, stored, journal } = library(t)
  const engine = open()
  await engine.add(film('a'))
  const before = readFileSync(journal)
  const handle = await openFile(journal)
  await handle.close()
  t.mock.method(Object.getPrototypeOf(handle), 'sync', () => Promise.reject(new Error('ENOSPC')))
  await assert.rejects(engine.add(film('b')), /ENOSPC/)
  assert.deepEqual(readFileSync(journal), before)
  t.mock.restoreAll()
  await engine.save()
  assert.equal(stored().tasks.length, 2)
})

test('where there is no room for the document, the journal goes on', async t => {
  const { open, stored, file } = library(t)
  const engine = open()
  mkdirSync(`${file}.tmp`) // nothing can be written there
  engine.state.tasks = [film('a')]
  await engine.close()
  assert.equal(stored().tasks.length, 1)
})

test('the journal of another document counts for nothing', async t => {
  const { open, stored, journal, root } = library(t)
  const engine = open()
  await engine.add(film('a'))
  cpSync(journal, join(root, 'kept'))
  engine.state.tasks = []
  await engine.close()
  cpSync(join(root, 'kept'), journal) // as if the end had come before it was removed
  assert.deepEqual(stored().tasks, [])
  const next = open()
  await next.add(film('b'))
  assert.deepEqual(
    stored().tasks.map(({ id }) => id),
    ['b'],
  )
})

test('where somebody has put back the whole folder, nothing that is still known is lost', async t => {
  const { open, stored, journal, file, root } = library(t)
  const engine = open()
  cpSync(file, join(root, 'kept'))
  await engine.add(film('a'))
  await engine.add(film('b'))
  rmSync(journal)
  await engine.add(film('c'))
  await engine.add(film('d'))
  assert.equal(stored().tasks.length, 4)
  cpSync(join(root, 'kept'), file) // right after the document was written: there is no journal
  await engine.add(film('e'))
  assert.equal(stored().tasks[0]?.id, 'e')
  await engine.add(film('f'))
  assert.equal(stored().tasks.length, 6)
})

test('a disk that is away for a moment has everything when it is back', async t => {
  const { open, stored, root } = library(t)
  const engine = open()
  await engine.add(film('a'))
  renameSync(root, `${root}-away`)
  await assert.rejects(engine.add(film('b')), /ENOENT/)
  renameSync(`${root}-away`, root)
  await engine.add(film('c'))
  assert.equal(stored().tasks.length, 3)
})
