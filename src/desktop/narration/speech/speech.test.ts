import assert from 'node:assert/strict'
import { readFileSync, rmSync, truncateSync } from 'node:fs'
import { type TestContext, test } from 'node:test'
import { storedState } from '../../../../dev/stored-state.ts'
import { fakeModels, finished, tone } from '../../../../test/narration/fake-models.ts'
import { resume } from '../../tasks/execution.ts'
import { speech } from './speech.ts'

const wav = tone(2)
const request = { text: '大家好。', voiceId: 'qingliang', projectId: 'p' }

/** A speech service that answers every job at once. */
function speaking(t: TestContext) {
  return fakeModels(t, {
    '/v1/audio/tasks/health': () => ({ ready: true }),
    '/v1/audio/tasks': ({ method, route, json }) =>
      method === 'POST' ? { task_id: json.request_id } : route.endsWith('/result') ? wav : finished(wav),
  })
}

test('a script is on disk as submitted before it is sent, spoken once, and answered again from the store', async t => {
  const { engine, asked, answers } = speaking(t)
  const service = answers['/v1/audio/tasks']!
  answers['/v1/audio/tasks'] = call => {
    if (call.method === 'POST') {
      const [stored] = storedState(engine.root).tasks
      assert.deepEqual([stored?.status, stored?.submitted, stored?.remoteId], ['queued', true, stored?.id])
      assert.equal(call.json.voice, 'system/basic/qingliang')
      assert.equal(call.json.emotion_strength, 0.85)
    }
    return service(call)
  }
  const result = await speech(engine, request)
  assert.deepEqual(
    [result.duration, result.audio, readFileSync(engine.file(result.outputId)).equals(wav)],
    [2, true, true],
  )
  const calls = asked.length
  assert.equal((await speech(engine, { ...request, durationFactor: 1 })).id, result.id)
  assert.equal(asked.length, calls)
  assert.notEqual((await speech(engine, { ...request, fresh: true })).id, result.id)
})

test('a narration that has lost its file is fetched again, and never made again by itself', async t => {
  const { engine, answers, asked } = speaking(t)
  const { id, outputId } = await speech(engine, request)
  const file = engine.file(outputId)
  const losses = [() => rmSync(file), () => truncateSync(file), () => truncateSync(file, wav.length - 1)]
  for (const lose of losses) {
    asked.length = 0
    lose()
    assert.equal((await speech(engine, request)).id, id)
    lose()
    await resume(engine, id)
    assert.ok(readFileSync(file).equals(wav))
    assert.ok(!asked.some(call => call.startsWith('POST')), asked.join())
  }

  losses[0]!()
  answers[`/v1/audio/tasks/${id}/result`] = () => Promise.reject(Object.assign(new Error('gone'), { status: 410 }))
  await assert.rejects(speech(engine, request), { message: '服务端成品已不可下载，请重新生成' })
  assert.notEqual((await speech(engine, { ...request, fresh: true })).id, id)
})

test('a script that is too long for a video is refused before it is paid for, by the pace of its voice', async t => {
  const { engine, asked } = speaking(t)
  const long = { ...request, text: '字'.repeat(1100) }
  await assert.rejects(speech(engine, { ...long, durationFactor: 1.2 }), /口播配音请控制在1秒至5分钟/)
  assert.deepEqual([asked, engine.state.tasks], [[], []])
  const { id } = await speech(engine, long)
  engine.state.tasks[0]!.media!.duration = 310
  await assert.rejects(speech(engine, { ...long, text: `${long.text}。` }), /口播配音请控制在1秒至5分钟/)
  assert.equal((await speech(engine, long)).id, id, 'what is there is paid for already')
})

test('a service that is not ready leaves the request unsent, to be made again', async t => {
  const { engine, answers, asked } = speaking(t)
  answers['/v1/audio/tasks/health'] = () => ({})
  await assert.rejects(speech(engine, request), { message: '配音服务暂未就绪' })
  assert.deepEqual([engine.state.tasks[0]!.status, asked], ['failed', ['GET /v1/audio/tasks/health']])
  answers['/v1/audio/tasks/health'] = () => ({ ready: true })
  await speech(engine, request)
  assert.equal(engine.state.tasks.length, 1)
})

