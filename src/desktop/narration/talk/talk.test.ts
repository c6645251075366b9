import assert from 'node:assert/strict'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { type Asked, type FakeModels, fakeModels, finished, tone } from '../../../../test/narration/fake-models.ts'
import type { Character } from '../../../shared/library/library.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import { StillOpen } from '../../models/charging.ts'
import { UnusableAnswer } from '../../models/proof.ts'
import { talk } from './talk.ts'

const request = { characterId: 'c', speechId: 's', projectId: 'p', resolution: '720p', aspectRatio: '9:16' }

/**
 * A lip-sync service that gives every sound a grey picture, and a narration and a presenter to begin with. What it has been
 * sent before it answers with the same job.
 */
async function open(t: TestContext, seconds: number): Promise<FakeModels & { uploads: { seconds: number }[] }> {
  const uploads: { seconds: number; video: Buffer }[] = []
  const jobs = new Map<string, string>()
  const models = fakeModels(t, {
    '/musetalk/health': () => ({ ready: true, supported_resolutions: ['720p'] }),
    '/musetalk/tasks': ({ method, route, form }) => {
      const number = uploads.length.toString(16).padStart(32, '0')
      if (method !== 'POST') {
        const { video, seconds } = uploads[Number.parseInt(/[0-9a-f]{32}/.exec(route)![0], 16)]!
        return route.endsWith('/download') ? video : finished(video, { video_seconds: seconds })
      }
      const text = form.toString('latin1')
      const content = text.replaceAll(text.slice(0, text.indexOf('\r')), '')
      if (jobs.has(content)) return { task_id: jobs.get(content) }
      jobs.set(content, number)
      const sound = form.subarray(form.lastIndexOf('RIFF'))
      const seconds = sound.readUInt32LE(sound.indexOf('data') + 4) / 48_000
      return film(join(models.engine.root, number), seconds).then(file => {
        uploads.push({ seconds, video: readFileSync(file) })
        return { task_id: number }
      })
    },
  })
  const { engine } = models
  const narration = join(engine.root, 's.wav')
  writeFileSync(narration, tone(seconds))
  engine.register('narration', narration)
  engine.register('presenter', await film(join(engine.root, 'c'), 1))
  engine.state.characters.push({
    id: 'c',
    videoId: 'presenter',
    ...(await probe(engine.file('presenter'))),
  } as Character)
  const speech = await engine.task('speech', { text: '一', voiceId: 'v', projectId: 'p' })
  Object.assign(speech, { id: 's', status: 'succeeded', outputId: 'narration', media: await probe(narration) })
  return { ...models, uploads }
}

async function film(file: string, seconds: number): Promise<string> {
  const sources = ['-f', 'lavfi', '-i', 'color=gray:s=90x160:r=25', '-f', 'lavfi', '-i', 'sine']
  await command(ffmpeg, ['-y', '-v', 'error', ...sources, '-t', String(seconds), `${file}.mp4`])
  return `${file}.mp4`
}

test('a narration of up to 30 seconds is one job, and its answer is kept', async t => {
  const { engine, asked, uploads } = await open(t, 2)
  const result = await talk(engine, request)
  assert.deepEqual([uploads[0]!.seconds, result.outputFrame?.ratio, result.width], [2, '9:16', 90])
  assert.ok(Math.abs(result.duration! - 2) < 0.1)
  const calls = asked.length
  assert.equal((await talk(engine, request)).id, result.id)
  assert.equal(asked.length, calls)
})

test('a request that can not be made is refused before anything is sent', async t => {
  const { engine, asked } = await open(t, 2)
  const refused: [request: object, message: string][] = [
    [{ resolution: undefined }, '请选择视频清晰度'],
    [{ referenceStartFrame: 5 }, '人物动作时间点无效'],
    [{ segmentOf: 'root', referenceStartFrame: 2.5 }, '人物动作时间点无效'],
    [{ projectId: 'q' }, '请先生成配音并选择可用的出镜形象'],
    [{ creationId: 'other' }, '请先生成配音并选择可用的出镜形象'],
  ]
  for (const [change, message] of refused) await assert.rejects(talk(engine, { ...request, ...change }), { message })
  engine.find('speech', 's')!.media!.duration = 300.06
  await assert.rejects(talk(engine, request), /口播配音请控制在1秒至5分钟/)
  assert.deepEqual([engine.state.tasks.length, asked], [1, []])
  engine.find('speech', 's')!.media!.duration = 2
  await assert.rejects(talk(engine, { ...request, resolution: '4k' }), {
    message: '口播服务当前不支持所选清晰度，请重新选择',
  })
})

