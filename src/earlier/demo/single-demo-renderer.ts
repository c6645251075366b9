/*
 * Loads the video into a detached element, paints it to a canvas on each animation frame and lets
 * a MediaRecorder encode the canvas until the video has ended. The order matters: a picture must
 * be there before the first drawing, and the handlers must be set before recorder and playback
 * start. Loading, recording and playing can each reject, as can the two time limits, and the
 * cleanup at the end runs in either case.
 */
import { type DemoSnapshot, drawDemoPicture } from './demo-picture.ts'

// A demonstration video that the browser makes by itself: the presenter's own video, silent, with words drawn over it.
// It is recorded while it plays, so it takes as long as the video.

export interface DemoVideo {
  blob: Blob
  url: string // to be revoked by whoever asked for the video
  extension: 'mp4' | 'webm'
}

/**
 * In order of preference: recorderOf takes the first that works.
 */
const TYPES = ['video/mp4;codecs=avc1.42E01E', 'video/mp4', 'video/webm;codecs=vp8']

export async function renderSingleDemo(wanted: {
  sourceURL: string
  snapshot: DemoSnapshot
  onProgress?: (percent: number) => void
}): Promise<DemoVideo> {
  const { sourceURL, snapshot, onProgress } = wanted
  const { known, width, height } = snapshot.outputFrame ?? {}
  if (!sourceURL) throw new Error('形象视频不可用，请重新选择文件')
  if (!('MediaRecorder' in globalThis && 'captureStream' in HTMLCanvasElement.prototype))
    throw new Error('当前浏览器无法导出视频，请使用 Chrome 或 Edge')
  if (!known || !width || !height) throw new Error('视频尺寸尚未识别，请重新选择形象')

  // Browsers let a muted video play without a fresh click.
  const video = Object.assign(document.createElement('video'), { preload: 'auto', muted: true, playsInline: true })
  let stream: MediaStream | undefined
  let recorder: MediaRecorder | undefined
  let animation = 0
  try {
    await within(10_000, '读取视频超时，请重新选择文件', firstPicture(video, sourceURL))
    const { duration } = video
    // Progress divides by the duration and the time limit is built on it, so NaN, zero and
    // infinity must stop here.
    if (!Number.isFinite(duration) || duration <= 0) throw new Error('无法识别视频时长，请重新选择文件')
    const canvas = Object.assign(document.createElement('canvas'), { width, height })
    const context = canvas.getContext('2d')
    if (!context) throw new Error('无法创建视频画面，请重新打开页面')
    const draw = () => {
      onProgress?.((video.currentTime / duration) * 100)
      drawDemoPicture(context, video, snapshot)
    }
    const drawAgain = () => {
      // While the video has no current picture, the canvas keeps the last one.
      if (video.readyState >= video.HAVE_CURRENT_DATA) draw()
      animation = requestAnimationFrame(drawAgain)
    }

    draw()
    stream = canvas.captureStream(30)
    // Four bits per pixel and second, within limits: 720×1280 gives 3,686,400, while 1080×1920
    // would give 8,294,400 and is held at 8,000,000.
    recorder = recorderOf(stream, Math.min(8_000_000, Math.max(800_000, width * height * 4)))
    // This also replaces the error handler from loading, so a later failure reads as an
    // interruption.
    const recording = recordedUntilEnd(recorder, video, draw)
    recorder.start(250)
    drawAgain()
    const playing = video.play().catch(() => {
      if (!video.ended) throw new Error(INTERRUPTED)
    })
    // A video of 2 seconds gets the minimum of 20 seconds, one of 60 gets 75.
    const longest = Math.max(20_000, (duration + 15) * 1000)
    // Waiting for both lets a refused playback fail at once instead of running into the time
    // limit.
    const [blob] = await within(longest, '视频处理超时，请重试', Promise.all([recording, playing]))
    if (!blob.size) throw new Error('未生成视频文件，请重试')
    return { blob, url: URL.createObjectURL(blob), extension: blob.type.includes('mp4') ? 'mp4' : 'webm' }
  } finally {
    // An early failure leaves some of these unset, hence the checks below. Removing the source and
    // loading again makes the element let go of its media.
    cancelAnimationFrame(animation)
    video.pause()
    video.removeAttribute('src')
    video.load()
    if (recorder && recorder.state !== 'inactive') recorder.stop()
    for (const track of stream?.getTracks() ?? []) track.stop()
  }
}

const INTERRUPTED = '读取视频中断，请重试'

/** A video that has loaded may still have nothing to draw. */
const firstPicture = (video: HTMLVideoElement, url: string) =>
  new Promise<unknown>((resolve, reject) => {
    // Registered before the source is set, so that the first picture is not missed.
    video.requestVideoFrameCallback(resolve)
    video.onerror = () => reject(new Error('视频无法读取，请重新选择文件'))
    video.src = url
  })

/** Browsers say that they support types which their recorder then refuses. */
function recorderOf(stream: MediaStream, videoBitsPerSecond: number): MediaRecorder {
  for (const mimeType of TYPES.filter(type => MediaRecorder.isTypeSupported(type))) {
    try {
      return new MediaRecorder(stream, { mimeType, videoBitsPerSecond })
    } catch {}
  }
  throw new Error('当前浏览器无法编码视频，请使用 Chrome 或 Edge')
}

/** A short video can end before the first picture of it has been encoded. */
function recordedUntilEnd(recorder: MediaRecorder, video: HTMLVideoElement, drawLast: () => void): Promise<Blob> {
  const chunks: Blob[] = []
  return new Promise((resolve, reject) => {
    const askForMore = () => recorder.state === 'recording' && recorder.requestData()
    recorder.ondataavailable = ({ data }) => {
      chunks.push(data)
      // Until the video has ended, chunks are only collected. Then the first check that finds data
      // stops the recorder; its final chunk arrives here with the state already inactive and is
      // still kept.
      if (!video.ended || recorder.state !== 'recording') return
      if (chunks.some(chunk => chunk.size)) recorder.stop()
      else requestAnimationFrame(askForMore)
    }
    recorder.onstop = () => resolve(new Blob(chunks, { type: recorder.mimeType }))
    recorder.onerror = () => reject(new Error('视频导出失败，请重试'))
    video.onerror = () => reject(new Error(INTERRUPTED))
    video.onended = () => {
      drawLast()
      askForMore()
    }
  })
}

function within<T>(milliseconds: number, message: string, work: Promise<T>): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    // The limit only rejects; it does not cancel the work, whose later result is ignored.
    const timer = setTimeout(() => reject(new Error(message)), milliseconds)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
