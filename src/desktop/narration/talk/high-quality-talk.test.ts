import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { fakeModels, finished, tone } from '../../../../test/narration/fake-models.ts'
import type { Character } from '../../../shared/library/library.ts'
import type { Account } from '../../account/account.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'
import { highQualityTalk } from './high-quality-talk.ts'
import type { HighTalk } from './high-talk.ts'
import { talkPlan } from './talk.ts'

interface Body {
  request_id: string
  duration: number
  continuity_image?: string
  audio_seconds: number
}

/** A digital-person service that makes each request once and answers by its id; `refuse` breaks its next submission. */
async function open(t: TestContext, seconds = 16.5) {
  const { engine, reopen } = fakeModels(t, {})
  const jobs = new Map<string, { body: Body; video: Buffer }>()
  const service = {
    price: 3,
    received: 0,
    refuse: undefined as undefined | ((body: Body) => void),
    failed: new Set<string>(), // requests that came to nothing
    late: new Set<string>(), // requests whose next answer lacks what is known of the result
  }
  const status = (id: string) => {
    const job = jobs.get(id)
    if (!job) throw Object.assign(new Error('unknown'), { status: 404 })
    if (service.failed.has(id)) return { status: 'failed', message: '片段未完成' }
    if (service.late.delete(id)) return { status: 'succeeded' }
    const { result } = finished(job.video, { duration: job.body.duration, width: 768, height: 1366 })
    return { status: 'succeeded', result, billing: { charge: job.body.duration * 2 } }
  }
  async function request(endpoint: string, body?: Body & { root_request_id: string }): Promise<unknown> {
    if (endpoint.endsWith('/capabilities')) {
      const price = { credits: 2, quantity: 1, version: service.price }
      const resolutions = [{ id: '768P', available: true, price }]
      return { video: { audio_driven: true, available: true, config_version: 7, resolutions } }
    }
    if (endpoint.endsWith('/complete'))
      return { request_id: body!.root_request_id, status: 'succeeded', charge: 0, actual_seconds: seconds }
    const [, id = '', result] = /tasks\/(\w+)(\/result)?/.exec(endpoint) ?? []
    if (!body) return result ? jobs.get(id)!.video : status(id)
    service.received++
    const refuse = service.refuse
    service.refuse = undefined
    if (!jobs.has(body.request_id)) jobs.set(body.request_id, { body, video: await film(engine, body) })
    refuse?.(body)
    return { status: 'queued' }
  }
  const account = {
    token: 't',
    user: { id: 'u' },
    balance: 1000,
    guard(message: string) {
      const { user } = account
      return () => {
        if (account.user !== user) throw new Error(message)
      }
    },
    request,
    refresh: async () => ({}),
    refreshBalance: async () => {},
    onChanged: () => {},
  }
  const sign = (one: Engine) => Object.assign(one, { account: account as unknown as Account })
  sign(engine)

  const narration = join(engine.root, 's.wav')
  writeFileSync(narration, tone(seconds))
  engine.register('narration', narration)
  const presenter = join(engine.root, 'c.mp4')
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=90x160:r=25:d=1', presenter])
  engine.register('presenter', presenter)
  engine.state.characters.push({ id: 'c', videoId: 'presenter', ...(await probe(presenter)) } as Character)
  const speech = await engine.task('speech', { text: '一', voiceId: 'v', projectId: 'p' })
  Object.assign(speech, { id: 's', status: 'succeeded', outputId: 'narration', media: await probe(narration) })
  const { fingerprint } = await talkPlan(engine, { speechId: 's', projectId: 'p' })
  const request768 = {
    characterId: 'c',
    speechId: 's',
    projectId: 'p',
    quality: 'high',
    resolution: '768p',
    priceVersion: 3,
    configVersion: 7,
    planFingerprint: fingerprint,
  }
  const make = (change: object = {}, one = engine) => highQualityTalk(one, { ...request768, ...change }, 0)
  return { engine, reopen: () => sign(reopen()), account, service, jobs, make }
}

