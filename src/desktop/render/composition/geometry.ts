import type { Presenter } from '../../../shared/video/visual-elements.ts'
import type { Style } from './document.ts'

// Where things stand in a frame, in pixels.

export type Size = { width: number; height: number }
export type Box = Size & { left: number; top: number }

/** A hundredth of the shorter side: type and gaps are as large in every shape of frame. */
export const unitOf = ({ width, height }: Size): number => Math.min(width, height) / 100

/** A box in hundredths of the frame. */
export const part = ({ width, height }: Size, left: number, top: number, across: number, down: number): Box => ({
  left: (left * width) / 100,
  top: (top * height) / 100,
  width: (across * width) / 100,
  height: (down * height) / 100,
})

export const overlap = (a: Box, b: Box): boolean =>
  a.left < b.left + b.width && b.left < a.left + a.width && a.top < b.top + b.height && b.top < a.top + a.height

/** The largest box of a picture's shape in the middle of an area; all of the area where the shape is unknown. */
export function hug(area: Box, picture?: Partial<Size>): Box {
  if (!picture?.width || !picture.height) return area
  const scale = Math.min(area.width / picture.width, area.height / picture.height)
  const [width, height] = [picture.width * scale, picture.height * scale]
  return { left: area.left + (area.width - width) / 2, top: area.top + (area.height - height) / 2, width, height }
}

/** The presenter's round window; `floor` is what it must stay above. */
export function circleWindow(frame: Size, floor = frame.height): Box {
  const side = Math.min(0.22 * frame.width, 0.16 * frame.height)
  const lowest = floor - 0.025 * frame.height - side
  const top = Math.max(0.04 * frame.height, Math.min(0.67 * frame.height, lowest))
  return { left: 0.94 * frame.width - side, top, width: side, height: side }
}

/** The window of a presenter who is alone in the picture and yet never fills it. */
export function largeWindow({ width, height }: Size): Box {
  const side = (height > width ? 0.72 : 0.56) * Math.min(width, height)
  return { left: (width - side) / 2, top: 0.46 * height - side / 2, width: side, height: side }
}

/** How the talk stands so that its presenter's face fills the window, or all of it fills the frame. */
export function presenterStyle(presenter: Presenter, frame: Size, window: Box): Style {
  const { width, height } = frame
  // An upright frame is filled by its presenter, others show more of the room.
  const upright = height > 1.2 * width
  const side = (upright ? 0.84 : 0.52) * Math.min(width, height)
  const face = { x: width / 2, y: 0.41 * height }
  // A radius in percent is measured on the frame's diagonal over the root of two. The animation library takes a
  // trailing zero for a part of the unit, so numbers are written without.
  const percent = (share: number) => `${Math.round(share * 1e5) / 1e3}%`
  const clip = (radius: number) =>
    `circle(${percent((radius * Math.SQRT2) / Math.hypot(width, height))} at 50% ${percent(face.y / height)})`
  if (presenter === 'full') return { x: 0, y: 0, scale: 1, clipPath: clip(1.01 * Math.hypot(face.x, height - face.y)) }
  const scale = window.width / side
  return {
    x: window.left + window.width / 2 - face.x * scale,
    y: window.top + window.height / 2 - face.y * scale,
    scale,
    clipPath: clip(side / 2),
  }
}