test('a submission whose answer got lost goes on at the user’s word, and is never made twice', async t => {
  const { engine, answers, uploads } = await open(t, 2)
  const service = answers['/musetalk/tasks']!
  const forms: string[] = []
  const content = ({ form }: Asked) => form.toString('latin1').replaceAll(/vocaret-[0-9a-f-]{36}/g, '')
  answers['/musetalk/tasks'] = call => {
    forms.push(content(call))
    throw new Error('连接中断')
  }
  await assert.rejects(talk(engine, request), { message: '连接中断' })
  const [lost] = engine.state.tasks
  assert.equal(lost!.status, 'unknown')
  await assert.rejects(talk(engine, request), /原任务提交结果需核对/)

  // Nobody knows whether it was cancelled: nothing is sent.
  engine.gateway.cancelUnsubmitted = () => Promise.reject(new Error('暂时无法连接账号服务'))
  await assert.rejects(talk(engine, request, { retryUnsubmitted: true }), { message: '暂时无法连接账号服务' })
  assert.equal(forms.length, 1)

  // The server has received it: the same upload asks for its id.
  engine.gateway.cancelUnsubmitted = () => Promise.reject(new StillOpen())
  await assert.rejects(talk(engine, request, { retryUnsubmitted: true }), { message: '连接中断' })
  assert.deepEqual([forms.length, forms[0] === forms[1], engine.state.tasks[0]], [2, true, lost])

  // Nothing was received: a new task takes its place, once.
  engine.gateway.cancelUnsubmitted = async () => ({})
  answers['/musetalk/tasks'] = service
  const both = await Promise.all([1, 2].map(() => talk(engine, request, { retryUnsubmitted: true })))
  assert.deepEqual(
    [lost!.status, (lost as Task<'talk'>).replacedBy, both[0]!.id],
    ['cancelled', both[1]!.id, both[1]!.id],
  )
  assert.equal(uploads.length, 1)
})

test('a talk for which its service gives no id is over, and leaves no upload behind', async t => {
  const { engine, answers } = await open(t, 2)
  answers['/musetalk/tasks'] = () => ({})
  await assert.rejects(talk(engine, request), UnusableAnswer)
  const uploads = readdirSync(join(engine.root, 'talk-inputs')).filter(name => name.endsWith('-upload.mp4'))
  assert.deepEqual([engine.state.tasks[0]!.status, uploads], ['failed', []])
})

test('a long talk is made in parts, stays open with an open part, and has the whole narration as its sound', async t => {
  const { engine, answers, uploads, reopen } = await open(t, 31)
  const service = answers['/musetalk/tasks']!
  answers['/musetalk/tasks/'] = call => {
    if (uploads.length === 2) throw new Error('connection lost')
    return service(call)
  }
  await assert.rejects(talk(engine, request), { message: 'connection lost' })
  await engine.save()
  const again = reopen()
  const root = again.state.tasks.find(task => 'talkSegments' in task) as Task<'talk'>
  assert.equal(root.status, 'unknown')
  assert.deepEqual(
    root.talkSegments!.map(({ end }) => end),
    [15.52, 31],
  )

  const failed = '1'.padStart(32, '0')
  answers['/musetalk/tasks/'] = call => (call.route.includes(failed) ? { status: 'failed' } : service(call))
  await assert.rejects(talk(again, request), { message: '模型任务未完成：failed' })
  const result = await talk(again, request)
  assert.deepEqual([result.id, uploads.length], [root.id, 3], 'the part that failed is made anew, and only that one')
  assert.ok(Math.abs(result.duration! - 31) < 0.05)
  const isPart = ({ status, payload }: Task) => payload.segmentOf === root.id && status === 'succeeded'
  const parts = again.state.tasks.filter(isPart) as Task<'talk'>[]
  assert.deepEqual(
    parts.map(({ payload }) => payload.referenceStartFrame),
    [388, 0],
  )
  const frames = ['-v', 'error', '-count_frames', '-show_entries', 'stream=nb_read_frames', '-select_streams', 'v']
  assert.equal(Number(await command('ffprobe', [...frames, '-of', 'csv=p=0', again.file(result.outputId)])), 775)
})