async function film({ root }: Engine, { request_id, duration }: Body): Promise<Buffer> {
  const file = join(root, `${request_id}.mp4`)
  const sources = ['-f', 'lavfi', '-i', 'color=gray:s=768x1366:r=25', '-f', 'lavfi', '-i', 'sine']
  await command(ffmpeg, ['-y', '-v', 'error', ...sources, '-t', String(duration), '-preset', 'ultrafast', file])
  return readFileSync(file)
}

test('a talk is made of paid segments, each from the end of the one before, under the whole narration', async t => {
  const { engine, make, jobs } = await open(t)
  const result = await make()
  assert.ok(Math.abs(result.duration! - 16.5) < 0.05)
  assert.deepEqual([result.width, result.height, result.outputFrame?.width], [768, 1366, 768])
  const bodies = [...jobs.values()].map(({ body }) => body)
  assert.deepEqual(
    bodies.map(({ duration, audio_seconds, continuity_image }) => [duration, audio_seconds, !!continuity_image]),
    [
      [9, 8.24, false],
      [9, 8.26, true],
    ],
  )
  assert.equal((await make({ priceVersion: 4 })).id, result.id) // new prices are no reason for another talk
  assert.equal(engine.state.tasks.length, 2)
})

test('a lost answer is looked up by its own id, and only what never arrived is sent again, unchanged', async t => {
  const { make, reopen, service, jobs } = await open(t)
  const lose = () => {
    throw new Error('connection lost')
  }
  service.refuse = lose
  await assert.rejects(make(), { message: 'connection lost' })
  assert.equal(service.received, 1)
  const again = reopen()
  const task = again.state.tasks[0] as HighTalk
  assert.deepEqual([task.status, task.talkSegments![0]!.status], ['unknown', 'submitting'])

  service.refuse = body => {
    jobs.delete(body.request_id)
    lose()
  }
  await assert.rejects(make({}, again), { message: 'connection lost' })
  await make({}, again)
  assert.deepEqual([service.received, jobs.size], [3, 2])

  const changed = reopen()
  const [segment] = (changed.state.tasks[0] as HighTalk).talkSegments!
  assert.equal(segment!.status, 'succeeded')
})

test('what is made stays made, after new prices and after a part that failed', async t => {
  const { make, service, jobs } = await open(t)
  service.refuse = () => {
    service.price = 4
  }
  await assert.rejects(make(), { message: '口播费用已变化，请刷新后确认' })
  service.refuse = ({ request_id }) => service.failed.add(request_id)
  const agreed = { priceVersion: 4 }
  await assert.rejects(make(agreed), { message: '片段未完成' })
  service.refuse = ({ request_id }) => service.late.add(request_id)
  await assert.rejects(make({ ...agreed, fresh: true }), { message: '口播结果信息尚未确认，请继续原任务' })
  const result = await make({ ...agreed, fresh: true })
  assert.deepEqual([service.received, jobs.size, (await make()).id], [3, 3, result.id])
})

test('nothing is sent at another price, without the credits for all of it, or by another user', async t => {
  const { engine, make, service, account, jobs } = await open(t)
  await assert.rejects(make({ planFingerprint: 'old' }), { message: '口播分段计划已变化，请重新确认费用' })
  await assert.rejects(make({ configVersion: 6 }), { message: '高质量口播费用已变化，请刷新后确认' })

  account.balance = 39
  const short = { message: '本阶段需要40积分，余额不足，未提交新视频请求', code: 'INSUFFICIENT_BALANCE' }
  await assert.rejects(make(), short)
  assert.equal(engine.state.tasks[0]!.status, 'failed')
  account.balance = 40
  service.refuse = () => {
    service.price = 4
  }
  await assert.rejects(make(), { message: '口播费用已变化，请刷新后确认', code: 'VOCARET_PRICE_CONFLICT' })
  assert.equal(jobs.size, 1)

  service.price = 3
  service.refuse = () => {
    account.user = { id: 'other' }
  }
  await assert.rejects(make(), { message: '请使用原账号继续高质量口播任务' })
  await assert.rejects(make(), { message: '请使用原账号继续高质量口播任务' })
  account.user = { id: 'u' }
  writeFileSync(join(engine.root, 'talk-segments', engine.state.tasks[0]!.id, 'identity.png'), 'x')
  await assert.rejects(make(), { message: '原人物参考图已变化，请保留原任务核对' })
})
