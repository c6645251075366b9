import assert from 'node:assert/strict'
import { execFileSync, fork } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test as always, before } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { ANSWER } from '../../../dev/stand-ins/local-models/chat.ts'
import { makeModels } from '../../../dev/stand-ins/local-models/make.ts'
import { enginesRunHere, smallRuntime } from '../../../dev/stand-ins/local-models/runtime.ts'
import { until } from '../../../test/until.ts'
import { lastingPort } from '../base/ports.ts'
import { shipped } from '../base/resources.ts'
import type { AsrJobRequest, RecognitionCues, TalkJobRequest, TtsJobRequest, WorkerKind } from './types.ts'
import { markedResult } from './workers/mark.ts'

const test = enginesRunHere ? always : always.skip
const folder = mkdtempSync(join(tmpdir(), '本机 模型-')) // as users have them
const path = (...names: string[]) => join(folder, ...names)
const presenter = shipped('characters', 'ruoxi.mp4')
const port = await lastingPort()
const runtime = smallRuntime(folder, port)

before(async () => {
  await makeModels(folder)
  execFileSync('ffmpeg', ['-v', 'error', '-i', path('reference.wav'), '-t', '2', path('short.wav')])
})
after(async () => {
  await runtime.stop()
  rmSync(folder, { recursive: true })
})

interface Reply {
  status: number
  prompt: string
  tokens: number[]
  choices: { message: { content: string } }[]
  usage: object
}

async function ask(route: string, body: object, key = runtime.server.apiKey): Promise<Reply> {
  const response = await fetch(new URL(route, runtime.server.baseUrl), {
    method: 'POST',
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify(body),
  })
  return { status: response.status, ...((await response.json()) as Omit<Reply, 'status'>) }
}
const said = (content: unknown) => ({ messages: [{ role: 'user', content }] })
const isUp = () => ask('/tokenize', { content: '好' }).then(({ status }) => status === 200)

function request(name: string, content: object): string {
  writeFileSync(path(name), JSON.stringify(content))
  return path(name)
}

const speech = (name: string, text = ANSWER): TtsJobRequest => ({
  referenceAudio: path('reference.wav'),
  referenceTextCacheFile: path('reference.txt'),
  text,
  durationFactor: 1,
  output: path(`${name}.raw.wav`),
  finalOutput: path(`${name}.wav`),
})
const talk = (name: string, audio = 'reference.wav'): TalkJobRequest => ({
  video: presenter,
  audio: path(audio),
  resolution: '360p',
  output: path(`${name}.mp4`),
  progress: path(`${name}.progress.json`),
})

const work = (kind: WorkerKind, file: string, signal?: AbortSignal) =>
  runtime.run(kind, stop => runtime.work(kind, file, stop), signal)

async function made(kind: WorkerKind, file: string): Promise<string> {
  assert.deepEqual(await work(kind, file), { outcome: 'done' })
  return (await markedResult(kind, file))!
}

test('the model answers as the protocol says, one question after the other', () =>
  runtime.run('qwen', async () => {
    const chat = { ...said('写一段口播'), chat_template_kwargs: { enable_thinking: false }, temperature: 0.4 }
    const { prompt } = await ask('/apply-template', { ...chat, add_generation_prompt: true })
    const { tokens } = await ask('/tokenize', { content: prompt, add_special: false })
    const answers = await Promise.all([1, 2, 3].map(() => ask('/v1/chat/completions', { ...chat, max_tokens: 99 })))
    for (const { choices, usage } of answers) {
      assert.deepEqual(choices, [{ index: 0, message: { role: 'assistant', content: ANSWER }, finish_reason: 'stop' }])
      assert.deepEqual(usage, { prompt_tokens: tokens.length, completion_tokens: 8, total_tokens: tokens.length + 8 })
    }
    const form = { response_format: { type: 'json_object' } }
    const { choices } = await ask('/v1/chat/completions', { ...chat, ...form })
    assert.deepEqual(JSON.parse(choices[0]!.message.content), { text: ANSWER })

    const shown = (picture: Buffer) => {
      const url = `data:image/jpeg;base64,${picture.toString('base64')}`
      const parts = [
        { type: 'image_url', image_url: { url } },
        { type: 'text', text: '图里有什么？' },
      ]
      return ask('/v1/chat/completions', { ...chat, ...said(parts) })
    }
    const picture = execFileSync('ffmpeg', ['-v', 'error', '-i', presenter, '-frames:v', '1', '-f', 'mjpeg', '-'])
    assert.equal((await shown(picture)).choices[0]!.message.content, ANSWER)
    assert.equal((await shown(Buffer.from('no picture'))).status, 500)

    assert.equal((await ask('/v1/chat/completions', chat, 'another')).status, 401)
    assert.equal((await ask('/v1/chat/completions', said('长'.repeat(16_384)))).status, 400)
    assert.equal((await ask('/v1/chat/completions', chat)).status, 200)
  }))

test('a server that dies in the middle of an answer is followed by another', async () => {
  const dying = runtime.run('qwen', async () => {
    const answer = ask('/v1/chat/completions', said('长'.repeat(5000)))
    process.kill(runtime.serverId!, 'SIGKILL')
    return answer
  })
  const next = runtime.run('qwen', isUp)
  await assert.rejects(dying)
  assert.ok(await next)
})

