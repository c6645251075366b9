import type { CropArea } from '../../../../shared/publishing/operations.ts'

// Which part of a picture becomes a cover. Pictures are measured in their own pixels, parts of them in fractions.

export type CoverKind = 'portrait' | 'landscape'
export type Corner = 'nw' | 'ne' | 'sw' | 'se'

export interface Size {
  width: number
  height: number
}
export interface Point {
  x: number
  y: number
}

const SMALLEST = 16 + 1e-7 // pixels; the back end refuses less
const NEAREST = 4

export const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value))

const ratioOf = (kind: CoverKind): number => (kind === 'portrait' ? 3 / 4 : 4 / 3)

/** The largest cover that a picture holds, and how far one can go into it. */
export function sourceFrame({ width, height }: Size, kind: CoverKind): Size & { maxZoom: number } {
  if (!(width > 0 && height > 0)) throw new Error('无法读取图片尺寸，请更换图片')
  const ratio = ratioOf(kind)
  const wide = Math.min(width, height * ratio)
  const high = wide / ratio
  if (wide < SMALLEST || high < SMALLEST) throw new Error('图片尺寸过小，请选择更清晰的图片')
  return { width: wide, height: high, maxZoom: clamp(Math.min(wide, high) / SMALLEST, 1, NEAREST) }
}

/** The part around a point, moved inwards where it would hang over the edge. */
export function cropRect(source: Size, kind: CoverKind, zoom = 1, center: Point = { x: 0.5, y: 0.5 }): CropArea {
  const frame = sourceFrame(source, kind)
  const near = clamp(zoom, 1, frame.maxZoom)
  const width = frame.width / near / source.width
  const height = frame.height / near / source.height
  const x = clamp(center.x, width / 2, 1 - width / 2) - width / 2
  const y = clamp(center.y, height / 2, 1 - height / 2) - height / 2
  return { x, y, width, height }
}

/** The part after one of its corners was pulled by some pixels of the picture; the opposite corner stays. */
export function resizeCrop(source: Size, kind: CoverKind, area: CropArea, corner: Corner, pulled: Point): CropArea {
  const ratio = ratioOf(kind)
  const { width: widest, maxZoom } = sourceFrame(source, kind)
  const [toRight, toBottom] = [corner.endsWith('e'), corner.startsWith('s')]
  const fixed = {
    x: (toRight ? area.x : area.x + area.width) * source.width,
    y: (toBottom ? area.y : area.y + area.height) * source.height,
  }
  const room = Math.min(
    toRight ? source.width - fixed.x : fixed.x,
    (toBottom ? source.height - fixed.y : fixed.y) * ratio,
  )
  const along = (toRight ? pulled.x : -pulled.x) + (toBottom ? pulled.y : -pulled.y) / ratio
  const wide = clamp(area.width * source.width + along / (1 + 1 / ratio ** 2), widest / maxZoom, room)
  const high = wide / ratio
  return {
    x: (toRight ? fixed.x : fixed.x - wide) / source.width,
    y: (toBottom ? fixed.y : fixed.y - high) / source.height,
    width: wide / source.width,
    height: high / source.height,
  }
}

/** How near a part is, and around which point. */
export const placeOf = (source: Size, kind: CoverKind, area: CropArea): { zoom: number; center: Point } => ({
  zoom: sourceFrame(source, kind).width / (area.width * source.width),
  center: { x: area.x + area.width / 2, y: area.y + area.height / 2 },
})

/** 0:05, 12:34, 1:02:03. */
export function formatTime(seconds: number): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0
  const two = (value: number) => String(value).padStart(2, '0')
  const [hours, minutes, rest] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, two(whole % 60)]
  return hours ? `${hours}:${two(minutes)}:${rest}` : `${minutes}:${rest}`
}
