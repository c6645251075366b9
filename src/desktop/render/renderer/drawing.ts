import { readFile } from 'node:fs/promises'
import type { Area, Colour, Shape } from './scene.ts'

// Surfaces and how one is laid over another. The pixel work itself is the kernel's.

interface Kernel {
  memory: WebAssembly.Memory
  alloc(size: number): number
  free(at: number): void
  fill(at: number, size: number, value: number): void
  over(...numbers: number[]): void
  mask(plane: number, cover: number, size: number): void
  cover(...numbers: number[]): void
  weigh(...numbers: number[]): void
  mix(...numbers: number[]): void
  unfilter(data: number, stride: number, rows: number, bytes: number): void
  split(...numbers: number[]): void
  unpack(...numbers: number[]): void
}

/** One channel: at full size, or at half of it for colours. */
interface Plane {
  at: number
  alpha: number // its alpha plane; 0 when everything is opaque
  half: 0 | 1
}

/** A picture in the kernel's memory; its area lies on even pixels. */
export interface Surface {
  at: number
  area: Area
  pitch: number
  planes: Plane[] // luma, two colours, and for all but opaque surfaces alpha at both sizes
  opaque: boolean
}

/** One colour, as large as it has to be: its value in each plane of a surface. */
export interface Plain {
  values: number[]
}

/** Rows of pixels as a PNG file holds them. */
export interface Rows {
  data: Uint8Array
  bytes: number // of one pixel
}

export const kernelFile = new URL('kernel.wasm', import.meta.url)

export const isEmpty = ([left, top, right, bottom]: Area): boolean => right <= left || bottom <= top
export const meet = (a: Area, b: readonly number[]): Area => [
  Math.max(a[0], b[0]!),
  Math.max(a[1], b[1]!),
  Math.min(a[2], b[2]!),
  Math.min(a[3], b[3]!),
]
/** The smallest area on even pixels that holds another. */
export const even = ([left, top, right, bottom]: readonly number[]): Area => [
  Math.floor(left! / 2) * 2,
  Math.floor(top! / 2) * 2,
  Math.ceil(right! / 2) * 2,
  Math.ceil(bottom! / 2) * 2,
]

/** Does a shape leave an area as it is? */
export function holds([left, top, right, bottom, radiusX, radiusY]: Shape, area: Area): boolean {
  const corners = [0, 2].flatMap(x => [1, 3].map(y => [area[x]!, area[y]!] as const))
  return corners.every(([x, y]) => {
    if (x < left || x > right || y < top || y > bottom) return false
    const beyondX = Math.max(0, left + radiusX - x, x - right + radiusX)
    const beyondY = Math.max(0, top + radiusY - y, y - bottom + radiusY)
    return !beyondX || !beyondY || (beyondX / radiusX) ** 2 + (beyondY / radiusY) ** 2 <= 1
  })
}

/**
 * Where a picture is laid down as it is: a place on even pixels, off by less than anyone can see. Its sides are whole
 * numbers, or the area to draw would reach beyond the picture, into memory that isn't its own.
 */
function restOf(area: Area, place: Area): Area | undefined {
  const [x, y] = [place[0] - area[0], place[1] - area[1]].map(by => 2 * Math.round(by / 2)) as [number, number]
  const rest: Area = [area[0] + x, area[1] + y, area[2] + x, area[3] + y]
  return rest.every((side, i) => Math.abs(side - place[i]!) < 0.004) ? rest : undefined
}

/** Where an area begins in a plane of a surface. */
const offsetIn = ({ area: [left, top], pitch }: Surface, area: Area, { half }: Plane): number =>
  ((area[1] - top) >> half) * (pitch >> half) + ((area[0] - left) >> half)

export class Drawing {
  readonly #kernel: Kernel

  private constructor(kernel: Kernel) {
    this.#kernel = kernel
  }

  static async load(): Promise<Drawing> {
    const abort = () => {
      throw new Error('the compositor is out of memory')
    }
    const { instance } = await WebAssembly.instantiate(await readFile(kernelFile), { env: { abort } })
    return new Drawing(instance.exports as unknown as Kernel)
  }

  /** The memory moves when it grows, so nobody keeps this. */
  #bytes(at: number, size: number): Uint8Array {
    return new Uint8Array(this.#kernel.memory.buffer, at, size)
  }

