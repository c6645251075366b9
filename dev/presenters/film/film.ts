import { once } from 'node:events'
import { availableParallelism } from 'node:os'
import { Worker } from 'node:worker_threads'
import { ffmpeg } from '../../../src/desktop/base/media.ts'
import { frames as frameOf, type Pose, type PresenterId, type Ratio } from '../drawing/presenter.ts'
import { start } from '../run.ts'

export const FPS = 25

export interface Size {
  width: number
  height: number
}

/** How a presenter is shown. */
export interface Picture {
  ratio?: Ratio
  width?: number // as it is drawn
  /** Size in the video, when it differs from that of the drawing. */
  size?: Size
  /** A picture that stays around the presenter. */
  backdrop?: string
  preset?: 'ultrafast' | 'veryfast'
}

export interface Film extends Picture {
  id: PresenterId
  frames: number
  poseAt(seconds: number): Partial<Pose>
  sound?: string
  out: string
  onFrame?(done: number): void
}

/** A worker reads TypeScript only when it is told how. */
const painter = `import('${import.meta.resolve('tsx/esm/api')}')
  .then(({ register }) => register())
  .then(() => import('${new URL('./frames.ts', import.meta.url)}'))`

/** Draws every frame of a presenter and joins them with a sound. */
export async function film({ id, frames, poseAt, sound, out, onFrame, ...picture }: Film): Promise<void> {
  const { ratio = '9:16', width = 1080, size, backdrop, preset = 'veryfast' } = picture
  const height = Math.round((frameOf[ratio].height * width) / frameOf[ratio].width / 2) * 2
  const hands = Math.max(1, Math.min(5, availableParallelism() - 2, Math.ceil(frames / 30)))
  const slots = Array.from({ length: hands * 2 }, () => new Uint8Array(new SharedArrayBuffer(width * height * 1.5)))
  const workers = await Promise.all(
    Array.from({ length: hands }, async () => {
      const worker = new Worker(painter, { eval: true, workerData: { id, ratio, width, slots } })
      await once(worker, 'message')
      return worker
    }),
  )

  const scaled = size ? `scale=${size.width}:${size.height}:flags=bicubic` : 'null'
  const around = backdrop ? '[0][shown]overlay=(W-w)/2:(H-h)/2:shortest=1' : '[shown]null'
  const encoder = start(ffmpeg, [
    ...['-v', 'error', '-y'],
    ...(backdrop ? ['-loop', '1', '-framerate', `${FPS}`, '-i', backdrop] : []),
    ...['-f', 'rawvideo', '-pix_fmt', 'yuv420p', '-s', `${width}x${height}`, '-r', `${FPS}`, '-i', '-'],
    ...(sound ? ['-i', sound] : []),
    ...['-filter_complex', `[${backdrop ? 1 : 0}]${scaled}[shown];${around},format=yuv420p[picture]`],
    ...['-map', '[picture]', '-c:v', 'libx264', '-preset', preset, '-threads', '4', '-crf', '20'],
    ...(sound ? ['-map', `${backdrop ? 2 : 1}:a`, '-c:a', 'aac', '-b:a', '128k'] : []),
    ...['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-movflags', '+faststart', out],
  ])
  const drawn = new Map<number, Promise<Uint8Array>>()
  const ask = (i: number) => {
    const slot = i % slots.length
    const worker = workers[i % hands]!
    const done = new Promise<Uint8Array>((resolve, reject) => {
      const answered = (message: number) => {
        if (message !== slot) return
        worker.off('message', answered).off('error', reject)
        resolve(slots[slot]!)
      }
      worker.on('message', answered).on('error', reject)
    })
    done.catch(() => {}) // heard when its turn comes
    drawn.set(i, done)
    worker.postMessage({ slot, pose: poseAt(i / FPS) })
  }
  try {
    for (let i = 0; i < Math.min(slots.length, frames); i++) ask(i)
    for (let i = 0; i < frames; i++) {
      const pixels = await drawn.get(i)!
      drawn.delete(i)
      await new Promise<void>((resolve, reject) => {
        // When the encoder has stopped, its own words say why.
        encoder.child.stdin.write(pixels, fault => {
          if (fault) encoder.done.then(() => reject(fault), reject)
          else resolve()
        })
      })
      if (i + slots.length < frames) ask(i + slots.length)
      onFrame?.(i + 1)
    }
    encoder.child.stdin.end()
    await encoder.done
  } finally {
    encoder.child.kill()
    await Promise.all(workers.map(worker => worker.terminate()))
  }
}
