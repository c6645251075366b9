import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test from 'node:test'
import type { ProgressEvent } from '../../shared/contract.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { hash } from '../base/digest.ts'
import { current, frozen, inScope, mode } from '../models/scope.ts'
import { taskKinds } from '../task-kinds.ts'
import { Engine } from './engine.ts'
import { once, resume, resumeRemote, validDownload } from './execution.ts'
import type { TaskKinds } from './kinds.ts'

const MUSIC = { name: '晨光', prompt: '轻快的钢琴', duration: 30 }

function open(t: test.TestContext, kinds: TaskKinds = {}) {
  const root = mkdtempSync(join(tmpdir(), 'execution-'))
  const events: ProgressEvent[] = []
  const engine = new Engine(root, { kinds, emit: event => events.push(event) })
  t.after(async () => {
    await engine.save()
    rmSync(root, { recursive: true, force: true })
  })
  return { engine, root, events }
}

/** A second of silence. */
function wave(): Buffer {
  const samples = Buffer.alloc(16_000)
  const header = Buffer.from('RIFF....WAVEfmt ....................data....', 'latin1')
  header.writeUInt32LE(36 + samples.length, 4)
  const format = [16, 4, 1, 2, 1, 2, 8000, 4, 16_000, 4, 2, 2, 16, 2]
  for (let at = 16, field = 0; field < format.length; field += 2)
    at = header.writeUIntLE(format[field]!, at, format[field + 1]!)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, samples])
}

test('a task runs once, however many ask for it', async t => {
  const { engine } = open(t)
  const task = await engine.task('music', MUSIC)
  let runs = 0
  const ask = () => once(engine, task, async () => [++runs, mode(), engine.taskView(task).executing])
  assert.deepEqual(await Promise.all([ask(), ask(), resume(engine, task.id)]), Array(3).fill([1, 'cloud', true]))
  assert.deepEqual([engine.inflight.size, current()], [0, undefined])
})

test('a failure is final when nothing can have reached a service, else an open question', async t => {
  const { engine, events } = open(t)
  const cases: [Partial<Task>, number | undefined, string][] = [
    [{}, 500, 'failed'],
    [{ submitted: true }, 422, 'failed'],
    [{ submitted: true }, 500, 'unknown'],
    [{ remoteId: 'a' }, undefined, 'unknown'],
    [{ status: 'download-lost', remoteId: 'a' }, undefined, 'download-lost'],
  ]
  for (const [fields, status, outcome] of cases) {
    const task = Object.assign(await engine.task('music', MUSIC, { fresh: true }), { status: 'new' }, fields)
    const run = once(engine, task as Task, async () => {
      throw Object.assign(new Error('x'), { status })
    })
    await assert.rejects(run, { message: 'x' })
    const { executing, status: told } = events.at(-1) as { executing: boolean; status: string }
    assert.deepEqual([task.status, told, executing], [outcome, outcome, false])
    engine.state.tasks = []
  }
})

test('a route that does not fit its charge stops the run and leaves the record alone', async t => {
  const { engine } = open(t)
  const routes: [object, [string, string, number] | undefined][] = [
    [{ executionMode: 'local' }, ['local', 'local_metered', 0]],
    [{ executionMode: 'LOCAL' }, ['cloud', 'cloud_metered', 0]],
    [{ executionMode: 'local', billingMode: 'cloud_metered', routingVersion: 1 }, undefined],
    [{ executionMode: 'cloud', routingVersion: 1 }, undefined],
  ]
  const refused = { message: '原任务的执行与计费方式不匹配，请保留任务记录' }
  for (const [payload, route] of routes)
    if (route) assert.deepEqual(Object.values(frozen({ payload })), route)
    else assert.throws(() => frozen({ payload }), refused)
  const task = await engine.task('music', MUSIC)
  task.payload.billingMode = 'local_metered'
  await assert.rejects(
    once(engine, task, async () => {}),
    refused,
  )
  assert.deepEqual([task.status, engine.inflight.size], ['new', 0])
  const old = { ...task, payload: { executionMode: 'cloud' as const } }
  const child = await inScope(engine, old, () => engine.task('music', { ...MUSIC, projectId: 'child' }))
  assert.equal(child.payload.routingVersion, 0)
})

test('what may have been sent is asked for; it is sent again only at the user’s word', async t => {
  const calls: string[] = []
  const steps = { poll: async () => calls.push('poll'), restart: async () => calls.push('restart') }
  const { engine } = open(t, {
    talk: { resume: (engine, task, options) => resumeRemote(engine, task, options, steps) },
  })
  const task = (await engine.task('music', MUSIC)) as Task
  Object.assign(task, { operation: 'talk', submitted: true, status: 'unknown' })
  const unsure = { message: '提交结果未知且没有服务端编号，已拦截重复生成；请核对服务器任务' }
  await assert.rejects(resume(engine, task.id), unsure)
  await resume(engine, task.id, { retryUnsubmitted: true })
  task.remoteId = 'a'
  await resume(engine, task.id, { retryUnsubmitted: true })
  assert.deepEqual(calls, ['restart', 'poll'])
  task.detached = true
  await assert.rejects(resume(engine, task.id), { message: '该创作已移除，仅保留原任务记录供核对' })
})

test('a download that is whole is taken instead of asking again', async t => {
  let polls = 0
  const steps = { poll: async () => ++polls, restart: async () => {} }
  const { engine, root } = open(t, {
    speech: { output: '.wav', resume: (engine, task, options) => resumeRemote(engine, task, options, steps) },
  })
  mkdirSync(join(root, 'outputs'))
  const sound = wave()
  const download = async (sound: Buffer, sha256?: string) => {
    const task = (await engine.task('music', MUSIC, { fresh: true })) as Task
    Object.assign(task, { operation: 'speech', status: 'unknown', submitted: true, remoteId: 'a' })
    task.serverResult = { bytes: sound.length, sha256 }
    writeFileSync(join(root, 'outputs', `${task.id}.wav.part`), sound)
    await resume(engine, task.id)
    return task
  }
  const damaged = [await download(sound, hash('something else')), await download(Buffer.from('no sound at all'))]
  assert.deepEqual([damaged.map(({ status }) => status), polls], [['unknown', 'unknown'], 2])
  const whole = await download(sound, hash(sound))
  assert.deepEqual([whole.status, whole.media?.duration, polls], ['succeeded', 1, 2])
  assert.equal(engine.file(whole.outputId), join(root, 'outputs', `${whole.id}.wav`))
})

test('a downloaded talk has the length that the service told', () => {
  const media = { duration: 30.3, width: 1, height: 1, video: true, audio: true, bytes: 1 }
  const valid = (change: object, operation: 'talk' | 'speech' = 'talk') =>
    validDownload(taskKinds[operation], { ...media, ...change }, { video_seconds: 30 })
  assert.deepEqual(
    [valid({}), valid({ duration: 30.35 }), valid({ duration: 30.4 }), valid({ video: false })],
    [true, true, false, false],
  )
  assert.deepEqual([valid({ video: false, duration: 9 }, 'speech'), valid({ audio: false }, 'speech')], [true, false])
})