  /** A transparent surface, or an opaque one whose planes follow each other without gaps, as video programs want it. */
  surface(area: Area, opaque = false): Surface {
    const [width, height] = [area[2] - area[0], area[3] - area[1]]
    const pitch = opaque ? width : (width + 31) & ~31
    const size = pitch * height
    const bytes = opaque ? size * 1.5 : size * 2.75
    const at = this.#kernel.alloc(bytes + 16 * pitch)
    if (!opaque) this.#kernel.fill(at, bytes, 0)
    const [alpha, halfAlpha] = opaque ? [0, 0] : [at + size * 1.5, at + size * 2.5]
    const planes: Plane[] = [
      { at, alpha, half: 0 },
      { at: at + size, alpha: halfAlpha, half: 1 },
      { at: at + size * 1.25, alpha: halfAlpha, half: 1 },
    ]
    if (!opaque) planes.push({ at: alpha, alpha, half: 0 }, { at: halfAlpha, alpha: halfAlpha, half: 1 })
    return { at, area, pitch, planes, opaque }
  }

  /** The memory of an opaque surface, which other threads can read and write. */
  view({ at, area: [left, top, right, bottom] }: Surface): Uint8Array {
    return this.#bytes(at, (right - left) * (bottom - top) * 1.5)
  }

  /** Makes an opaque surface white, like an empty page. */
  blank(surface: Surface): void {
    const [luma, ...colours] = surface.planes
    this.#kernel.fill(luma!.at, this.#size(surface, luma!), 235)
    for (const plane of colours) this.#kernel.fill(plane.at, this.#size(surface, plane), 128)
  }

  release(surface: Surface): void {
    this.#kernel.free(surface.at)
  }

  /** A surface from the rows of a screenshot of its area. */
  fromRows({ data, bytes }: Rows, area: Area): Surface {
    const [width, height] = [area[2] - area[0], area[3] - area[1]]
    const surface = this.surface(area)
    const [luma, blue, red, alpha, halfAlpha] = surface.planes.map(plane => plane.at)
    const at = this.#kernel.alloc(data.length)
    this.#bytes(at, data.length).set(data)
    this.#kernel.unfilter(at, width * bytes, height, bytes)
    this.#kernel.split(at, width * bytes, bytes, width, height, surface.pitch, luma!, alpha!, blue!, red!, halfAlpha!)
    this.#kernel.free(at)
    return surface
  }

  /** What a plain colour is in each plane. */
  plain(colour: Colour): Plain {
    const row = [0, ...colour, ...colour]
    const dot = this.fromRows({ data: Uint8Array.from([...row, ...row]), bytes: 4 }, [0, 0, 2, 2])
    const values = dot.planes.map(({ at }) => this.#bytes(at, 1)[0]!)
    this.release(dot)
    return { values }
  }

  /** Changes a surface as another kernel has packed it. */
  amend({ at, area, pitch }: Surface, packed: Uint8Array): void {
    const from = this.#kernel.alloc(packed.length)
    this.#bytes(from, packed.length).set(packed)
    this.#kernel.unpack(from, packed.length, at, pitch * (area[3] - area[1]) * 2.75)
    this.#kernel.free(from)
  }

  /** Draws a surface so that it fills `place`, as far as the shapes let it be seen. */
  draw(target: Surface, source: Surface | Plain, place: Area, opacity = 1, shapes: Shape[] = []): void {
    const rest = 'values' in source ? undefined : restOf(source.area, place)
    const to = rest ?? place
    const seen = even(shapes.reduce<Area>(meet, meet(target.area, to)))
    const area = meet(seen, target.area)
    if (isEmpty(area)) return
    if ('values' in source) {
      this.#drawPlain(target, source, area, opacity, [...shapes, [...place, 0, 0]])
      return
    }
    const cuts = [...shapes, ...(source.opaque ? [[...to, 0, 0] as Shape] : [])].filter(cut => !holds(cut, area))
    const moved = rest && { ...source, area: rest }
    if (moved && !cuts.length && (target.opaque || !source.opaque)) {
      this.#lay(target, moved, area, opacity)
      return
    }
    const copy = this.surface(area)
    if (moved) this.#lay(copy, moved, area, 1)
    else this.#resample(copy, source, place)
    if (source.opaque)
      for (const plane of copy.planes.slice(3)) this.#kernel.fill(plane.at, this.#size(copy, plane), 255)
    for (const cut of cuts) this.#cut(copy, cut)
    this.#lay(target, copy, area, opacity)
    this.release(copy)
  }

  #drawPlain(target: Surface, { values }: Plain, area: Area, opacity: number, shapes: Shape[]): void {
    const cuts = shapes.filter(shape => !holds(shape, area))
    const isWhole = !cuts.length && opacity === 1 && values[3] === 255
    const surface = isWhole ? target : this.surface(area)
    for (const [index, plane] of surface.planes.entries()) {
      const [pitch, columns] = [surface.pitch >> plane.half, (area[2] - area[0]) >> plane.half]
      const start = plane.at + offsetIn(surface, area, plane)
      for (let row = 0; row < (area[3] - area[1]) >> plane.half; row++)
        this.#kernel.fill(start + row * pitch, columns, values[index]!)
    }
    if (isWhole) return
    for (const cut of cuts) this.#cut(surface, cut)
    this.#lay(target, surface, area, opacity)
    this.release(surface)
  }

