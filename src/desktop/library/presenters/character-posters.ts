import { stat } from 'node:fs/promises'
import { command, ffmpeg } from '../../base/media.ts'

/** Raised when posters are made differently, so that older ones are made anew. */
export const POSTER_VERSION = 2

/** Writes a picture of a presenter: a moment into the video, when it has begun, else its first frame. */
export async function renderPoster(video: string, poster: string): Promise<void> {
  const size = "scale='min(2560,iw)':'min(2560,ih)':force_original_aspect_ratio=decrease:force_divisible_by=2"
  const still = ['-frames:v', '1', '-update', '1', '-vf', size, '-q:v', '2']
  for (const at of ['0.2', '0']) {
    const frame = ['-threads', '1', '-ss', at, '-i', video, ...still, poster]
    await command(ffmpeg, ['-y', '-v', 'error', ...frame]).catch(cause => {
      throw new Error('人物封面暂未生成', { cause })
    })
    const made = await stat(poster).catch(() => undefined)
    if (made?.size) return
  }
  throw new Error('人物视频没有可读取的画面')
}
