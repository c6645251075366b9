import { type Canvas, createCanvas, Path2D, type SKRSContext2D } from '@napi-rs/canvas'

export type Context = SKRSContext2D
/** Path data in the notation of SVG, or a path made from it. */
export type Shape = string | Path2D
/** Start, two handles and end: x and y of each. */
export type Curve = [number, number, number, number, number, number, number, number]

/** A canvas in drawing units: x from -left to the right, y from -top down, `scale` pixels a unit. */
export interface Sheet {
  canvas: Canvas
  ctx: Context
  scale: number
  left: number
  top: number
  width: number
  height: number
}

interface Space {
  left: number
  top: number
  right: number
  bottom: number
}

/** A transparent sheet. */
export function sheet({ left, top, right, bottom }: Space, scale: number): Sheet {
  const canvas = createCanvas(Math.ceil((left + right) * scale), Math.ceil((top + bottom) * scale))
  const ctx = canvas.getContext('2d')
  ctx.scale(scale, scale)
  ctx.translate(left, top)
  ctx.lineCap = ctx.lineJoin = 'round'
  return { canvas, ctx, scale, left, top, width: canvas.width / scale, height: canvas.height / scale }
}

export const stamp = (ctx: Context, s: Sheet) => ctx.drawImage(s.canvas, -s.left, -s.top, s.width, s.height)

export const path = (shape: Shape) => (typeof shape === 'string' ? new Path2D(shape) : shape)

/** A path written for the right side, on either side. */
export const sided = (d: string, side: number) =>
  path(d.replace(/(-?[\d.]+) (-?[\d.]+)/g, (_, x, y) => `${x * side} ${y}`))

/** A curve written for the right side, on either side. */
export const mirrored = (curve: Curve, side: number) => curve.map((v, i) => (i % 2 ? v : v * side)) as Curve

interface Softness {
  alpha?: number
  /** How it meets what is there; the usual 'source-atop' keeps the outline. */
  on?: GlobalCompositeOperation
  /** Width of a line; without it the shape is filled. */
  line?: number
}

/** Paints a shape with blurred edges. */
export function soft(
  { ctx, scale }: Pick<Sheet, 'ctx' | 'scale'>,
  shape: Shape,
  colour: string,
  blur: number,
  { alpha = 1, on = 'source-atop', line }: Softness = {},
) {
  ctx.save()
  ctx.globalCompositeOperation = on
  ctx.globalAlpha = alpha
  if (blur) ctx.filter = `blur(${blur * scale}px)`
  if (line) {
    ctx.strokeStyle = colour
    ctx.lineWidth = line
    ctx.stroke(path(shape))
  } else {
    ctx.fillStyle = colour
    ctx.fill(path(shape))
  }
  ctx.restore()
}

export function ellipse(x: number, y: number, rx: number, ry = rx, turn = 0): Path2D {
  const p = new Path2D()
  p.ellipse(x, y, rx, ry, turn, 0, Math.PI * 2)
  return p
}

export function gradient(ctx: Context, [x0, y0, x1, y1]: [number, number, number, number], colours: string[]) {
  const g = ctx.createLinearGradient(x0, y0, x1, y1)
  colours.forEach((colour, i) => {
    g.addColorStop(i / (colours.length - 1), colour)
  })
  return g
}

export function glow(ctx: Context, x: number, y: number, radius: number, colours: string[]) {
  const g = ctx.createRadialGradient(x, y, 0, x, y, radius)
  colours.forEach((colour, i) => {
    g.addColorStop(i / (colours.length - 1), colour)
  })
  return g
}

export const lerp = (a: number, b: number, t: number) => a + (b - a) * t
export const clamp = (x: number, low = 0, high = 1) => Math.min(high, Math.max(low, x))
export function ease(t: number): number {
  const x = clamp(t)
  return x * x * (3 - 2 * x)
}

