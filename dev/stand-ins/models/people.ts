import { writeFile } from 'node:fs/promises'
import { createCanvas } from '@napi-rs/canvas'
import { hash } from '../../../src/desktop/base/digest.ts'
import { presenterManifest } from '../../../src/desktop/base/resources.ts'
import { type PersonProfile, profileFields } from '../../../src/shared/library/avatar-profile.ts'
import { loadPresenter, type PresenterId, type Ratio } from '../../content/presenters/drawing/presenter.ts'
import { recognise } from '../../content/presenters/film/recognise.ts'
import { speak } from '../../content/presenters/voice/speech.ts'
import type { VoiceId } from '../../content/presenters/voice/voices.ts'
import { wav } from '../../content/presenters/voice/wav.ts'
import type { Product } from './jobs.ts'
import { inFolder, pictures } from './talk.ts'

// People who don't exist: each wish is given to one of our presenters.

const CAST: Record<string, [younger: PresenterId, older: PresenterId]> = {
  FEMALE: ['ruoxi', 'wenqing'],
  MALE: ['jingxing', 'songnian'],
}

export interface PictureOrder {
  name: string
  description: string
  ratio: Ratio
  person?: PersonProfile
  reference_image?: string // base64
}

function cast({ person, description }: PictureOrder): PresenterId {
  const [younger, older] = CAST[person?.gender ?? (/男|先生|大叔/.test(description) ? 'MALE' : 'FEMALE')]!
  return /^[34]1/.test(person?.age_range ?? '') ? older : younger
}

/** Draws the wanted person; a picture of the user's own already shows them. */
export async function portray(order: PictureOrder): Promise<Product> {
  if (order.reference_image)
    return { content: Buffer.from(order.reference_image, 'base64'), facts: { content_type: 'image/png' } }
  const presenter = loadPresenter(cast(order), pictures.small ? 270 : 1080, order.ratio)
  const { width, height } = presenter
  const canvas = createCanvas(width, height)
  presenter.draw(canvas.getContext('2d'), {})
  return { content: canvas.toBuffer('image/jpeg', 92), facts: { content_type: 'image/jpeg', width, height } }
}

/** Speaks a narration in the voice of whoever the picture shows, within so many seconds. */
export async function voiceOver(picture: string, narration: string, seconds: number): Promise<string> {
  const sighting = await inFolder(async file => {
    await writeFile(file('picture.png'), picture, 'base64')
    return recognise(file('picture.png'))
  })
  const own = presenterManifest().characters.find(({ file }) => file === `${sighting?.id}.mp4`)
  const voice = (own?.voiceId ?? 'zhixing') as VoiceId
  const spoken = await speak(narration, { voice })
  const room = seconds - 0.4
  const { pcm } =
    spoken.seconds > room ? await speak(narration, { voice, durationFactor: room / spoken.seconds }) : spoken
  return wav(pcm).toString('base64')
}

const NAMES: Record<string, string[]> = {
  FEMALE: ['林知夏', '苏念', '沈清禾', '许映月'],
  MALE: ['陆行舟', '顾言', '江屿', '周叙白'],
}

/** A person put together by chance; the same request always gets the same one. */
export function invent(id: string): { person: Record<string, string>; name: string } {
  const pick = <T>(list: readonly T[], salt: string) =>
    list[Number.parseInt(hash(id + salt).slice(0, 6), 16) % list.length]!
  const choose = ({ key, options, suggestions }: (typeof profileFields)[number]) =>
    options ? pick(options, key)[0] : suggestions ? pick(suggestions, key) : ''
  const person = Object.fromEntries(profileFields.map(field => [field.key, choose(field)]))
  return { person, name: pick(NAMES[person.gender!]!, 'name') }
}
