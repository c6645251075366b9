import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import type { Readable } from 'node:stream'
import { faceFinder, type Picture } from '../../../shared/face/face-finder.ts'
import { replaceFile } from '../../base/files.ts'
import { ffmpeg } from '../../base/media.ts'
import { shipped } from '../../base/resources.ts'
import type { TalkJobRequest, WorkerProgress } from '../types.ts'
import { type Mouth, speak } from './lips.ts'
import { samplesOf } from './sound.ts'
import { Impossible, worker } from './worker.ts'

const FPS = 25
const RATE = 16_000
const LOOK = 12 // frames between two looks for the face, which is followed in between

/** How far the mouth is open at each frame. */
async function openings(audio: string): Promise<number[]> {
  const samples = await samplesOf(audio, RATE)
  const step = RATE / FPS
  const loud = Array.from({ length: Math.ceil(samples.length / step) }, (_, i) => {
    const part = samples.subarray(i * step, (i + 1) * step)
    return Math.sqrt(part.reduce((sum, sample) => sum + sample * sample, 0) / step)
  })
  const usual = loud.toSorted((a, b) => a - b)[Math.floor(0.9 * loud.length)]! || 1
  return loud.map((value, i) => Math.min(1, (value + (loud[i - 1] ?? 0)) / 2 / usual))
}

/** Frames as FFmpeg tells them, each with its size. */
async function* framesOf(
  film: Readable,
): AsyncGenerator<{ head: string; width: number; height: number; data: Uint8Array }> {
  let rest = Buffer.alloc(0)
  let head = ''
  let size = { width: 0, height: 0 }
  let length = 0
  for await (const piece of film) {
    rest = Buffer.concat([rest, piece])
    if (!head) {
      const end = rest.indexOf('\n') + 1
      if (!end) continue
      head = rest.toString('latin1', 0, end)
      const [, width, height] = head.match(/ W(\d+) H(\d+)/)!.map(Number) as [number, number, number]
      size = { width, height }
      length = width * height + 2 * Math.ceil(width / 2) * Math.ceil(height / 2)
      rest = rest.subarray(end)
    }
    for (const mark = 'FRAME\n'.length; rest.length >= mark + length; rest = rest.subarray(mark + length))
      yield { head, ...size, data: Buffer.from(rest.subarray(mark, mark + length)) }
  }
}

/** Its brightness is enough to find a face in a picture. */
function gray(frame: Uint8Array, { width, height }: { width: number; height: number }): Picture {
  const data = new Uint8Array(3 * width * height)
  for (let i = 0; i < data.length; i++) data[i] = frame[Math.floor(i / 3)]!
  return { width, height, step: 3, data }
}

const towards = (from: number, to: number) => from + (to - from) / 6
const followed = ({ mouth: { x, y }, size }: Mouth, to: Mouth): Mouth => ({
  mouth: { x: towards(x, to.mouth.x), y: towards(y, to.mouth.y) },
  size: towards(size, to.size),
})

type FaceFinder = ReturnType<typeof faceFinder>

async function show(find: FaceFinder, { video, audio, resolution, progress }: TalkJobRequest, file: string) {
  const open = await openings(audio)
  const short = Number.parseInt(resolution, 10)
  const size = `scale='if(gt(iw,ih),-2,${short})':'if(gt(iw,ih),${short},-2)'`
  const run = (args: string[]) => {
    const child = spawn(ffmpeg, ['-v', 'error', ...args], { stdio: ['pipe', 'pipe', 'inherit'], windowsHide: true })
    child.stdin.on('error', () => {}) // its end says more
    return child
  }
  const source = run([
    ...['-stream_loop', '-1', '-i', video, '-an', '-vf', `fps=${FPS},${size},format=yuv420p`],
    ...['-frames:v', `${open.length}`, '-f', 'yuv4mpegpipe', '-strict', '-1', '-'],
  ])
  const target = run([
    ...['-y', '-f', 'yuv4mpegpipe', '-i', '-', '-i', audio, '-c:v', 'libx264', '-preset', 'veryfast', '-crf', '20'],
    ...['-c:a', 'aac', '-b:a', '160k', '-shortest', '-movflags', '+faststart', file],
  ])
  const ended = once(target, 'close')

  let face: Mouth | undefined
  let seen: Mouth | undefined
  let done = 0
  for await (const { head, data, ...picture } of framesOf(source.stdout)) {
    if (done % LOOK === 0) {
      const found = await find(gray(data, picture))
      if (found.score > 0.5) seen = found
      if (!seen) throw new Impossible('画面里没有找到正面人脸，请换一段人物画面')
    }
    face = followed(face ?? seen!, seen!)
    speak(data, picture, face, open[done]!)
    if (!done) target.stdin.write(head)
    target.stdin.write('FRAME\n')
    if (!target.stdin.write(data)) await Promise.race([once(target.stdin, 'drain'), ended])
    const told: WorkerProgress = { stage: 'generating', progress: ++done / open.length }
    if (done % FPS === 0) await replaceFile(progress, JSON.stringify(told))
  }
  target.stdin.end()
  const [code] = await ended
  if (code !== 0 || done < open.length) throw new Error(`${done} of ${open.length} frames were made`)
}

await worker<FaceFinder, TalkJobRequest>('talk', {
  load: async () => faceFinder(await readFile(shipped('face', 'detector.tflite'))),
  make: show,
})
