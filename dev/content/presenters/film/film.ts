import { ffmpeg } from '../../../../src/desktop/base/media.ts'
import { wholeIn } from '../../../../src/desktop/narration/talk/talk-visual.ts'
import { type Area, areaIn, type Pose, type PresenterId, type Ratio } from '../drawing/presenter.ts'
import { start } from '../run.ts'
import { changes } from './changes.ts'
import { crewFor, heightOf, hire, release } from './painter.ts'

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
  /** A frame of another shape, in which the presenter stands as the application puts them there. */
  frame?: Size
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

/** Draws every frame of a presenter and joins them with a sound. */
export async function film({ id, frames, poseAt, sound, out, onFrame, ...picture }: Film): Promise<void> {
  const { ratio = '9:16', width = 1080, size, frame, preset = 'veryfast' } = picture
  const subject = { id, ratio, width }
  const height = heightOf(subject)
  const painters = hire(subject, Math.min(crewFor(subject), Math.ceil(frames / 60)))

  const scaled = size ? `scale=${size.width}:${size.height}:flags=bicubic` : 'null'
  const shown = frame ? wholeIn(frame, { width, height }) : scaled
  const encoder = start(ffmpeg, [
    ...['-v', 'error', '-y'],
    ...['-f', 'rawvideo', '-pix_fmt', 'yuv420p', '-s', `${width}x${height}`, '-r', `${FPS}`, '-i', '-'],
    ...(sound ? ['-i', sound] : []),
    ...['-filter_complex', `[0]${shown},format=yuv420p[picture]`],
    ...['-map', '[picture]', '-c:v', 'libx264', '-preset', preset, '-threads', '4', '-crf', '20'],
    ...(sound ? ['-map', '1:a', '-c:a', 'aac', '-b:a', '128k'] : []),
    ...['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-movflags', '+faststart', out],
  ])
  const pixels = new Uint8Array(width * height * 1.5)
  const next = changes()
  const drawn: Promise<() => void>[] = []
  const ask = (i: number) => {
    if (i >= frames) return
    const { pose, areas } = next(poseAt(i / FPS))
    const turn = Math.floor(i / painters.length)
    drawn[i] = painters[i % painters.length]!.draw(pose, areas, turn).then(drawing => () => {
      for (const name of areas) copy(drawing, pixels, width, areaIn(name, width, ratio))
    })
    drawn[i].catch(() => {}) // heard when its turn comes
  }
  try {
    const ahead = painters.length * 2
    for (let i = 0; i < ahead; i++) ask(i)
    for (let i = 0; i < frames; i++) {
      const update = await drawn[i]!
      update()
      await written(encoder, pixels)
      delete drawn[i]
      ask(i + ahead)
      onFrame?.(i + 1)
    }
    encoder.child.stdin.end()
    await encoder.done
    release(painters)
  } catch (error) {
    encoder.child.kill()
    for (const painter of painters) painter.end()
    throw error
  }
}

/** Copies an area of one planar 4:2:0 frame into another. */
function copy(from: Uint8Array, to: Uint8Array, width: number, area: Area): void {
  const size = to.length / 1.5
  const planes: [start: number, shrunk: number][] = [
    [0, 1],
    [size, 2],
    [size * 1.25, 2],
  ]
  for (const [start, shrunk] of planes)
    for (let y = 0; y < area.height / shrunk; y++) {
      const at = start + (area.top / shrunk + y) * (width / shrunk) + area.left / shrunk
      to.set(from.subarray(at, at + area.width / shrunk), at)
    }
}

/** Resolves when a frame can be drawn over; when the encoder has stopped, its own words say why. */
const written = ({ child, done }: ReturnType<typeof start>, pixels: Uint8Array) =>
  new Promise<void>((resolve, reject) => {
    child.stdin.write(pixels, fault => {
      if (fault) done.then(() => reject(fault), reject)
      else resolve()
    })
  })
