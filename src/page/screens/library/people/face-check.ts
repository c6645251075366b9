import type { Picture } from '../../../../shared/face/face-finder.ts'
import { FACE_METHOD } from '../../../../shared/face/method.ts'
import type { FaceDetection } from '../../../../shared/library/catalog.ts'

// Looks on this machine whether a video shows a face, in several pictures spread over it.

export interface FaceCheckResult {
  /** Of the file, until it is released; the caller does that. */
  url: string
  /** The first picture with a face, as a data address. */
  poster: string
  width: number
  height: number
  duration: number // seconds
  fileBytes: number
  fileName: string
  detection: FaceDetection
}

export interface Watcher {
  tell?: (text: string) => void
  /** Each picture as it has been looked at. */
  seen?: (picture: string) => void
}

const MOMENTS = [0.08, 0.28, 0.5, 0.72, 0.9] // of the video
const NEEDED = 2 // pictures with a face
const SURE = 0.6
const LONGEST = 640 // pixels
const PATIENCE = 10_000

/** The last picture of a video may not be there to be shown. */
export const sampleTimes = (duration: number): number[] =>
  MOMENTS.map(part => Math.min(part * duration, Math.max(0, duration - 0.03)))

export function samplingSize(width: number, height: number): [width: number, height: number] {
  const scale = Math.min(1, LONGEST / Math.max(width, height))
  return [Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale))]
}

const UNREADABLE = '视频无法读取，请选择 MP4 或其他可播放的视频'

/** Waits for what an action brings about; the listeners are there before it begins. */
async function after(video: HTMLVideoElement, event: string, act: () => void): Promise<void> {
  const over = new AbortController()
  const { signal } = over
  const happened = new Promise<void>((resolve, reject) => {
    video.addEventListener(event, () => resolve(), { signal })
    video.addEventListener('error', () => reject(new Error(UNREADABLE)), { signal })
    const timer = setTimeout(() => reject(new Error('视频读取超时，请更换文件')), PATIENCE)
    signal.addEventListener('abort', () => clearTimeout(timer))
  })
  try {
    act()
    await happened
  } finally {
    over.abort()
  }
}

/** Fails with what the user can do about it unless the video shows a face clearly and steadily. */
export async function inspect(file: File | undefined, { tell, seen }: Watcher = {}): Promise<FaceCheckResult> {
  if (!file) throw new Error('请先选择人物视频')
  const url = URL.createObjectURL(file)
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto', playsInline: true })
  try {
    tell?.('正在读取视频信息')
    await after(video, 'loadeddata', () => {
      video.src = url
      video.load()
    })
    const { videoWidth: width, videoHeight: height, duration } = video
    if (!width || !height || !(duration > 0 && Number.isFinite(duration))) throw new Error('视频尺寸或时长无法识别')
    tell?.('正在准备本地人物检测')
    await lookAt()

    const look = looker(width, height)
    let poster = ''
    let hits = 0
    let confidence = 0
    const times = sampleTimes(duration)
    for (const [index, time] of times.entries()) {
      tell?.(`正在检测人物 ${index + 1} / ${times.length}`)
      if (Math.abs(video.currentTime - time) > 0.01)
        await after(video, 'seeked', () => {
          video.currentTime = time
        })
      const { score, picture } = await look(video)
      seen?.(picture)
      if (score < SURE) continue
      hits++
      confidence = Math.max(confidence, score)
      poster ||= picture
    }
    if (hits < NEEDED) throw new Error('未检测到稳定、清晰的人物面部，请选择正面人物视频后重试')
    const detection = { method: FACE_METHOD, samples: times.length, hits, confidence, verifiedAt: Date.now() }
    return { url, poster, width, height, duration, fileBytes: file.size, fileName: file.name, detection }
  } catch (error) {
    URL.revokeObjectURL(url)
    throw error
  } finally {
    video.pause()
    video.removeAttribute('src')
    video.load() // lets the decoder go
  }
}

/** Fails unless a picture shows a face clearly. A video of it would show none either. */
export async function inspectPicture(url: string): Promise<void> {
  const picture = Object.assign(new Image(), { src: url })
  await picture.decode().catch(() => {
    throw new Error('图片无法读取，请重新选择')
  })
  const { score } = await looker(picture.naturalWidth, picture.naturalHeight)(picture)
  if (score < SURE) throw new Error('图片里没有检测到清晰的人物面部，请更换正面人物图片')
}

/** Looks at pictures of one size: how sure it is that one shows a face, and the picture itself as a data address. */
function looker(ownWidth: number, ownHeight: number) {
  const surface = document.createElement('canvas')
  const [width, height] = samplingSize(ownWidth, ownHeight)
  Object.assign(surface, { width, height })
  const context = surface.getContext('2d', { willReadFrequently: true })!
  return async (source: HTMLVideoElement | HTMLImageElement) => {
    context.drawImage(source, 0, 0, width, height)
    const { data } = context.getImageData(0, 0, width, height)
    return { score: await lookAt({ width, height, step: 4, data }), picture: surface.toDataURL('image/jpeg', 0.85) }
  }
}

let worker: Worker | undefined

/** How sure it is that a picture shows a face; without one, only whether pictures can be looked at. */
async function lookAt(picture?: Picture): Promise<number> {
  const detector = (worker ??= new Worker('face-worker.js', { type: 'module' }))
  const { port1, port2 } = new MessageChannel()
  const score = await new Promise<number | undefined>(resolve => {
    port1.onmessage = ({ data }) => resolve(data.score)
    detector.addEventListener('error', () => resolve(undefined), { once: true })
    detector.postMessage(picture, [port2, ...(picture ? [picture.data.buffer] : [])])
  })
  port1.close()
  if (score !== undefined) return score
  detector.terminate()
  if (worker === detector) worker = undefined // the next check tries again
  throw new Error('人物检测暂不可用，请稍后重新检测。')
}
