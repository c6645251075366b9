import { createHash, randomBytes } from 'node:crypto'
import { catalog } from '../../../src/desktop/base/resources.ts'
import { speak } from '../../content/presenters/voice/speech.ts'
import { type VoiceId, voices } from '../../content/presenters/voice/voices.ts'
import { listenTo, wav } from '../../content/presenters/voice/wav.ts'
import { jsonReply, type ModelFamily } from './family.ts'
import { remember } from './hearing.ts'
import { Jobs, type Product, readForm } from './jobs.ts'
import { keep, recollect } from './memory.ts'
import { pitchOf } from './pitch.ts'
import { recognise } from './recognition.ts'
import { expectSpeaker } from './talk.ts'

// Speech, alignment and recognition: one service with one list of jobs.

interface SpeechOrder {
  request_id: string
  input: string
  voice?: string // "system/basic/" and the id of a built-in voice
  voice_id?: string // of an uploaded recording
  duration_factor?: number
  emotion?: string
  emotion_strength?: number
}

interface Recording {
  sound: string // base64
  script?: string // whose words are looked for; else all are recognised
}

const jobs = new Jobs<SpeechOrder | Recording>(
  2,
  (order, id) => () =>
    'sound' in order ? recognise(Buffer.from(order.sound, 'base64'), order.script) : say(id, order),
)
const TASKS = '/v1/audio/tasks'

const UNHURRIED = 1.08 // four characters a second, as people speak

async function say(id: string, order: SpeechOrder): Promise<Product> {
  const voice = voiceOf(order)
  expectSpeaker(voice)
  const speech = await speak(order.input, {
    voice,
    emotion: order.emotion,
    strength: order.emotion_strength,
    durationFactor: UNHURRIED * (order.duration_factor ?? 1),
  })
  remember(id, speech)
  return { content: wav(speech.pcm), facts: { audio_seconds: speech.seconds } }
}

const recordings = new Map<string, VoiceId>()
const LIFETIME = 24 * 3600 // seconds

function voiceOf({ voice, voice_id: recording = '' }: SpeechOrder): VoiceId {
  const id =
    voice?.replace('system/basic/', '') ?? recordings.get(recording) ?? recollect(`${recording}.voice`)?.toString()
  if (!id || !(id in voices)) throw new Error('没有这个音色')
  return id as VoiceId
}

/** A recording of ours is known again; anybody else gets the voice whose pitch is nearest. */
async function imitate(recording: Buffer): Promise<VoiceId> {
  const sha256 = createHash('sha256').update(recording).digest('hex')
  const own = catalog().voices.find(({ referenceSha256 }) => referenceSha256 === sha256)
  if (own) return own.id as VoiceId
  const pitch = pitchOf(await listenTo(recording))
  const distance = ([low, high]: [number, number]) => Math.abs(Math.log(pitch / Math.sqrt(low * high)))
  return (Object.keys(voices) as VoiceId[]).reduce((best, id) =>
    distance(voices[id].pitch) < distance(voices[best].pitch) ? id : best,
  )
}

export const speechModel: ModelFamily = {
  matches: path => path.startsWith(TASKS) || path.startsWith('/tts/'),

  async answer({ method, path, contentType, body }) {
    if (method === 'GET')
      return path === `${TASKS}/health` ? jsonReply({ ready: true }) : jobs.answer(path.slice(TASKS.length + 1))
    if (path === '/tts/voices') {
      const form = await readForm(contentType, body)
      const voice = await imitate((await form.file('file'))!)
      const id = randomBytes(16).toString('hex')
      recordings.set(id, voice)
      keep(`${id}.voice`, voice)
      return jsonReply({ voice_id: id, expires_at_epoch: Math.floor(Date.now() / 1000) + LIFETIME })
    }
    if (contentType.startsWith('multipart/')) {
      const form = await readForm(contentType, body)
      const sound = (await form.file('file'))!.toString('base64')
      const script = form.field('operation') === 'align' ? form.field('text') : undefined
      return jobs.accept(form.field('request_id')!, { sound, script })
    }
    const order: SpeechOrder = JSON.parse(body.toString())
    if (path === '/tts/audio/speech')
      return { status: 200, body: (await say(randomBytes(16).toString('hex'), order)).content }
    return jobs.accept(order.request_id, order)
  },
}
