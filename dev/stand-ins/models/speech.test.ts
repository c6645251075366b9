import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hash } from '../../../src/desktop/base/digest.ts'
import { ffmpeg } from '../../../src/desktop/base/media.ts'
import { until } from '../../../test/until.ts'
import { run } from '../../content/presenters/run.ts'
import { faults } from './faults.ts'
import type { JobStatus } from './jobs.ts'
import { speechModel } from './speech.ts'

const TASKS = '/v1/audio/tasks'

async function ask(method: string, path: string, content?: object): Promise<Buffer> {
  const form = content instanceof FormData && new Response(content)
  const body = form ? Buffer.from(await form.arrayBuffer()) : Buffer.from(JSON.stringify(content ?? {}))
  const contentType = form ? form.headers.get('content-type')! : 'application/json'
  return (await speechModel.answer({ method, path, contentType, body })).body
}

const ended = (id: string): Promise<JobStatus> =>
  until(`the end of ${id}`, async () => {
    const job: JobStatus = JSON.parse((await ask('GET', `${TASKS}/${id}`)).toString())
    return ['queued', 'running'].includes(job.status) ? undefined : job
  })

async function say(request_id: string, input: string): Promise<Buffer> {
  await ask('POST', TASKS, { request_id, operation: 'speech', input, voice: 'system/basic/chenwen' })
  await ended(request_id)
  return ask('GET', `${TASKS}/${request_id}/result`)
}

async function hear(request_id: string, sound: Buffer, fields: Record<string, string>) {
  const form = new FormData()
  for (const [name, value] of Object.entries({ request_id, ...fields })) form.set(name, value)
  form.set('file', new Blob([new Uint8Array(sound)]), 'file.wav')
  await ask('POST', TASKS, form)
  await ended(request_id)
  return JSON.parse((await ask('GET', `${TASKS}/${request_id}/result`)).toString())
}

test('a narration and any piece cut from its joined parts are aligned with the times at which they were spoken', async () => {
  const script = '第二，豆子磨得越细越香，这也是误会。'
  const parts = [await say('one', '手冲咖啡看起来简单。'), await say('two', '好。'), await say('three', script)]
  const whole = await hear('align', parts[2]!, { operation: 'align', text: script })
  assert.equal(whole.text, script)
  assert.equal(whole.units.map((unit: { text: string }) => unit.text).join(''), script.replace(/[，。]/g, ''))

  const header = 44
  const joined = Buffer.concat(parts.map(part => part.subarray(header)))
  const before = (parts[0]!.length + parts[1]!.length - 2 * header) / 48 // ms
  const from = before - 400 // in the short part
  const raw = ['-f', 's16le', '-ar', '24000', '-ac', '1', '-i', '-']
  const cut = ['-ss', `${from / 1000}`, '-t', '30', '-ar', '16000', '-f', 'wav', '-']
  const piece = await run(ffmpeg, ['-v', 'error', ...raw, ...cut], joined)
  const { results } = await hear('recognise', piece, { operation: 'recognize', hotword: script })
  const sentences: { text: string; start: number }[] = results[0].sentence_info
  const heard = sentences.filter(({ text }) => script.includes(text))
  assert.equal(heard.map(({ text }) => text).join(''), script)
  const truth = whole.units.find((unit: { text: string }) => unit.text === '豆').start + before - from
  const found = heard.find(({ text }) => text.startsWith('豆'))!.start
  assert.ok(Math.abs(found - truth) < 20, `${found} is near ${truth}`)
})

test('faults happen once and leave the work itself whole', async () => {
  faults.lostAnswer = true
  faults.wrongDigest = true
  const order = { request_id: 'lost', operation: 'speech', input: '你好。', voice: 'system/basic/wenrou' }
  assert.match((await ask('POST', TASKS, order)).toString(), /连接中断/)
  const job = await ended('lost')
  faults.cutDownload = true
  const cut = await ask('GET', `${TASKS}/lost/result`)
  const content = await ask('GET', `${TASKS}/lost/result`)
  assert.deepEqual([cut.length, content.length], [content.length >> 1, job.result!.bytes])
  assert.notEqual(job.result!.sha256, hash(content))
  await ask('POST', TASKS, order)
  assert.equal((await ended('lost')).result!.bytes, content.length, 'a job that is sent again is not done again')
})
