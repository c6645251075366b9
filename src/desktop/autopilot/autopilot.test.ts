import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { tone } from '../../../test/narration/fake-models.ts'
import { until } from '../../../test/until.ts'
import type { AutopilotRequest } from '../../shared/creation/autopilot.ts'
import type { TaskResult } from '../../shared/tasks/task.ts'
import { catalog } from '../base/resources.ts'
import { Engine } from '../tasks/engine.ts'
import { canRecover } from '../tasks/recovery-rules.ts'
import { prepare, resumeOne } from './autopilot.ts'
import { autopilotBatchKind, control, counts, resumeBatch, submit, writingAngle } from './batch.ts'
import type { Steps } from './steps.ts'

const voiceId = catalog().voices[0]!.id
const CHOICES = { projectId: 'p', characterId: 'person', voiceId, direction: '手冲咖啡', quality: 'standard' } as const

function open(t: TestContext, { characters = 110, seconds = 30 } = {}) {
  const root = mkdtempSync(join(tmpdir(), 'autopilot-'))
  const engine = new Engine(root)
  t.after(async () => {
    await Promise.allSettled(engine.inflight.values())
    await engine.save()
    rmSync(root, { recursive: true })
  })
  engine.state.characters.push({ id: 'person' } as never)
  const calls: string[] = []
  const requests: Parameters<Steps['write']>[1][] = []
  const failing = new Map<string, Error>()
  const step = (name: string, answer: object = {}) => {
    calls.push(name)
    const error = failing.get(name)
    failing.delete(name)
    if (error) throw error
    return {
      id: `${name}-${calls.length}`,
      artifacts: {},
      warnings: [],
      subtitleMode: 'overlay',
      ...answer,
    } as TaskResult
  }
  const steps: Steps = {
    async write(_, request) {
      requests.push(structuredClone(request))
      step('write')
      return { text: `${requests.length}`.padEnd(characters, '字'), taskId: 'w' }
    },
    async speech() {
      const file = join(root, 'speech.wav')
      writeFileSync(file, tone(seconds))
      engine.register('spoken', file)
      return step('speech', { outputId: 'spoken' })
    },
    talkPlan: async () => ({ fingerprint: 'f' }),
    talk: async () => step('talk'),
    compose: async () => step('compose', { outputId: 'film', duration: 30 }),
    retryPlanning: async () => step('retryPlanning'),
  }
  const create = (creationId: string, more: Partial<AutopilotRequest> = {}) =>
    prepare(engine, { ...CHOICES, duration: 30, creationId, ...more })
  return { engine, steps, calls, requests, failing, create }
}

test('a subject becomes a video; what an interrupted run has done is not done again', async t => {
  const { engine, steps, calls, failing, create } = open(t)
  const task = await create('c')
  assert.equal(await create('c'), task)
  failing.set('talk', new Error('忙'))
  await assert.rejects(resumeOne(engine, task.id, {}, steps), { message: '忙' })
  assert.deepEqual([task.status, task.message, task.stage], ['failed', '忙', 'talk'])
  const result = await resumeOne(engine, task.id, {}, steps)
  assert.deepEqual(calls, ['write', 'speech', 'talk', 'talk', 'compose'])
  assert.deepEqual([result.outputId, result.duration, task.progress], ['film', 30, 100])
  await resumeOne(engine, task.id, {}, steps)
  assert.equal(calls.length, 5)

  // While a step of the creation is open at a service, so is the whole.
  const other = await create('d')
  const talk = { id: 't', operation: 'talk', payload: { creationId: 'd' }, status: 'unknown', submitted: true }
  engine.state.tasks.push(talk as never)
  failing.set('talk', new Error('忙'))
  await assert.rejects(resumeOne(engine, other.id, {}, steps))
  assert.equal(other.status, 'unknown')
})

test('a script or narration of the wrong length is left to the user, and the video is not made', async t => {
  const cases: [given: object, message: RegExp, calls: string[]][] = [
    [{ characters: 99 }, /^文案当前99字，目标30秒需要100至120字，请打开/, ['write']],
    [{ seconds: 37 }, /^配音实际37.00秒，目标30秒，需在24至36秒内，请打开/, ['write', 'speech']],
    [{ seconds: 0 }, /^配音时长无法读取/, ['write', 'speech']],
  ]
  for (const [given, message, made] of cases) {
    const { engine, steps, calls, create } = open(t, given)
    const { id } = await create('c')
    for (let tries = 0; tries < 2; tries++) await assert.rejects(resumeOne(engine, id, {}, steps), { message })
    assert.deepEqual(calls, made)
    if ('seconds' in given && !given.seconds) continue
    await assert.rejects(resumeOne(engine, id, { retryUnsubmitted: true }, steps), { message })
    assert.deepEqual(calls, [...made, ...made], 'at their word it is written anew')
  }
})

