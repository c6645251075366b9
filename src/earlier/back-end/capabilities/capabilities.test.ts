/*
 * Runs the model functions against a fake HTTP client, so no model service is contacted. The
 * helper open builds a host on a temporary store, and each test supplies the answers and then
 * checks results, the calls that were sent and the records left in the store. Cloud and local
 * share one loopback address, which lets the same setup serve both modes. The counts of calls
 * matter as much as the results, since they show that nothing was asked again.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { Response } from 'undici'
import { openWorks, PROJECT, temporary, video } from '../../../../test/works/open.ts'
import { fileStamp } from '../../../desktop/base/file-stamp.ts'
import type { HttpClient } from '../../../desktop/base/http.ts'
import { type Asked, chat, type ModelHost, request, type ServiceSettings } from './capabilities.ts'
import { generatePersona, matchAssets } from './copy-requests.ts'
import { recognize } from './recognition.ts'
import type { SpeechHost } from './speech.ts'
import { analyzeAsset, description, title, videoCloudRequest, videoRequestKey } from './video-understanding.ts'

const asked: Asked = { project: PROJECT, mode: 'cloud' }
/**
 * Wraps a value as a chat completion: the JSON is a string inside the message, as chat expects to
 * parse it.
 */
const written = (value: object) => ({
  choices: [{ message: { content: JSON.stringify(value) } }],
  usage: { tokens: 5 },
})

/** A service whose answers the test gives; what it was asked is kept. */
function open(t: TestContext, answer: (body: unknown) => object | Response) {
  const { store } = openWorks(temporary(t))
  const calls: { url: string; body: unknown }[] = []
  const http: HttpClient = async (url, { body }) => {
    // JSON bodies are parsed for easy comparison; a form, or no body at all, is kept as it came.
    const sent = typeof body === 'string' ? JSON.parse(body) : body
    calls.push({ url, body: sent })
    const made = answer(sent)
    // A ready Response passes through untouched, which lets a test choose the status or send text
    // that is not JSON.
    return made instanceof Response ? made : new Response(JSON.stringify(made))
  }
  const service: ServiceSettings = { baseUrl: 'http://127.0.0.1:1/v1/', textModel: 'text', visionModel: 'vision' }
  // The host hands out this same object each time, so a test can change a service and the next
  // request sees it.
  const settings = { cloud: service, local: service }
  const host: ModelHost = { store, settings: () => settings, directory: temporary(t), http }
  const records = () =>
    store
      .rawRows<{ capability: string; status: string; error: string | null }>('SELECT * FROM capability_calls')
      .map(({ capability, status, error }) => [capability, status, error])
  return { store, host, settings, calls, records }
}

test('a model is asked once, and what came of it is on record', async t => {
  // Reassigned between the steps; the closure given to open reads the current value at each call.
  let answer: object | Response = written({ a: 1 })
  const { host, settings, calls, records } = open(t, () => answer)
  assert.deepEqual(await chat(host, asked, []), { value: { a: 1 }, usage: { tokens: 5 } })
  assert.equal(calls[0]?.url, 'http://127.0.0.1:1/v1/chat/completions')
  answer = new Response('busy', { status: 503 })
  await assert.rejects(chat(host, asked, []), { message: '模型服务返回 HTTP 503；未自动重试' })
  // 5 << 20 is 5,242,880 bytes, above the limit of 4 << 20 (4,194,304) for JSON answers. The
  // status is 200, so the answer is refused for its size alone.
  answer = new Response('x'.repeat(5 << 20))
  await assert.rejects(request(host, { mode: 'cloud', endpoint: 'models' }), { message: '模型响应过大' })
  // Only two records for three requests: the oversized one went through request directly, and
  // records are written by chat.
  assert.deepEqual(records(), [
    ['copy', 'success', null],
    ['copy', 'failed', '模型服务返回 HTTP 503；未自动重试'],
  ])
  settings.local = { ...settings.local, baseUrl: 'http://example.com' }
  await assert.rejects(request(host, { mode: 'local', endpoint: 'models' }), { message: '本地服务须使用回环地址' })
  // Still three: the address was refused before anything was sent.
  assert.equal(calls.length, 3)
})

