import type { FoundFace } from '../../../shared/face/face-finder.ts'

// The picture below the mouth is pulled down as far as the voice is loud. That knows no sounds, no teeth and no face seen
// from the side, so no pack offers it to users: a trained network takes the place of `speak`.

/** One plane of a film's frame: brightness, or one of the two colours at half the size. */
interface Plane {
  data: Uint8Array
  width: number
  height: number
  /** Against the whole picture. */
  scale: number
  /** What is seen in an open mouth. */
  inside: number
}

function planes(frame: Uint8Array, width: number, height: number): Plane[] {
  const [w, h] = [Math.ceil(width / 2), Math.ceil(height / 2)]
  const [first, second] = [width * height, width * height + w * h]
  return [
    { data: frame.subarray(0, first), width, height, scale: 1, inside: 45 },
    { data: frame.subarray(first, second), width: w, height: h, scale: 0.5, inside: 122 },
    { data: frame.subarray(second), width: w, height: h, scale: 0.5, inside: 146 },
  ]
}

export type Mouth = Pick<FoundFace, 'mouth' | 'size'>

/** Opens a mouth in a frame; `open` from 0 to 1. */
export function speak(frame: Uint8Array, size: { width: number; height: number }, face: Mouth, open: number): void {
  if (open < 0.15) return
  for (const { data, width, height, scale, inside } of planes(frame, size.width, size.height)) {
    const [middle, line] = [face.mouth.x * scale, Math.round(face.mouth.y * scale)]
    const half = 0.17 * face.size * scale // of the lips' width
    const jaw = 0.34 * face.size * scale // from the lips to below the chin
    for (let x = Math.max(0, Math.ceil(middle - 2 * half)); x < Math.min(width, middle + 2 * half); x++) {
      const aside = Math.abs(x - middle) / half
      const drop = 0.09 * face.size * scale * open * (1 - (aside / 2) ** 2) // of the jaw
      const gap = aside < 1 ? drop * Math.sqrt(1 - aside ** 2) : 0
      // From below, because every row takes one from above. The lip falls by `drop`, the end of the jaw stays.
      for (let below = Math.floor(Math.min(jaw, height - 1 - line)); below >= 0; below--) {
        const from = Math.max(0, (below - drop) / (1 - drop / jaw))
        data[(line + below) * width + x] = below < gap ? inside : data[(line + Math.round(from)) * width + x]!
      }
    }
  }
}