const creation = (number: number) => `creation-${String(number).padStart(16, '0')}`

test('a batch makes its videos one by one, pauses without credits and goes on where it stopped', async t => {
  const { engine, steps, requests, failing } = open(t)
  const creationIds = Array.from({ length: 12 }, (_, i) => creation(i))
  const batchId = `batch-${'0'.repeat(16)}`
  const request = { ...CHOICES, duration: 30, batchId, creationIds }
  await assert.rejects(submit(engine, { ...request, creationIds: [creation(0), creation(0)] }), { message: /1–100条/ })

  engine.state.deletedCreationIds = [creation(1)]
  const { write } = steps
  steps.write = async (...args) => {
    if (requests.length === 4)
      failing.set('write', Object.assign(new Error('积分不足'), { code: 'INSUFFICIENT_BALANCE' }))
    return write(...args)
  }
  const { id } = await submit(engine, request, steps)
  assert.equal((await submit(engine, request, steps)).id, id)
  const batch = engine.find('autopilot-batch', id)!
  const idle = () => until('the end of the batch', () => !engine.inflight.size)
  await idle()
  assert.deepEqual([batch.status, batch.message], ['paused', '积分不足，充值后可继续未完成的创作'])
  assert.deepEqual(counts(batch), { total: 12, completed: 4, failed: 1, pending: 6 })

  steps.write = write
  await control(engine, { id, action: 'resume' }, steps)
  await idle()
  assert.deepEqual([batch.status, batch.message], ['succeeded', '已完成 11/12 条'])
  const openings = requests.map(({ batch: item }) => item!.recent.map(text => text.match(/^\d+/)![0]))
  assert.deepEqual(openings.slice(0, 4), [[], ['1'], ['1', '2'], ['1', '2', '3']])
  assert.deepEqual(openings[5], openings[4], 'the same script is asked for again')
  assert.equal(requests[0]?.batch?.angle, '回答一个常见问题，第1个不同切入点')
  assert.equal(writingAngle(10), '回答一个常见问题，第2个不同切入点')
  assert.equal((await control(engine, { id, action: 'pause' })).status, 'paused')
})

test('by itself a batch goes on with what is open, at the user’s word with what has failed too', async t => {
  const { engine, steps, calls, failing } = open(t)
  const creationIds = [creation(0), creation(1)]
  failing.set('talk', new Error('口播未完成'))
  const words: (boolean | undefined)[] = []
  const { talk } = steps
  steps.talk = (one, request, options) => {
    words.push(options.retryUnsubmitted)
    return talk(one, request, options)
  }
  const request = { ...CHOICES, duration: 30, batchId: `batch-${'1'.repeat(16)}`, creationIds }
  const { id } = await submit(engine, request, steps)
  await engine.inflight.get(id)
  const batch = engine.find('autopilot-batch', id)!
  assert.deepEqual([batch.status, batch.message], ['failed', '已完成 1/2 条 · 1 条需处理'])
  const made = calls.length
  await resumeBatch(engine, id, {}, steps)
  assert.equal(calls.length, made)
  await control(engine, { id, action: 'resume' }, steps)
  await engine.inflight.get(id)
  assert.deepEqual([batch.status, words], ['succeeded', [undefined, undefined, true]])
})

test('what the user has gone on with by hand is theirs, and finished by hand it is done', async t => {
  const { engine, steps, calls } = open(t, { characters: 99 }) // every script is refused
  const creationIds = [0, 1, 2, 3].map(creation)
  const { id } = await submit(
    engine,
    { ...CHOICES, duration: 30, batchId: `batch-${'2'.repeat(16)}`, creationIds },
    steps,
  )
  await engine.inflight.get(id)
  const batch = engine.find('autopilot-batch', id)!
  const made = (operation: string, creationId: string) =>
    engine.state.tasks.push({ id: creationId, operation, payload: { creationId }, status: 'succeeded' } as never)

  engine.pageState = async () => ({ creatorDrafts: { [creation(0)]: { script: '我自己写的。' } } }) as never
  made('talk', creation(1)) // of the script that was refused here
  made('render', creation(2))
  Object.assign(engine.state.tasks.at(-1)!, { renderIntent: 'render', outputId: 'film' })
  engine.kinds['autopilot-batch'] = autopilotBatchKind
  assert.equal(canRecover(engine, batch as never), true)
  await resumeBatch(engine, id, {}, steps)
  assert.deepEqual(
    batch.jobs!.map(({ status }) => status),
    ['cancelled', 'cancelled', 'succeeded', 'failed'],
  )
  assert.equal(canRecover(engine, batch as never), false)
  assert.equal(calls.length, 4)

  await control(engine, { id, action: 'resume' }, steps)
  await engine.inflight.get(id)
  assert.deepEqual([calls.length, engine.find('autopilot', batch.jobs![2]!.taskId)?.outputId], [5, 'film'])
})
