import { network } from './network.ts'

/** Pixels with red, green and blue in a row; `step` is what one takes in bytes. */
export interface Picture {
  width: number
  height: number
  step: 3 | 4
  data: Uint8Array | Uint8ClampedArray
}

/** Where the likeliest face is, from the brows to the chin, and how sure that is, from 0 to 1. */
export interface FoundFace {
  score: number
  x: number // its middle in pixels
  y: number
  size: number
}

const SIDE = 128 // of the square picture that the network looks at
const SUSPICION = 0.3 // from here on a closer look is worth its time; it decides

/** `model` is the shipped detector. Pictures are looked at one after the other. */
export function faceFinder(model: Uint8Array): (picture: Picture) => Promise<FoundFace> {
  const run = network(model)
  const input = new Float32Array(SIDE * SIDE * 3)

  /** Looks at a square of the picture; what lies outside of it is black. */
  async function look(picture: Picture, x: number, y: number, size: number): Promise<FoundFace> {
    const scale = SIDE / size
    shrink(picture, x - size / 2, y - size / 2, size, input)
    const { classificators: scores, regressors: boxes } = await run(input)
    let best = 0
    for (let i = 1; i < scores!.length; i++) if (scores![i]! > scores![best]!) best = i
    // 2 boxes for each of 16 × 16 cells, then 6 for each of 8 × 8; a box is told in pixels from its cell's middle.
    const [cells, cell] = best < 512 ? [16, best >> 1] : [8, Math.floor((best - 512) / 6)]
    const [dx, dy, width, height] = [0, 1, 2, 3].map(i => boxes![best * 16 + i]!) as [number, number, number, number]
    return {
      score: 1 / (1 + Math.exp(-scores![best]!)),
      x: x + (((cell % cells) + 0.5) / cells - 0.5) * size + dx / scale,
      y: y + ((Math.floor(cell / cells) + 0.5) / cells - 0.5) * size + dy / scale,
      size: Math.max(width, height) / scale,
    }
  }

  async function find(picture: Picture): Promise<FoundFace> {
    const { width, height } = picture
    const [long, short] = [Math.max(width, height), Math.min(width, height)]
    let found = await look(picture, width / 2, height / 2, long)
    if (found.score < SUSPICION)
      // Perhaps too small to see: both ends and the middle by themselves.
      for (const part of [0, 0.5, 1]) {
        const middle = short / 2 + part * (long - short)
        const [x, y] = width > height ? [middle, height / 2] : [width / 2, middle]
        const other = await look(picture, x, y, short)
        if (other.score > found.score) found = other
      }
    if (found.score < SUSPICION) return found
    // A face is still one from nearer by; a squirrel or a book cover seldom is.
    const near = await look(picture, found.x, found.y, 2 * found.size)
    const farther = await look(picture, found.x, found.y, 3 * found.size)
    return { ...farther, score: Math.min(near.score, farther.score) }
  }

  let last: Promise<unknown> = Promise.resolve()
  return picture => {
    const found = last.then(() => find(picture))
    last = found.catch(() => {})
    return found
  }
}

/** A square of a picture as the network wants it: averaged over the pixels that fall together, from -1 to 1. */
function shrink({ width, height, step, data }: Picture, left: number, top: number, size: number, to: Float32Array) {
  const scale = size / SIDE
  const taps = Math.max(1, Math.min(4, Math.round(scale)))
  for (let row = 0; row < SIDE; row++)
    for (let column = 0; column < SIDE; column++) {
      const sum = [0, 0, 0]
      for (let i = 0; i < taps; i++)
        for (let j = 0; j < taps; j++) {
          const x = Math.floor(left + (column + (j + 0.5) / taps) * scale)
          const y = Math.floor(top + (row + (i + 0.5) / taps) * scale)
          if (x < 0 || y < 0 || x >= width || y >= height) continue
          const at = (y * width + x) * step
          for (let channel = 0; channel < 3; channel++) sum[channel] = sum[channel]! + data[at + channel]!
        }
      for (let channel = 0; channel < 3; channel++)
        to[(row * SIDE + column) * 3 + channel] = sum[channel]! / (taps * taps) / 127.5 - 1
    }
}
