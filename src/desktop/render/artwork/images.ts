import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Material } from '../../../shared/library/library.ts'
import { command, ffmpeg } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'

// The user's pictures travel inside an artwork's frame, which can load nothing.

const LARGEST = 12 * 1024 * 1024
const FIT = "scale=w='min(1920,iw)':h='min(1920,ih)':force_original_aspect_ratio=decrease"

/** Each asked picture, or the first one of a video, as a data address; its file stays in the folder. */
export async function assets(
  engine: Engine,
  ids: string[],
  materials: Material[],
  folder: string,
): Promise<Record<string, string>> {
  if (ids.length) await mkdir(folder, { recursive: true })
  const images: Record<string, string> = {}
  for (const id of ids) {
    const material = materials.find(one => one.id === id)
    if (!material) throw new Error('专属画面的素材已移除')
    const source = engine.file(material.kind === '图片' ? material.videoId : material.posterId)
    const target = join(folder, `${id}.png`)
    await command(ffmpeg, ['-y', '-v', 'error', '-i', source, '-vf', FIT, '-frames:v', '1', target])
    const picture = await readFile(target)
    if (picture.length > LARGEST) throw new Error('专属画面素材过大，请降低图片尺寸')
    images[id] = `data:image/png;base64,${picture.toString('base64')}`
  }
  return images
}