test('a spoken script is heard again word by word, while the language model stays', async () => {
  await runtime.run('qwen', isUp)
  const sound = await made('tts', request('tts.json', speech('speech', ANSWER.repeat(3))))
  const hearing: AsrJobRequest = {
    input: sound,
    operation: 'align',
    text: ANSWER,
    workerOutput: path('heard.json'),
    output: path('alignment.json'),
  }
  const { cues } = JSON.parse(readFileSync(await made('asr', request('asr.json', hearing)), 'utf8')) as RecognitionCues
  assert.equal(cues.map(cue => cue.text).join(''), ANSWER.repeat(3).replace(/[，。]/g, ''))
  for (const [i, { start, end }] of cues.entries()) assert.ok(start >= (cues[i - 1]?.end ?? 0) && end > start)
  assert.ok(await isUp())
})

test('only the worker itself says that work is impossible; a killed one leaves no result and can try again', async () => {
  const lost = await work('tts', request('lost.json', { ...speech('lost'), referenceAudio: path('nowhere.wav') }))
  assert.ok(lost.outcome === 'impossible' && lost.reason === '音频文件无法读取')

  const file = request('killed.json', talk('killed', 'short.wav'))
  const stop = new AbortController()
  const running = work('talk', file, stop.signal)
  await until('frames', () => existsSync(talk('killed').progress))
  stop.abort(new Error('called off'))
  await assert.rejects(running, /called off/)
  assert.equal(await markedResult('talk', file), undefined)
  assert.ok(!existsSync(talk('killed').output))
  const film = await made('talk', file)

  writeFileSync(film, 'something else')
  await assert.rejects(markedResult('talk', file), { code: 'LOCAL_RESULT_UNCONFIRMED' })

  writeFileSync(path('ear', 'model.onnx'), 'no model')
  const crashed = await work('asr', request('crash.json', { input: path('reference.wav'), output: path('crash.txt') }))
  assert.equal(crashed.outcome, 'again')
  await assert.rejects(runtime.check('asr'), { code: 'LOCAL_START_FAILED' })
})

test('an application that is killed leaves nobody behind, and the next one starts', async () => {
  await runtime.stop()
  const file = request('orphan.json', talk('orphan'))
  const program = new URL('../../../dev/stand-ins/local-models/owner.ts', import.meta.url)
  const owner = fork(program, [folder, `${port}`, file], { execArgv: ['--import', 'tsx'] })
  await once(owner, 'message')
  await until('a busy worker', () => existsSync(talk('orphan').progress))
  owner.kill('SIGKILL')
  assert.ok(await runtime.run('qwen', isUp))
  const last = readFileSync(talk('orphan').progress, 'utf8')
  await pause(3000)
  assert.equal(readFileSync(talk('orphan').progress, 'utf8'), last)
  assert.ok(!existsSync(talk('orphan').output))
})

test('a model proves itself anew, be it running or not; a card that the engine can not use is told of', async () => {
  await runtime.run('qwen', isUp)
  const before = runtime.serverId
  await runtime.check('qwen')
  assert.notEqual(runtime.serverId, before)
  await runtime.check('card')
  const other = smallRuntime(folder, port, 'NVIDIA GeForce RTX 9090')
  await assert.rejects(other.check('card'), /创作引擎|本地创作资源/)
  assert.equal(other.serverId, undefined)
})

test('work that ends with the application has not failed', async () => {
  const closing = smallRuntime(folder, port)
  const file = request('closing.json', talk('closing'))
  let end = 'open'
  const told = (how: string) => () => {
    end = how
  }
  closing.run('talk', stop => closing.work('talk', file, stop)).then(told('done'), told('failed'))
  await until('frames', () => existsSync(talk('closing').progress))
  closing.close()
  await pause(500)
  assert.equal(end, 'open')
})

test("a port that somebody else holds is told of, and he isn't told the key", async () => {
  await runtime.stop()
  let called = 0
  const stranger = createServer(() => called++).listen(port, '127.0.0.1')
  await once(stranger, 'listening')
  await assert.rejects(runtime.check('qwen'), { code: 'LOCAL_PORT_TAKEN', message: /端口被其它程序占用/ })
  stranger.close()
  await runtime.check('qwen')
  assert.equal(called, 0)
})

test('work for the card goes one by one, without the model on it; the model returns when it is asked again', async t => {
  await runtime.run('qwen', isUp)
  const order: string[] = []
  const job = (name: string) => async () => {
    order.push(`${name} begins`)
    assert.equal(runtime.serverId, undefined)
    await pause(50)
    order.push(`${name} ends`)
  }
  const waiting = new AbortController()
  const jobs = [runtime.run('talk', job('a')), runtime.run('talk', job('b'))]
  const calledOff = runtime.run('talk', job('c'), waiting.signal)
  waiting.abort(new Error('not any more'))
  await assert.rejects(calledOff, /not any more/)
  await Promise.all(jobs)
  assert.ok(await runtime.run('qwen', isUp))
  assert.deepEqual(order, ['a begins', 'a ends', 'b begins', 'b ends'])

  t.mock.timers.enable({ apis: ['setTimeout'] })
  await runtime.releaseWhenIdle(() => true)
  assert.ok(runtime.serverId, 'another question may follow')
  t.mock.timers.tick(60_000)
  t.mock.timers.reset()
  await until('the card is free', () => !runtime.serverId)
})