test('a lost answer is asked for and never sent again', async t => {
  const { engine, answers, asked, reopen } = speaking(t)
  const service = answers['/v1/audio/tasks']!
  answers['/v1/audio/tasks'] = call => {
    if (call.method === 'POST') throw new Error('connection lost')
    return service(call)
  }
  await assert.rejects(speech(engine, request), { message: 'connection lost' })
  const again = reopen()
  const [task] = again.state.tasks
  assert.equal(task!.status, 'unknown')
  assert.equal(((await resume(again, task!.id)) as { duration: number }).duration, 2)
  assert.equal(asked.filter(call => call.startsWith('POST')).length, 1)
})

test('a request that never arrived is sent again under its own id', async t => {
  const { engine, answers, reopen } = speaking(t)
  const service = answers['/v1/audio/tasks']!
  const arrived: unknown[] = []
  let isConnected = false
  answers['/v1/audio/tasks'] = call => {
    if (!isConnected) throw new Error('connection lost')
    if (call.method === 'POST') arrived.push(call.json.request_id)
    else if (!arrived.length) throw Object.assign(new Error('no such job'), { status: 404 })
    return service(call)
  }
  await assert.rejects(speech(engine, request), { message: 'connection lost' })
  isConnected = true
  const again = reopen()
  const { id } = await speech(again, request)
  assert.deepEqual([arrived, again.state.tasks.length], [[id], 1])
})

test('a damaged download is fetched again without a question to the service', async t => {
  const { engine, answers, asked } = speaking(t)
  const service = answers['/v1/audio/tasks']!
  answers['/v1/audio/tasks'] = call => (call.route.endsWith('/result') ? Buffer.alloc(wav.length) : service(call))
  await assert.rejects(speech(engine, request), /成品下载或校验失败/)
  assert.deepEqual([engine.state.tasks[0]!.status, engine.state.tasks[0]!.message], ['download-lost', '下载校验不一致'])
  answers['/v1/audio/tasks'] = service
  asked.length = 0
  await speech(engine, request)
  assert.deepEqual(asked, [`GET /v1/audio/tasks/${engine.state.tasks[0]!.id}/result`])
})

test('what the service says of a job decides whether it can still come', async t => {
  const unheardOf = () => {
    throw Object.assign(new Error('no such job'), { status: 404 })
  }
  const outcomes: [answer: () => object, status: string, message: RegExp][] = [
    [() => ({ status: 'downloaded' }), 'failed', /模型任务未完成：downloaded/],
    [() => ({ status: 'paused' }), 'unknown', /任务状态未知，已保留编号/],
    [() => ({ ...finished(wav), download_available: false }), 'failed', /服务端成品已不可下载/],
    [unheardOf, 'failed', /no such job/],
  ]
  for (const [answer, status, message] of outcomes) {
    const { engine, answers } = speaking(t)
    answers['/v1/audio/tasks/'] = answer
    await assert.rejects(speech(engine, request), message)
    assert.equal(engine.state.tasks[0]!.status, status)
  }
})

test('a result that the service no longer has can be made anew', async t => {
  const { engine, answers } = speaking(t)
  const service = answers['/v1/audio/tasks']!
  answers['/v1/audio/tasks/'] = () => Promise.reject(new Error('connection lost'))
  await assert.rejects(speech(engine, request), { message: 'connection lost' }) // so that how it ended is unknown
  answers['/v1/audio/tasks/'] = call => {
    if (!call.route.endsWith('/result')) return service(call)
    throw Object.assign(new Error('no such result'), { status: 404 })
  }
  await assert.rejects(speech(engine, request), /服务端成品已不可下载/)
  assert.equal(engine.state.tasks[0]!.status, 'failed')
  answers['/v1/audio/tasks/'] = service
  assert.notEqual((await speech(engine, { ...request, fresh: true })).id, engine.state.tasks.at(-1)!.id)
})

