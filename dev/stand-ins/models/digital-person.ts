import { readFile, writeFile } from 'node:fs/promises'
import { hash } from '../../../src/desktop/base/digest.ts'
import { ffmpeg, probe } from '../../../src/desktop/base/media.ts'
import type { Ratio } from '../../content/presenters/drawing/presenter.ts'
import { FPS, type Size } from '../../content/presenters/film/film.ts'
import { recognise } from '../../content/presenters/film/recognise.ts'
import { talk } from '../../content/presenters/film/talk.ts'
import { run } from '../../content/presenters/run.ts'
import { listenTo } from '../../content/presenters/voice/wav.ts'
import { listen } from './hearing.ts'
import { type JobStatus, Jobs, type Work } from './jobs.ts'
import { keep, recollect } from './memory.ts'
import { invent, type PictureOrder, portray, voiceOver } from './people.ts'
import { drawnAt, inFolder } from './talk.ts'

// High-quality talks: a still picture of a presenter speaks for a few whole seconds.

/** One segment of a talk, as the application orders it. */
export interface TalkOrder {
  request_id: string
  root_request_id: string
  segment_index: number
  reference_image: string // base64, as is the sound
  driving_audio: string
  audio_seconds: number
  duration: number // whole seconds of video
  resolution: '768P' | '2K'
  ratio: Ratio
  price_version: number
  config_version: number
}

type Remembered = Pick<TalkOrder, 'root_request_id' | 'segment_index' | 'audio_seconds'> & { digest: string }

const shortSides = { '768P': 768, '2K': 1440 }

function sizeFor({ resolution, ratio }: Pick<TalkOrder, 'resolution' | 'ratio'>): Size {
  const [width, height] = ratio.split(':').map(Number) as [number, number]
  const unit = shortSides[resolution] / Math.min(width, height)
  const even = (value: number) => Math.round((value * unit) / 2) * 2
  return { width: even(width), height: even(height) }
}

/** A short film in which the person of a picture speaks. */
export interface FilmOrder extends Pick<TalkOrder, 'resolution' | 'ratio' | 'duration'> {
  picture: string // base64
  narration: string
}

type Order = { talk: TalkOrder; begun: number } | { picture: PictureOrder } | { film: FilmOrder } | { person: string }

function work(order: Order): Work {
  if ('talk' in order) return animate(order.talk, order.begun)
  if ('picture' in order) return () => portray(order.picture)
  if ('person' in order) return async () => ({ content: Buffer.alloc(0), facts: invent(order.person) })
  const { picture: reference_image, narration, ...film } = order.film
  return async progress => {
    const driving_audio = await voiceOver(reference_image, narration, film.duration)
    return animate({ ...film, reference_image, driving_audio })(progress)
  }
}

const jobs = new Jobs(1, work)
const orders = new Map<string, Remembered>()

function remembered(id: string): Remembered | undefined {
  const kept = orders.get(id) ?? JSON.parse(recollect(`${id}.order.json`)?.toString() ?? 'null')
  return kept ?? undefined
}

/** Has this request come before, and was it the same? */
export function compare(order: TalkOrder): 'new' | 'same' | 'other' {
  const before = remembered(order.request_id)
  return !before ? 'new' : before.digest === hash(JSON.stringify(order)) ? 'same' : 'other'
}

/** Begins a segment. */
export function startTalk(order: TalkOrder): void {
  const { request_id: id, root_request_id, segment_index, audio_seconds } = order
  const entry = { root_request_id, segment_index, audio_seconds, digest: hash(JSON.stringify(order)) }
  // The presenter's movement goes on where the segment before stopped.
  const before = [...orders.values()].filter(
    o => o.root_request_id === root_request_id && o.segment_index < segment_index,
  )
  const begun = before.reduce((sum, o) => sum + o.audio_seconds, 0)
  orders.set(id, entry)
  keep(`${id}.order.json`, JSON.stringify(entry))
  start(id, { talk: order, begun })
}

/** Begins any work under the id of its request. */
export const start = (id: string, order: Order) => jobs.accept(id, order)

export const talkStatus = (id: string): JobStatus | undefined => jobs.status(id)
export const talkVideo = (id: string): Buffer | undefined => jobs.made(id)

/** Seconds of narration that the segments of a talk hold together; nothing while one of them isn't made. */
export function spokenSeconds(root: string, segments: string[]): number | undefined {
  const made = segments.map(id => (talkStatus(id)?.status === 'succeeded' ? remembered(id) : undefined))
  if (made.some(entry => entry?.root_request_id !== root)) return undefined
  return made.reduce((sum, entry) => sum + entry!.audio_seconds, 0)
}

const animate =
  (order: Omit<TalkOrder, keyof Remembered | 'request_id' | `${string}_version`>, begun = 0): Work =>
  progress =>
    inFolder(async file => {
      const [image, given, sound, out] = ['image.png', 'given.wav', 'sound.wav', 'talk.mp4'].map(file)
      await writeFile(image!, order.reference_image, 'base64')
      await writeFile(given!, order.driving_audio, 'base64')
      const { duration } = order
      await run(ffmpeg, ['-v', 'error', '-i', given!, '-af', 'apad', '-t', `${duration}`, sound!])
      const size = sizeFor(order)
      const sighting = await recognise(image!)
      if (sighting) {
        const heard = listen(await listenTo(given!))
        const onFrame = (done: number) => progress(done, duration * FPS)
        const picture = { ...drawnAt(size), ratio: order.ratio, onFrame }
        const listening = (t: number) => begun + t
        await talk({ id: sighting.id, heard, seconds: duration, sound: sound!, out: out!, listening, ...picture })
      } else await sway(image!, sound!, out!, size, duration)
      const { width, height, duration: made } = await probe(out!)
      return { content: await readFile(out!), facts: { duration: made, width, height } }
    })

/** A picture of somebody else moves a little and ends as it began. */
async function sway(image: string, sound: string, out: string, { width, height }: Size, seconds: number) {
  const larger = `scale=${Math.round(width * 1.04)}:${Math.round(height * 1.04)}`
  const moving = `crop=${width}:${height}:(iw-ow)/2*(1+sin(2*PI*t/${seconds})):(ih-oh)/2,setsar=1`
  const input = ['-loop', '1', '-framerate', `${FPS}`, '-i', image, '-i', sound]
  const encode = ['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-c:a', 'aac', '-t', `${seconds}`]
  await run(ffmpeg, ['-v', 'error', ...input, '-vf', `${larger},${moving}`, ...encode, '-movflags', '+faststart', out])
}
