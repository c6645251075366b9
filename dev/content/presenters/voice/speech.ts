import load, { type Synthesiser } from '@echogarden/espeak-ng-emscripten'
import { ffmpeg } from '../../../../src/desktop/base/media.ts'
import type { Heard } from '../moving/hear.ts'
import { type Sound, visemes } from '../moving/mouth.ts'
import type { Beat, Phrase } from '../moving/pose.ts'
import { run } from '../run.ts'
import { isVowel, RAW_RATE, speakPhrase, spokenText, writtenTimes } from './phrase.ts'
import { breaths } from './reading.ts'
import { type Manner, manner, type Voice, type VoiceId, voices } from './voices.ts'
import { RATE } from './wav.ts'

/** A written character and when it is heard, in seconds. */
export interface Character {
  text: string
  start: number
  end: number
}

export interface Speech extends Heard {
  pcm: Int16Array // at RATE
  characters: Character[]
}

export interface Delivery {
  voice?: VoiceId
  emotion?: string
  strength?: number
  /** Speaking time against the usual: above 1 is slower. */
  durationFactor?: number
}

let synthesiser: Promise<Synthesiser> | undefined

async function start(): Promise<Synthesiser> {
  const espeak = await load()
  for (const [id, { gender, pitch, flutter = 3, formants, breath }] of Object.entries(voices)) {
    const air = Array(4).fill(breath).join(' ')
    espeak.FS.writeFile(
      `/usr/share/espeak-ng-data/voices/!v/${id}`,
      `language variant\nname ${id}\ngender ${gender}\npitch ${pitch.join(' ')}\nflutter ${flutter}\n${formants}\n` +
        `breath 0 ${air} 0 0 0\n`,
    )
  }
  return new espeak.eSpeakNGWorker()
}

/** Speaks a text: the sound, the true time of every written character, and what a face does with it. */
export async function speak(text: string, delivery: Delivery = {}): Promise<Speech> {
  const { voice: id = 'wenrou', emotion = '', strength, durationFactor = 1 } = delivery
  const voice = voices[id]
  const feeling = manner(emotion, strength)
  const speaker = await (synthesiser ??= start())
  const characters = [...text].map(c => ({ text: c, start: 0, end: 0 }))
  const parts: Int16Array[] = []
  const sounds: Sound[] = []
  const phrases: Phrase[] = []
  let length = 0
  let now = 0
  const append = (pcm: Int16Array) => {
    parts.push(pcm)
    length += pcm.length
    now = length / RAW_RATE
  }
  const silence = (seconds: number) => append(new Int16Array(Math.round(seconds * RAW_RATE)))

  silence(0.12)
  for (const [n, { tokens, marks }] of breaths(text).entries()) {
    const said = spokenText(tokens)
    const begun = now
    const mark = marks[0]?.sign ?? ''
    if (said) {
      // No two phrases are quite alike: a little drift in pitch and pace.
      const drift = Math.sin(n * 2.4 + text.length)
      speaker.set_voice(`cmn+${id}`)
      speaker.set_rate(Math.round(((voice.rate * feeling.rate) / durationFactor) * (1 + drift * 0.035)))
      speaker.set_pitch(Math.round(50 + feeling.pitch + drift * 2))
      speaker.set_range(Math.round(75 + feeling.range))
      speaker.set_volume(64)
      const phrase = speakPhrase(speaker, said, mark)
      for (const [i, from, to] of writtenTimes(tokens, phrase.starts))
        Object.assign(characters[i]!, { start: begun + from, end: begun + to })
      for (const sound of phrase.sounds)
        sounds.push({ id: sound.id, start: begun + sound.start, end: begun + sound.end })
      phrases.push({ start: begun + phrase.starts[0]!, end: begun + phrase.end, mark })
      append(phrase.pcm)
    } else {
      for (const { at, to } of tokens)
        for (let i = at; i < to; i++) Object.assign(characters[i]!, { start: now, end: now })
    }
    // Of several marks in a row the longest counts.
    let held = 0
    for (const { at, to, pause } of marks) {
      const hold = Math.max(0, (pause * feeling.pause * durationFactor) / 1000 - held)
      const start = now
      held += hold
      silence(hold)
      for (let i = at; i < to; i++) Object.assign(characters[i]!, { start, end: now })
    }
    if (n % 8 === 7) await new Promise(setImmediate) // a long text leaves room for others
  }
  silence(0.25)

  const pcm = await finish(Buffer.concat(parts.map(part => Buffer.from(part.buffer))), voice, feeling)
  return {
    pcm,
    seconds: pcm.length / RATE,
    characters,
    visemes: visemes(sounds),
    phrases,
    beats: stresses(pcm, sounds),
  }
}

/** The syllables that stand out from their neighbours. */
function stresses(pcm: Int16Array, sounds: Sound[]): Beat[] {
  const vowels = sounds
    .filter(sound => isVowel(sound.id))
    .map(({ start, end }) => {
      const [from, to] = [Math.round(start * RATE), Math.min(pcm.length, Math.round(end * RATE))]
      let sum = 0
      for (let i = from; i < to; i += 4) sum += pcm[i]! ** 2
      return { at: start, weight: Math.sqrt((sum * 4) / Math.max(4, to - from)) * Math.min(1.6, (end - start) / 0.12) }
    })
  return vowels.flatMap(({ at, weight }, i) => {
    const near = vowels.slice(Math.max(0, i - 3), i + 4).map(vowel => vowel.weight)
    const mean = near.reduce((a, b) => a + b, 0) / near.length
    const stands = weight >= Math.max(...near) && weight > mean * 1.15
    return stands ? [{ at, size: Math.min(1, (weight / mean - 1) * 1.6) }] : []
  })
}

const tones = {
  female: 'equalizer=f=1100:t=q:w=0.8:g=-6,equalizer=f=3000:t=q:w=1:g=-7,treble=f=7000:g=4',
  male: 'equalizer=f=950:t=q:w=0.9:g=-5,equalizer=f=2900:t=q:w=1.1:g=-6,treble=f=6500:g=3',
}

/** Tone, a small room and an even level. */
async function finish(raw: Buffer, voice: Voice, feeling: Manner): Promise<Int16Array> {
  const graph =
    `[0]aresample=${RATE},highpass=f=70,${tones[voice.gender]},treble=f=3500:g=${feeling.treble},` +
    'acompressor=threshold=0.06:ratio=3:attack=4:release=90:knee=6,asplit[dry][send];' +
    `aevalsrc='(random(0)-0.5)*exp(-30*t)*min(1,t*400)':s=${RATE}:d=0.2,highpass=f=300,lowpass=f=3400[room];` +
    `[send][room]afir=gtype=gn[wet];[dry][wet]amix=weights=1 ${voice.room}:normalize=0:duration=first[out]`
  const input = ['-f', 's16le', '-ar', `${RAW_RATE}`, '-ac', '1', '-i', '-']
  const made = await run(
    ffmpeg,
    ['-v', 'error', ...input, '-filter_complex', graph, '-map', '[out]', '-f', 'f32le', '-'],
    raw,
  )
  const sound = new Float32Array(made.buffer.slice(made.byteOffset, made.byteOffset + made.length))
  const gain = voice.gain * feeling.gain
  const length = Math.round((raw.length / 2 / RAW_RATE) * RATE)
  return Int16Array.from({ length }, (_, i) => 32767 * limit((sound[i] ?? 0) * gain))
}

const limit = (x: number) =>
  Math.abs(x) < 0.6 ? x : Math.sign(x) * (0.6 + 0.28 * Math.tanh((Math.abs(x) - 0.6) / 0.28))
