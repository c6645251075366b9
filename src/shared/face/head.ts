import type { FoundFace } from './face-finder.ts'

/** The whole head of a presenter, by its middle and its size in fractions of the picture. */
export interface Head {
  x: number
  y: number
  width: number
  height: number
}

const SURE = 0.5

/** Nobody who talks moves so far: it is somebody else. */
const isNear = (one: FoundFace, other: FoundFace): boolean =>
  Math.hypot(one.x - other.x, one.y - other.y) < Math.max(one.size, other.size)

/** The head that holds all the places at which a face was seen; of several people, that of who was seen most often. */
export function headOf(faces: FoundFace[], { width, height }: { width: number; height: number }): Head | undefined {
  const sure = faces.filter(({ score }) => score >= SURE).toSorted((a, b) => b.size - a.size)
  const seen = sure
    .map(face => sure.filter(other => isNear(face, other)))
    .reduce((most, one) => (one.length > most.length ? one : most), [])
  if (!seen.length) return undefined
  // A face reaches from the brows to the chin: hair and a little air come on top of it.
  const left = Math.min(...seen.map(({ x, size }) => x - 0.62 * size))
  const right = Math.max(...seen.map(({ x, size }) => x + 0.62 * size))
  const top = Math.min(...seen.map(({ y, size }) => y - 1.15 * size))
  const bottom = Math.max(...seen.map(({ y, size }) => y + 0.56 * size))
  const rounded = (value: number) => Math.round(value * 1000) / 1000
  return {
    x: rounded((left + right) / 2 / width),
    y: rounded((top + bottom) / 2 / height),
    width: rounded((right - left) / width),
    height: rounded((bottom - top) / height),
  }
}