test('a persona is complete, and each shot gets the material that shows most of it', async t => {
  // 未知 and Unknown count as no answer, and direction and avoid are left out altogether; all four
  // must be filled from the defaults, while position is kept.
  const { host } = open(t, () => written({ name: '未知', tone: 'Unknown', position: '咖啡师', audience: '新手' }))
  const persona = await generatePersona(host, asked, '手冲咖啡\n入门')
  assert.deepEqual([persona.name, persona.position], ['手冲咖啡 入门 · 创作人设', '咖啡师'])
  assert.match(persona.tone, /^自然/)

  const material = (id: string, tags: string[], more = {}) => ({
    id,
    name: '',
    category: '',
    description: '',
    tags,
    ...more,
  })
  // Material c matches 咖啡 too but is offline, so it must not be chosen.
  const assets = [material('a', ['茶']), material('b', ['咖啡', '手']), material('c', ['咖啡'], { state: '失联' })]
  const shots = ['咖啡', '茶', '手'].map(word => ({ text: word, keywords: [word] }))
  // b wins 咖啡 with one keyword against none. For 茶 only a is still unused. For 手 both are used, so
  // all usable ones compete again and b wins by its keyword.
  assert.deepEqual(
    matchAssets(shots, assets).map(({ assetId }) => assetId),
    ['b', 'a', 'b'],
  )
  // The first wish is met although a shows nothing of 咖啡. The second cannot be, as a is used while
  // b is not. The third names no material, so the keyword decides.
  const preferredIds = ['a', 'a', 'unknown']
  assert.deepEqual(
    matchAssets(shots, assets, { preferredIds }).map(({ assetId }) => assetId),
    ['a', 'b', 'b'],
  )
})

test('a video is described part by part, and never paid for twice', async t => {
  const { host, calls } = open(t, () =>
    written({ title: '标题', description: '一只手', category: '生活', tags: ['手'] }),
  )
  // The clip is looped to 35 seconds, so the cloud analysis needs two parts, 0–30 and 30–35, and
  // thus two calls.
  const path = await video(temporary(t), 'a.mp4', ['-vf', 'loop=-1:10,trim=duration=35', '-an'])
  const { size, mtime } = fileStamp(path)!
  const asset = { id: 'a', path, size, mtime }
  const found = await analyzeAsset(host, asked, asset)
  // Both parts answer with the same tag, which must appear once in the joined result.
  assert.deepEqual([found.description, found.tags, calls.length], ['0–30秒：一只手\n30–35秒：一只手', ['手'], 2])
  const local = await analyzeAsset(host, { ...asked, mode: 'local' }, asset)
  // The local analysis adds a single call and does not reuse the cloud's.
  assert.deepEqual([local.title, local.mode, calls.length], ['标题', 'local', 3])

  const first = videoRequestKey(asset, 0, undefined, 1)
  // With no earlier request known, the key is the one made with 3. If the host already has a
  // request under the key made with 1, that key is kept.
  assert.equal(videoCloudRequest({}, asset, 0, 'data:').key, videoRequestKey(asset, 0, undefined, 3))
  const sentRequest = (key: string) => (key === first ? { fingerprint: '' } : undefined)
  assert.equal(videoCloudRequest({ sentRequest }, asset, 0, 'data:').key, first)

  // Talk of the pictures that were sent must not reach the user: a lead-in is dropped, or replaced
  // by wording about the video.
  assert.equal(description('根据这三张图片可以看出，一只手'), '一只手')
  assert.equal(description('这三张图片都展示了一只手'), '视频中可见一只手')
  // Titles are cut to 15 characters, and a blank one gets a fallback.
  assert.deepEqual([title('长'.repeat(20)).length, title(' ')], [15, '未命名素材'])
})

test('speech becomes captions', async t => {
  // The segment claims to end at 9 and has spaces around its text; the cue must end at about 1 and
  // be trimmed.
  const { host, calls } = open(t, () => ({ segments: [{ start: 0, end: 9, text: ' 你好 ' }] }))
  const folder = temporary(t)
  const file = await video(folder, 'a.mp4')
  const { cues } = await recognize(host as SpeechHost, asked, file, { text: '你好' })
  assert.deepEqual(
    cues.map(({ end, text }) => [Math.round(end), text]),
    [[1, '你好']],
  )
  // The known wording travels with the audio as a form field.
  assert.equal((calls[0]!.body as FormData).get('text'), '你好')
  // -an leaves out the sound, and recognition must refuse such a file.
  const silent = await video(folder, join('silent.mp4'), ['-an'])
  await assert.rejects(recognize(host as SpeechHost, asked, silent), /云端字幕单次支持十分钟以内音频/)
})