export function mix(a: string, b: string, t: number): string {
  const rgb = (colour: string) => [1, 3, 5].map(i => Number.parseInt(colour.slice(i, i + 2), 16))
  const to = rgb(b)
  const mixed = rgb(a).map((v, i) => Math.round(lerp(v, to[i]!, t)))
  return `#${mixed.map(v => v.toString(16).padStart(2, '0')).join('')}`
}

/** Small repeatable random numbers from 0 to 1. */
export function dice(seed: number): () => number {
  let s = (seed * 2654435761) >>> 0 || 1
  return () => {
    s ^= s << 13
    s >>>= 0
    s ^= s >>> 17
    s ^= s << 5
    s >>>= 0
    return s / 4294967296
  }
}

function cubic([x0, y0, x1, y1, x2, y2, x3, y3]: Curve, t: number): [number, number] {
  const u = 1 - t
  const [a, b, c, d] = [u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t]
  return [a * x0 + b * x1 + c * x2 + d * x3, a * y0 + b * y1 + c * y2 + d * y3]
}

/** One tapering stroke along a curve. */
export function taper(curve: Curve, width: number, from = 0, to = 1, bluntness = 0.7): Path2D {
  const steps = 14
  const left: [number, number][] = []
  const right: [number, number][] = []
  for (let i = 0; i <= steps; i++) {
    const t = lerp(from, to, i / steps)
    const [x, y] = cubic(curve, t)
    const [x2, y2] = cubic(curve, t + 0.01)
    const length = Math.hypot(x2 - x, y2 - y) || 1
    const w = (width / 2) * Math.sin(Math.PI * clamp(i / steps, 0.02, 0.98)) ** bluntness
    const [nx, ny] = [((y2 - y) / length) * w, ((x2 - x) / length) * w]
    left.push([x - nx, y + ny])
    right.push([x + nx, y - ny])
  }
  const p = new Path2D()
  p.moveTo(...left[0]!)
  for (const point of [...left.slice(1), ...right.reverse()]) p.lineTo(...point)
  p.closePath()
  return p
}

interface Strands {
  width?: number
  alpha?: number
  seed?: number
  on?: GlobalCompositeOperation
  spread?: number
}

/** Hair: tapering strokes between two guide curves. */
export function strands(
  { ctx }: Sheet,
  [a, b]: [Curve, Curve],
  count: number,
  colours: string[],
  { width = 2.2, alpha = 0.5, seed = 1, on = 'source-atop', spread = 0.06 }: Strands = {},
) {
  const next = dice(seed)
  ctx.save()
  ctx.globalCompositeOperation = on
  for (let i = 0; i < count; i++) {
    const t = (i + next()) / count
    const curve = a.map((v, k) => lerp(v, b[k]!, clamp(t + (next() - 0.5) * spread * (k / 4)))) as Curve
    const from = next() * 0.35
    const to = 1 - next() * 0.3
    ctx.globalAlpha = alpha * (0.4 + 0.6 * next())
    ctx.fillStyle = colours[Math.floor(next() * colours.length)]!
    ctx.fill(taper(curve, width * (0.5 + next()), from, to))
  }
  ctx.restore()
}

/** The shadow that one sheet throws on what another already holds. */
export function shadow(on: Sheet, from: Sheet, colour: string, { x = 0, y = 0, blur = 4, alpha = 0.4 } = {}) {
  const tint = createCanvas(from.canvas.width, from.canvas.height)
  const t = tint.getContext('2d')
  t.drawImage(from.canvas, 0, 0)
  t.globalCompositeOperation = 'source-in'
  t.fillStyle = colour
  t.fillRect(0, 0, tint.width, tint.height)
  const { ctx } = on
  ctx.save()
  ctx.globalCompositeOperation = 'source-atop'
  ctx.globalAlpha = alpha
  ctx.filter = `blur(${blur * on.scale}px)`
  ctx.drawImage(tint, -from.left + x, -from.top + y, from.width, from.height)
  ctx.restore()
}
