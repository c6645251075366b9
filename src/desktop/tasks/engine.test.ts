import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test from 'node:test'
import { storedState } from '../../../dev/stored-state.ts'
import type { ProgressEvent } from '../../shared/contract.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { stable } from '../base/digest.ts'
import { musicKind } from '../library/music/music-generation.ts'
import { renderKind } from '../render/kind.ts'
import { Engine } from './engine.ts'
import { fingerprint } from './local-routing.ts'

const MUSIC = { name: '晨光', prompt: '轻快的钢琴', duration: 30 }

function folder(t: test.TestContext, content?: object | string) {
  const root = mkdtempSync(join(tmpdir(), 'engine-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const file = join(root, 'media-tasks.json')
  if (content) writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  return { root, file, stored: () => storedState(root) }
}

test('a new library is on disk at once; a damaged one stops the start and stays as it is', t => {
  const fresh = folder(t)
  new Engine(fresh.root)
  const lists = { characters: [], files: {}, tasks: [], materials: [], userVoices: [] }
  assert.deepEqual(fresh.stored(), { version: 1, sampleCharactersVersion: 0, ...lists })
  const task = { id: 'a', operation: 'music', status: 'succeeded', payload: {} }
  const rows = [null, {}, 'x', { ...task, payload: undefined }].map(row => JSON.stringify({ tasks: [task, row] }))
  for (const damaged of ['{"tasks": [', 'null', '[]', ...rows]) {
    const { root, file } = folder(t, damaged)
    assert.throws(() => new Engine(root), { message: '本机任务记录无法读取，请保留原文件后修复' })
    assert.equal(readFileSync(file, 'utf8'), damaged)
  }
})

test('work that the end of the process cut off is told as such, without an event', t => {
  const stored = (operation: string, fields: object) => ({
    id: operation,
    operation,
    payload: {},
    createdAt: 1,
    eventSequence: 4,
    ...fields,
  })
  const { root } = folder(t, {
    files: {},
    tasks: [
      stored('speech', { status: 'running' }),
      stored('render', { status: 'running', plan: {}, payload: { materials: ['m'] } }),
      stored('render', { status: 'queued', stage: 'planning', updatedAt: 7 }),
      stored('talk', { status: 'succeeded' }),
      stored('music', { status: 'new' }),
      stored('music', { status: 'of a newer version' }),
    ],
    materials: [{ id: 'm', analysisStatus: 'running' }],
  })
  const events: ProgressEvent[] = []
  const { state } = new Engine(root, {
    kinds: { render: renderKind, music: musicKind },
    emit: event => events.push(event),
  })
  assert.deepEqual(
    state.tasks.map(({ status, message }) => [status, message]),
    [
      ['unknown', '上次任务尚未确认，请查询原任务'],
      ['interrupted', '上次合成已中断，可继续原方案'],
      ['unknown', '上次合成已中断，可继续原方案'],
      ['succeeded', undefined],
      ['unknown', undefined],
      ['unknown', undefined],
    ],
  )
  assert.deepEqual((state.tasks[1] as Task<'render'>).payload.requestedMaterials, ['m'])
  assert.deepEqual((state.tasks[2] as Task<'render'>).planningAttempt, { state: 'unknown', startedAt: 7 })
  assert.deepEqual(
    [state.materials[0]?.analysisStatus, state.tasks[0]?.eventSequence, events.length],
    ['pending', 4, 0],
  )
})

test('the same request finds its task wherever it ran, an open one before a newer finished one', async t => {
  const engine = new Engine(folder(t).root)
  const ask = (fresh = false) => engine.task('music', { ...MUSIC, projectId: 'p' }, { fresh })
  const one = await ask()
  assert.equal((await ask(true)).id, one.id)
  one.status = 'succeeded'
  assert.equal((await ask()).id, one.id)
  const two = await ask(true)
  assert.notEqual(two.id, one.id)
  Object.assign(one, { status: 'interrupted' })
  two.status = 'succeeded'
  assert.equal((await ask()).id, one.id)
  const { executionMode, billingMode, routingVersion } = one.payload
  assert.deepEqual([executionMode, billingMode, routingVersion], ['cloud', 'cloud_metered', 1])
  assert.equal(
    fingerprint('music', one.payload),
    fingerprint('music', { ...MUSIC, projectId: 'p', creationId: undefined }),
  )
  assert.notEqual(fingerprint('music', { projectId: 'p', creationId: null }), fingerprint('music', { projectId: 'p' }))

  engine.state.deletedProjectIds = ['p']
  await assert.rejects(ask(), { message: '该创作或工程已删除，请新建创作' })
})

test('a task that only its owner may go on with is theirs from its first save', async t => {
  const { root, stored } = folder(t)
  const engine = new Engine(root)
  const saved: unknown[] = []
  const { save } = engine
  Object.assign(engine, { save: () => save().then(() => void saved.push(stored().tasks[0]?.billingOwner)) })
  await engine.task('music', MUSIC, { billingOwner: 'me' })
  assert.deepEqual(saved, ['me'])
})

test('a new attempt starts from nothing, and only where an old one ended', async t => {
  const events: ProgressEvent[] = []
  const engine = new Engine(folder(t).root, { kinds: { render: renderKind }, emit: event => events.push(event) })
  const failed = { status: 'failed', message: 'x', progress: 5 } as const
  const music = Object.assign(await engine.task('music', MUSIC), failed)
  assert.equal(await engine.task('music', MUSIC), music)
  assert.deepEqual([music.status, music.progressAttempt, music.progress, 'message' in music], ['new', 1, null, false])
  Object.assign(music, { status: 'unknown', needsNewCall: true })
  const { id } = await engine.task('music', MUSIC, { retryUnsubmitted: true })
  assert.equal((events.at(-1) as Task).retryTaskId, id, 'the page hears what has taken its place')
  const another = () => engine.task('music', MUSIC, { fresh: true })
  const half = Object.assign(await another(), failed, { billing: { settled: true, charge: 9 } })
  assert.equal(await another(), half, 'what it has made is paid for')
  Object.assign(half, failed, { billing: { settled: true, charge: 0 } })
  assert.notEqual(await another(), half)
  const render = Object.assign(await engine.task('render', {} as never), failed)
  assert.equal((await engine.task('render', {} as never)).status, 'failed')
  await engine.notify(render as Task, 'running')
  await engine.notify(render as Task, 'unknown')
  await engine.notify(render as Task, 'running')
  assert.deepEqual([render.progressAttempt, render.eventSequence], [1, 3])
})

test('what is saved is whole, whatever is added while it is being written', async t => {
  const { root, file, stored } = folder(t)
  const engine = new Engine(root)
  const first = await engine.task('music', { ...MUSIC, projectId: '0' })
  engine.state.tasks = Array.from(
    { length: 4000 },
    (_, id) => ({ ...first, id: `${id}`, message: '字'.repeat(500) }) as Task,
  )
  const saving = engine.save()
  await new Promise(resolve => setTimeout(resolve, 5))
  const added = await engine.task('music', { ...MUSIC, projectId: '1' })
  await saving
  assert.deepEqual(stored(), JSON.parse(JSON.stringify(engine.state)))
  assert.equal(stored().tasks[0]?.id, added.id)
  await engine.close()
  const { tasks, ...rest } = engine.state
  assert.equal(readFileSync(file, 'utf8'), JSON.stringify({ ...rest, tasks }, null, 2))
})

test('what still runs when the library is closed changes nothing any more', async t => {
  const { root, stored } = folder(t)
  const engine = new Engine(root)
  const music = await engine.task('music', MUSIC)
  await engine.close()
  engine.notify(music as Task, 'succeeded').then(() => assert.fail('went on'))
  const other = new Engine(folder(t).root)
  for (let saves = 0; saves < 3; saves++) await other.save()
  assert.equal(stored().tasks[0]?.status, 'new')
  await engine.close()
})

test('files follow a library that was copied; what the copy lacks is not taken from the original', t => {
  const home = () => join(folder(t).root, 'Library')
  const [original, copy] = [home(), home()]
  for (const library of [original, copy]) mkdirSync(library)
  const files = { a: join(original, 'a.mp4'), b: join(original, 'b.mp4'), shipped: join(tmpdir(), 'voice.mp3') }
  for (const file of [files.a, files.b, join(copy, 'a.mp4')]) writeFileSync(file, 'x')
  writeFileSync(join(copy, 'media-tasks.json'), JSON.stringify({ files, tasks: [] }))
  const { state } = new Engine(copy)
  assert.deepEqual(state.files, { ...files, a: join(copy, 'a.mp4'), b: join(copy, 'b.mp4') })
})

test('a media id whose file is missing, empty or not as its record says is told to the user', t => {
  const { root } = folder(t, {
    tasks: [{ id: 'd', operation: 'music', status: 'succeeded', payload: {}, media: { bytes: 3 } }],
  })
  const engine = new Engine(root, { url: id => `/media/${id}` })
  assert.equal(engine.register('a', join(root, 'gone')), '/media/a')
  const file = (content: string) => {
    writeFileSync(join(root, content), content)
    return join(root, content)
  }
  writeFileSync(join(root, 'empty'), '')
  engine.register('c', join(root, 'empty'))
  engine.register('output-d', file('whole'))
  for (const id of ['a', 'b', 'c', 'output-d', undefined])
    assert.throws(() => engine.file(id), { message: '本机媒体文件已失联，请重新导入' })
  engine.register('output-d', file('123'))
  assert.equal(engine.file('output-d'), join(root, '123'))
  assert.equal(stable({ b: 1, a: { d: undefined, c: [null] } }), '{"a":{"c":[null]},"b":1}')
})
