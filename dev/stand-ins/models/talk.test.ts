import assert from 'node:assert/strict'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { hash } from '../../../src/desktop/base/digest.ts'
import { ffmpeg, probe } from '../../../src/desktop/base/media.ts'
import { shipped } from '../../../src/desktop/base/resources.ts'
import { until } from '../../../test/until.ts'
import { recognise } from '../../content/presenters/film/recognise.ts'
import { run } from '../../content/presenters/run.ts'
import { speak } from '../../content/presenters/voice/speech.ts'
import { wav } from '../../content/presenters/voice/wav.ts'
import type { JobStatus } from './jobs.ts'
import { listening, pictures, talkModel } from './talk.ts'

pictures.small = true

async function talk(visual: Buffer, audio: Buffer): Promise<{ job: JobStatus; video: Buffer; seen: Set<string> }> {
  const form = new FormData()
  form.set('mode', 'video')
  form.set('visual', new Blob([new Uint8Array(visual)]), 'visual.mp4')
  form.set('audio', new Blob([new Uint8Array(audio)]), 'audio.wav')
  const sent = new Response(form)
  const contentType = sent.headers.get('content-type')!
  const ask = async (method: string, path: string, body = Buffer.alloc(0)) =>
    (await talkModel.answer({ method, path, contentType, body })).body
  const { task_id } = JSON.parse(
    (await ask('POST', '/musetalk/tasks', Buffer.from(await sent.arrayBuffer()))).toString(),
  )
  assert.match(task_id, /^[0-9a-f]{32}$/)
  const seen = new Set<string>()
  const job = await until('the talking video', async () => {
    const job: JobStatus = JSON.parse((await ask('GET', `/musetalk/tasks/${task_id}`)).toString())
    seen.add(job.status)
    assert.notEqual(job.status, 'failed')
    return job.result && job
  })
  return { job, video: await ask('GET', `/musetalk/tasks/${task_id}/download`), seen }
}

test('our presenters speak in the frame they came in, anybody else is played as long as the sound', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'talk-test-'))
  try {
    const file = (name: string) => join(folder, name)
    const barred = file('barred.mp4')
    const wide = 'scale=-2:360,pad=640:360:(ow-iw)/2:0'
    await run(ffmpeg, ['-v', 'error', '-ss', '2', '-i', shipped('characters', 'wenqing.mp4'), '-vf', wide, barred])
    const other = file('other.mp4')
    await run(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=360x640:d=1', '-pix_fmt', 'yuv420p', other])
    const speech = await speak('你好，很高兴见到你。')
    for (const [visual, who, size] of [
      [barred, 'wenqing', [480, 270]],
      [other, undefined, [270, 480]],
    ] as const) {
      const { job, video, seen } = await talk(await readFile(visual), wav(speech.pcm))
      assert.ok(seen.has('running'))
      await writeFile(file('talk.mp4'), video)
      const made = await probe(file('talk.mp4'))
      assert.deepEqual([job.result!.bytes, job.result!.sha256], [video.length, hash(video)])
      assert.equal(job.result!.video_seconds, made.duration)
      assert.ok(made.audio && Math.abs(made.duration - speech.seconds) < 0.05)
      assert.deepEqual([made.width, made.height], size)
      assert.equal((await recognise(file('talk.mp4')))?.id, who)
    }
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
})

test("a talk goes on where the movement of its presenter's video stands", async () => {
  const forwards = listening({ at: 7.5, direction: 1 })
  const backwards = listening({ at: 0.5, direction: -1 })
  const near = (value: number, wanted: number) => assert.ok(Math.abs(value - wanted) < 1e-9, `${value} is ${wanted}`)
  near(forwards(0), 7.5)
  near(forwards(0.46), 7.96) // the last frame, shown once
  near(forwards(0.5), 7.92)
  near(backwards(0.5), 0)
  near(backwards(0.54), 0.04)
})
