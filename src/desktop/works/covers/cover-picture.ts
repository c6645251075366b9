import type { MediaMetadata } from '../../../shared/library/media.ts'
import type { CoverAspect } from '../../../shared/publishing/draft.ts'
import type { CropArea } from '../../../shared/publishing/operations.ts'

/** A failure whose message is meant for the user. */
export class CoverError extends Error {}

const SIZES: Partial<Record<CoverAspect, [width: number, height: number]>> = {
  portrait: [900, 1200],
  landscape: [1200, 900],
}
const MAX_SIDE = 2400

/** How FFmpeg brings a picture into the shape of a cover: its middle fills that. */
export function coverFilter(aspect: CoverAspect): string {
  if (aspect === 'original')
    return `scale=w='min(${MAX_SIDE},iw)':h='min(${MAX_SIDE},ih)':force_original_aspect_ratio=decrease,setsar=1`
  const size = SIZES[aspect]?.join(':')
  if (!size) throw new CoverError('封面比例无效')
  return `scale=${size}:force_original_aspect_ratio=increase,crop=${size},setsar=1`
}

/** The same for a frame of a work, whose title and presenter stand anywhere: it stays whole, on a blurred one of itself. */
export function frameFilter(aspect: CoverAspect): string {
  const filled = coverFilter(aspect)
  if (aspect === 'original') return filled
  const whole = `scale=${SIZES[aspect]!.join(':')}:force_original_aspect_ratio=decrease`
  return `split[a][b];[a]${filled},gblur=60,eq=brightness=-0.06[back];[b]${whole}[front];[back][front]overlay=(W-w)/2:(H-h)/2`
}

export function cropFilter(picture: MediaMetadata, aspect: CoverAspect, area: CropArea): string {
  const { x, y, width, height } = croppedPixels(picture, aspect, area)
  return `crop=${width}:${height}:${x}:${y}:exact=1,scale=${SIZES[aspect]!.join(':')},setsar=1`
}

const INVALID = '裁剪范围无效，请重新调整'

/** The pixels that the user chose in fractions of the picture. */
export function croppedPixels(
  picture: { width: number; height: number },
  aspect: CoverAspect,
  area: CropArea,
): CropArea {
  const size = SIZES[aspect]
  const { x, y, width, height } = area ?? {}
  const isInside = x >= 0 && y >= 0 && width > 0 && height > 0 && x + width <= 1 + 1e-7 && y + height <= 1 + 1e-7
  if (!size || !isInside) throw new CoverError(INVALID)
  const [wide, high] = [width * picture.width, height * picture.height]
  const ratio = size[0] / size[1]
  if (wide < 16 || high < 16 || Math.abs(wide / high - ratio) > 0.005 * ratio + 1 / high)
    throw new CoverError('裁剪区域太小或比例不符，请重新调整')
  const [left, top] = [Math.round(x * picture.width), Math.round(y * picture.height)]
  const rect = {
    x: left,
    y: top,
    width: Math.min(Math.round(wide), picture.width - left),
    height: Math.min(Math.round(high), picture.height - top),
  }
  if (rect.width < 16 || rect.height < 16) throw new CoverError('裁剪区域太小，请重新调整')
  return rect
}

export function assertPixels({ width, height }: MediaMetadata): void {
  const isWhole = [width, height].every(side => Number.isInteger(side) && side > 0 && side <= 16_000)
  if (!isWhole || width * height > 64_000_000) throw new CoverError('封面图片分辨率过大，请缩小后重试')
}

export function assertPicture(info: MediaMetadata): void {
  if (!['mjpeg', 'png', 'webp'].includes(info.codec)) throw new CoverError('封面仅支持 JPEG、PNG 或 WebP 图片')
  assertPixels(info)
}

export function assertSize({ width, height }: MediaMetadata, aspect: CoverAspect): void {
  const size = SIZES[aspect]
  const fits = size ? width === size[0] && height === size[1] : Math.max(width, height) <= MAX_SIDE
  if (!fits) throw new CoverError('封面尺寸生成失败，请重试')
}