  /** Cuts a surface to a shape. */
  trim(surface: Surface, shape: Shape): void {
    if (!holds(shape, surface.area)) this.#cut(surface, shape)
  }

  #size({ pitch, area }: Surface, { half }: Plane): number {
    return (pitch * (area[3] - area[1])) >> (2 * half)
  }

  #lay(target: Surface, source: Surface, area: Area, opacity: number): void {
    for (const [index, to] of target.planes.entries()) {
      const from = source.planes[index]
      if (!from) return
      const start = offsetIn(source, area, to)
      this.#kernel.over(
        to.at + offsetIn(target, area, to),
        target.pitch >> to.half,
        from.at + start,
        from.alpha && from.alpha + start,
        source.pitch >> to.half,
        (area[2] - area[0]) >> to.half,
        (area[3] - area[1]) >> to.half,
        Math.round(opacity * 255),
      )
    }
  }

  #cut(surface: Surface, shape: Shape): void {
    const { area, pitch, planes } = surface
    const cover = this.#kernel.alloc(pitch * (area[3] - area[1]))
    for (const half of [0, 1] as const) {
      const [left, top, right, bottom, radiusX, radiusY] = shape.map(value => value / (1 + half)) as Shape
      const [x, y] = [area[0] / (1 + half), area[1] / (1 + half)]
      const rows = (area[3] - area[1]) >> half
      this.#kernel.cover(cover, pitch >> half, rows, left - x, top - y, right - x, bottom - y, radiusX, radiusY)
      for (const plane of planes)
        if (plane.half === half) this.#kernel.mask(plane.at, cover, this.#size(surface, plane))
    }
    this.#kernel.free(cover)
  }

  #resample(target: Surface, source: Surface, place: Area): void {
    const kernel = this.#kernel
    const stepX = (source.area[2] - source.area[0]) / (place[2] - place[0])
    const stepY = (source.area[3] - source.area[1]) / (place[3] - place[1])
    const taps = (step: number, size: number) => Math.min(size, step > 1.0001 ? Math.ceil(2 * step) + 1 : 2)
    const padded = (size: number) => (size + 15) & ~15
    for (const [index, { at, half }] of target.planes.entries()) {
      const from = source.planes[index]
      if (!from) return
      const scaled = (value: number) => value / (1 + half)
      const [width, height] = [source.area[2] - source.area[0], source.area[3] - source.area[1]].map(scaled)
      const [x, y] = [target.area[0] - place[0], target.area[1] - place[1]].map(scaled)
      const [columns, rows] = [target.pitch >> half, (target.area[3] - target.area[1]) >> half]
      const [tapsX, tapsY] = [taps(stepX, width!), taps(stepY, height!)]
      // Only the columns of the source that the result shows are mixed.
      const first = Math.max(0, Math.min(width! - tapsX, Math.floor(x! * stepX - stepX - 2)))
      const shown = scaled(target.area[2] - target.area[0])
      const last = Math.min(width!, Math.max(first + tapsX, Math.ceil((x! + shown) * stepX + stepX + 2)))
      const tableY = kernel.alloc(rows * (4 + tapsY))
      const tableX = kernel.alloc(columns * (4 + tapsX))
      const turned = kernel.alloc(padded(rows) * padded(last - first))
      kernel.weigh(tableY, rows, y!, stepY, height!, tapsY, +source.opaque)
      kernel.mix(from.at + first, source.pitch >> half, last - first, turned, padded(rows), rows, tableY, tapsY)
      kernel.weigh(tableX, columns, x! - first / stepX, stepX, last - first, tapsX, +source.opaque)
      kernel.mix(turned, padded(rows), rows, at, columns, columns, tableX, tapsX)
      for (const table of [tableY, tableX, turned]) kernel.free(table)
    }
  }
}
