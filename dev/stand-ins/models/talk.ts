import { randomBytes } from 'node:crypto'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { probe } from '../../../src/desktop/base/media.ts'
import { presenterManifest } from '../../../src/desktop/base/resources.ts'
import { presenterIds } from '../../content/presenters/drawing/presenter.ts'
import { FPS, type Picture, type Size } from '../../content/presenters/film/film.ts'
import { expect } from '../../content/presenters/film/painter.ts'
import { recognise, type Sighting } from '../../content/presenters/film/recognise.ts'
import { repeat } from '../../content/presenters/film/repeat.ts'
import { talk } from '../../content/presenters/film/talk.ts'
import { LOOP } from '../../content/presenters/moving/pose.ts'
import { listenTo } from '../../content/presenters/voice/wav.ts'
import { jsonReply, type ModelFamily } from './family.ts'
import { listen } from './hearing.ts'
import { Jobs, type Product, readForm, type Work } from './jobs.ts'

// Lip-sync: a presenter of ours speaks with moving lips, anybody else's video is repeated to the sound's length.

/** Small pictures, so that tests and quick looks don't wait for large ones. */
export const pictures = { small: !!process.env.LANYIN_SMALL_PICTURES }

const even = (value: number) => Math.round(value / 2) * 2

const shortSides: Record<string, number> = { '720p': 720, '1080p': 1080, '2k': 1440, '4k': 2160 }
export const resolutions = Object.keys(shortSides)

/** The picture keeps its shape; a resolution gives its short side. */
function sizeOf({ width, height }: Size, resolution?: string): Size {
  const short = Math.min(width, height)
  const scale = (pictures.small ? 270 : (shortSides[resolution ?? ''] ?? short)) / short
  return { width: even(width * scale), height: even(height * scale) }
}

/** A listener's movement as the video plays it: forwards and backwards, each frame at an end once. */
export function listening({ at, direction }: Pick<Sighting, 'at' | 'direction'>): (seconds: number) => number {
  const last = LOOP - 1 / FPS
  const begin = direction > 0 ? at : 2 * last - at
  return seconds => last - Math.abs(last - ((begin + seconds) % (2 * last)))
}

/** Large pictures are drawn smaller and enlarged: drawing costs more than the eye gains. */
const widest = () => (pictures.small ? 270 : 810)

export function drawnAt(size: Size): Picture {
  const width = Math.min(widest(), size.width)
  return { width, size: width === size.width ? undefined : size, preset: pictures.small ? 'ultrafast' : 'veryfast' }
}

/** Whose voice is heard is mostly seen next. */
export function expectSpeaker(voice: string): void {
  const own = presenterManifest().characters.find(({ voiceId }) => voiceId === voice)
  const id = presenterIds.find(id => own?.file === `${id}.mp4`)
  if (id) expect({ id, ratio: '9:16', width: widest() })
}

/** Works with files that are gone afterwards. */
export async function inFolder<T>(work: (file: (name: string) => string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'talk-'))
  try {
    return await work(name => join(folder, name))
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

interface TalkOrder {
  visual: string // base64, as is the sound
  audio: string
  resolution?: string
}

const speak =
  ({ visual, audio, resolution }: TalkOrder): Work =>
  progress =>
    inFolder(async file => {
      const [video, sound, out] = [file('visual.mp4'), file('audio.wav'), file('talk.mp4')]
      await Promise.all([writeFile(video, visual, 'base64'), writeFile(sound, audio, 'base64')])
      const seen = await probe(video)
      const size = sizeOf(seen, resolution)
      const sighting = await recognise(video)
      if (sighting) {
        const heard = listen(await listenTo(sound))
        const frames = Math.ceil(heard.seconds * FPS)
        const portrait = {
          width: even((sighting.portrait.width * size.width) / seen.width),
          height: even((sighting.portrait.height * size.height) / seen.height),
        }
        const picture = { ...drawnAt(portrait), frame: portrait.width === size.width ? undefined : size }
        const onFrame = (done: number) => progress(done, frames)
        await talk({ id: sighting.id, heard, sound, out, listening: listening(sighting), ...picture, onFrame })
      } else await repeat({ video, sound, out, size })
      return product(out)
    })

async function product(file: string): Promise<Product> {
  const { duration } = await probe(file)
  return { content: await readFile(file), facts: { video_seconds: duration, audio_seconds: duration } }
}

const jobs = new Jobs(1, speak)
const TASKS = '/musetalk/tasks'

export const talkModel: ModelFamily = {
  matches: path => path.startsWith('/musetalk/'),

  async answer({ method, path, contentType, body }) {
    if (path === '/musetalk/health') return jsonReply({ ready: true, supported_resolutions: resolutions })
    if (method === 'GET') return jobs.answer(path.slice(TASKS.length + 1))
    const form = await readForm(contentType, body)
    const [visual, audio] = await Promise.all([form.file('visual'), form.file('audio')])
    if (!visual || !audio) return jsonReply({ message: '缺少人物画面或口播音频' }, 400)
    const order = { visual: visual.toString('base64'), audio: audio.toString('base64') }
    return jobs.accept(randomBytes(16).toString('hex'), { ...order, resolution: form.field('resolution') })
  },
}