test('a recording is uploaded once for all speech of its voice, until the service is about to forget it', async t => {
  const { engine, answers, asked } = speaking(t)
  const service = answers['/v1/audio/tasks']!
  const bodies: Record<string, unknown>[] = []
  answers['/v1/audio/tasks'] = call => {
    if (call.method === 'POST') bodies.push(call.json)
    return service(call)
  }
  let lifetime = 59
  answers['/tts/voices'] = () => ({ voice_id: 'a'.repeat(32), expires_at_epoch: Date.now() / 1000 + lifetime })
  const say = (text: string) => speech(engine, { ...request, voiceId: 'wenrou', text })
  await say('一。')
  lifetime = 90
  await say('二。')
  await say('三。')
  assert.equal(asked.filter(call => call === 'POST /tts/voices').length, 2)
  assert.deepEqual([bodies[2]!.voice_id, bodies[2]!.emotion_strength], ['a'.repeat(32), 0.55])

  answers['/v1/audio/tasks/'] = () => ({ status: 'failed' }) // the service has forgotten it already
  await assert.rejects(say('四。'))
  answers['/v1/audio/tasks/'] = service
  await say('五。')
  assert.equal(asked.filter(call => call === 'POST /tts/voices').length, 3)

  answers['/tts/voices'] = () => ({ voice_id: 'A'.repeat(32), expires_at_epoch: 1 })
  engine.state.referenceVoices = {}
  await assert.rejects(say('六。'), { message: '音色服务未返回有效参考编号' })
  assert.equal(engine.state.tasks[0]!.status, 'failed')
})

test('an own voice whose recording is gone is refused before anything is made', async t => {
  const { engine } = speaking(t)
  engine.state.userVoices.push({ id: 'user-1', name: '我', duration: 8 })
  await assert.rejects(speech(engine, { ...request, voiceId: 'user-1' }), { message: '本机媒体文件已失联，请重新导入' })
  assert.equal(engine.state.tasks.length, 0)
})

const plan = (reply: object) => () => ({
  choices: [{ message: { content: JSON.stringify(reply) }, finish_reason: 'stop' }],
})
const segments = [0, 1, 2].map(end => ({ end, emotion: '平静', strength: 0.5 }))
const script = { ...request, text: '一。二。三。', segmentation: 'semantic-v1', emotionPolicy: 'semantic' } as const

test('a segment that failed at the service is spoken anew, and only that one', async t => {
  const { engine, answers, asked } = speaking(t)
  answers['/v1/chat/completions'] = plan({ segments })
  const service = answers['/v1/audio/tasks']!
  answers['/v1/audio/tasks/'] = call => {
    const second = engine.state.tasks.find(({ payload }) => 'segmentIndex' in payload && payload.segmentIndex === 1)
    return call.route.includes(second?.id ?? '-') ? { status: 'failed' } : service(call)
  }
  await assert.rejects(speech(engine, script), { message: '模型任务未完成：failed' })
  answers['/v1/audio/tasks/'] = service
  assert.equal((await speech(engine, script)).duration, 6)
  assert.equal(asked.filter(call => call === 'POST /v1/audio/tasks').length, 4)
})

test('segments are planned once, spoken one by one, and joined; a restart goes on with the missing one', async t => {
  const { engine, answers, asked, reopen } = speaking(t)
  answers['/v1/chat/completions'] = plan({ segments: [] })
  await assert.rejects(speech(engine, script), { message: '配音分段方案无效' })
  assert.match(engine.state.tasks[0]!.message!, /^情绪分析未完成，未重复调用。/)
  await assert.rejects(speech(engine, script), { message: '情绪分析结果未确认，请明确重新生成配音后重试' })
  assert.equal(asked.length, 1)

  answers['/v1/chat/completions'] = plan({ segments })
  const service = answers['/v1/audio/tasks']!
  answers['/v1/audio/tasks'] = call => {
    if (call.method === 'POST' && call.json.input === '三。') throw new Error('connection lost')
    return service(call)
  }
  await assert.rejects(speech(engine, { ...script, retryAnalysis: true }), { message: 'connection lost' })
  const again = reopen()
  const useless = again.state.tasks.at(-1)!
  const whole = again.find('speech', useless.retryTaskId)!
  assert.equal(whole.status, 'unknown')
  const { duration } = (await resume(again, whole.id)) as { duration: number }
  assert.deepEqual([duration, whole.segments!.every(({ taskId }) => taskId)], [6, true])
  assert.equal(asked.filter(call => call === 'POST /v1/audio/tasks').length, 3)
  assert.equal(asked.filter(call => call.includes('chat')).length, 2)
})
