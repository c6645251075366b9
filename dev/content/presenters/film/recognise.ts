import { createCanvas } from '@napi-rs/canvas'
import { ffmpeg, probe } from '../../../../src/desktop/base/media.ts'
import { loadPresenter, type PresenterId, presenterIds } from '../drawing/presenter.ts'
import { idle, LOOP } from '../moving/pose.ts'
import { run } from '../run.ts'
import { FPS, type Size } from './film.ts'

/** One of our presenters in a picture or a video. */
export interface Sighting {
  id: PresenterId
  /** Size of the portrait, which lies in the middle of the picture. */
  portrait: Size
  /** Where in the listener's loop the movement stands, in seconds, and whether it runs forwards or backwards. */
  at: number
  direction: 1 | -1
}

const SMALL = { width: 90, height: 160 }
const ALIKE = 6 // mean difference of grey values between two pictures of one person
const LATER = 10 // frames after which a movement shows its direction

/** Small grey pictures of moments of a listener's loop. */
function moments(id: PresenterId, count: number): Uint8Array[] {
  const presenter = loadPresenter(id, SMALL.width * 1.5 + 1)
  const large = createCanvas(presenter.width, presenter.height)
  const small = createCanvas(SMALL.width, SMALL.height)
  const ctx = small.getContext('2d')
  ctx.imageSmoothingQuality = 'high'
  return Array.from({ length: count }, (_, i) => {
    presenter.draw(large.getContext('2d'), idle(i / FPS, id))
    ctx.drawImage(large, 0, 0, SMALL.width, SMALL.height)
    return grey(small.data())
  })
}

function once<T>(make: (id: PresenterId) => T): (id: PresenterId) => T {
  const made = new Map<PresenterId, T>()
  return id => {
    if (!made.has(id)) made.set(id, make(id))
    return made.get(id)!
  }
}
const still = once(id => moments(id, 1)[0]!)
const loopOf = once(id => moments(id, LOOP * FPS))

function grey(rgba: Uint8Array): Uint8Array {
  const out = new Uint8Array(rgba.length / 4)
  for (let i = 0; i < out.length; i++)
    out[i] = 0.2126 * rgba[i * 4]! + 0.7152 * rgba[i * 4 + 1]! + 0.0722 * rgba[i * 4 + 2]! + 0.5
  return out
}

/** Mean difference of two grey pictures. */
function difference(a: Uint8Array, b: Uint8Array): number {
  let sum = 0
  for (let i = 0; i < a.length; i++) sum += Math.abs(a[i]! - b[i]!)
  return sum / a.length
}

/** Whom a picture or video shows, whatever its size, encoding and the bars around it; nothing for anybody else. */
export async function recognise(file: string): Promise<Sighting | undefined> {
  const { width, height } = await probe(file)
  const portrait = portraitIn(width, height)
  const view = `crop=${portrait.width}:${portrait.height},scale=${SMALL.width}:${SMALL.height}:flags=area,format=gray`
  const raw = await run(ffmpeg, [
    '-v',
    'error',
    '-i',
    file,
    '-frames:v',
    `${LATER + 1}`,
    '-vf',
    view,
    '-f',
    'rawvideo',
    '-',
  ])
  const size = SMALL.width * SMALL.height
  const first = raw.subarray(0, size)
  const later = raw.length > LATER * size ? raw.subarray(LATER * size) : undefined

  const id = presenterIds.find(id => difference(still(id), first) < ALIKE)
  if (!id) return undefined
  const loop = loopOf(id)
  let best = { at: 0, direction: 1 as 1 | -1, cost: Number.POSITIVE_INFINITY }
  loop.forEach((moment, i) => {
    const own = difference(moment, first)
    for (const direction of [1, -1] as const) {
      const next = loop.at((i + direction * LATER) % loop.length)!
      const cost = own + (later ? difference(next, later) : 0)
      if (cost < best.cost) best = { at: i / FPS, direction, cost }
    }
  })
  return { id, portrait, at: best.at, direction: best.direction }
}

/** The largest 9:16 picture inside another, with even sides. */
function portraitIn(width: number, height: number): Size {
  const scale = Math.min(width / 9, height / 16)
  return { width: Math.floor((9 * scale) / 2) * 2, height: Math.floor((16 * scale) / 2) * 2 }
}
