// Boxes in a frame, in pixels.

export type Size = { width: number; height: number }
export type Box = Size & { left: number; top: number }

/** A hundredth of the shorter side: type and gaps are as large in every shape of frame. */
export const unitOf = ({ width, height }: Size): number => Math.min(width, height) / 100

export const overlap = (a: Box, b: Box): boolean =>
  a.left < b.left + b.width && b.left < a.left + a.width && a.top < b.top + b.height && b.top < a.top + a.height

export const bottomOf = ({ top, height }: Box): number => top + height
export const rightOf = ({ left, width }: Box): number => left + width

/** A box of a picture's shape in the middle of an area; all of the area where the shape is unknown. */
function fitted(area: Box, picture: Partial<Size> | undefined, choose: (...scales: number[]) => number): Box {
  if (!picture?.width || !picture.height) return area
  const scale = choose(area.width / picture.width, area.height / picture.height)
  const [width, height] = [picture.width * scale, picture.height * scale]
  return { left: area.left + (area.width - width) / 2, top: area.top + (area.height - height) / 2, width, height }
}

/** The largest that lies within the area. */
export const hug = (area: Box, picture?: Partial<Size>): Box => fitted(area, picture, Math.min)

/** The smallest that covers it. */
export const cover = (area: Box, picture?: Partial<Size>): Box => fitted(area, picture, Math.max)

/** An area without a margin on each side. */
export const inset = ({ left, top, width, height }: Box, x: number, y = x): Box => ({
  left: left + x,
  top: top + y,
  width: Math.max(1, width - 2 * x),
  height: Math.max(1, height - 2 * y),
})

/** One area cut into rows with the given shares of it. */
export function divide(area: Box, shares: number[]): Box[] {
  const whole = shares.reduce((sum, share) => sum + share, 0)
  let done = 0
  return shares.map(share => {
    const top = area.top + (done / whole) * area.height
    done += share
    return { ...area, top, height: (share / whole) * area.height }
  })
}
