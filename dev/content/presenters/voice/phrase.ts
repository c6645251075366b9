import type { Synthesiser } from '@echogarden/espeak-ng-emscripten'
import type { Sound } from '../moving/mouth.ts'
import type { Token } from './reading.ts'

export const RAW_RATE = 22050

export const isVowel = (id: string) => /^[aeiouyɑəɛoɪʊʌæɔɜøœ]/.test(id)

/** One breath as the synthesiser speaks it; times in seconds from its first sample. */
export interface SpokenPhrase {
  pcm: Int16Array
  /** When each spoken character begins, and at last the end of all. */
  starts: number[]
  sounds: Sound[]
  end: number
}

const closings: Record<string, string> = { '.': '。', '!': '！', '?': '？', '\n': '。' }

export function speakPhrase(synthesiser: Synthesiser, said: string, sign: string): SpokenPhrase {
  const audio: Int16Array[] = []
  const words: Word[] = []
  const heard: { id: string; start: number }[] = []
  const closing = /[。！？]/.test(sign) ? sign : (closings[sign] ?? '，')
  synthesiser.synthesize(said + closing, (pcm, events) => {
    audio.push(new Int16Array(pcm.slice(0)))
    for (const event of events) {
      const start = event.audio_position / 1000
      if (event.type === 'word') words.push({ at: event.text_position - 1, start })
      if (event.type === 'phoneme' && !event.id.startsWith('(')) heard.push({ id: event.id, start })
    }
    return false
  })
  // The silence that the synthesiser adds at the end is ours to choose.
  const last = heard.findLastIndex(sound => sound.id)
  const end = heard[last + 1]?.start ?? 0
  const sounds = heard
    .slice(0, last + 1)
    .map(({ id, start }, i) => ({ id: id.replace(/[ˈˌ]/g, ''), start, end: heard[i + 1]?.start ?? end }))
    .filter(sound => sound.id)
  return { pcm: joined(audio, end), starts: characterStarts([...said], words, sounds, end), sounds, end }
}

function joined(audio: Int16Array[], end: number): Int16Array {
  const pcm = new Int16Array(Math.round(end * RAW_RATE))
  let at = 0
  for (const part of audio) {
    pcm.set(part.subarray(0, Math.max(0, pcm.length - at)), Math.min(at, pcm.length))
    at += part.length
  }
  const fade = Math.min(90, pcm.length)
  for (let i = 0; i < fade; i++) {
    pcm[i]! *= i / fade
    pcm[pcm.length - 1 - i]! *= i / fade
  }
  return pcm
}

interface Word {
  at: number // its first character
  start: number
}

/** The synthesiser tells when a word begins; the sounds in it tell where its characters part. */
function characterStarts(chars: string[], words: Word[], sounds: Sound[], end: number): number[] {
  const starts: (number | undefined)[] = Array(chars.length + 1)
  starts[chars.length] = end
  for (const [i, word] of words.entries()) {
    const latin = /[A-Za-z]/.test(chars[word.at] ?? '')
    if (starts[word.at] !== undefined && !latin) continue
    const next = words.slice(i + 1).find(other => other.at > word.at)
    const stop = next?.start ?? end
    starts[word.at] ??= word.start
    const own = chars.slice(word.at, next?.at ?? chars.length)
    while (own.at(-1) === ' ') own.pop()
    if (own.length < 2) continue
    const spread = (k: number) => word.start + ((stop - word.start) * k) / own.length
    // An abbreviation comes as one word a letter, all at the place of the first.
    const letters = words.filter(other => other.at === word.at)
    const inside = latin ? [] : sounds.filter(sound => sound.start >= word.start && sound.start < stop)
    const syllables = latin ? letters.map(letter => letter.start) : syllableStarts(inside, own)
    for (let k = latin ? 0 : 1; k < own.length; k++)
      starts[word.at + k] = syllables.length === own.length ? syllables[k] : spread(k)
  }
  if (sounds.length) starts[0] = sounds[0]!.start
  for (let i = chars.length - 1; i >= 0; i--) starts[i] ??= starts[i + 1]
  return starts as number[]
}

const noConsonant = /[安按案暗岸俺鞍爱矮挨哎唉碍艾哀癌奥澳傲熬袄凹昂盎欧偶呕鸥藕额恶饿鹅俄恩儿而耳二尔饵啊阿哦噢]/u

/** When each character of a Chinese word begins; empty when its vowels don't tell. */
function syllableStarts(sounds: Sound[], chars: string[]): number[] {
  const cores = sounds.flatMap((sound, i) => (isVowel(sound.id) ? [i] : []))
  if (cores.length !== chars.length) return []
  return cores.map((core, n) => {
    if (n === 0) return sounds[0]!.start
    let first = core
    while (first > cores[n - 1]! + 1 && sounds[first - 1]!.id !== 'ŋ') first--
    // A lone "n" between two vowels closes the first syllable when the second has no consonant of its own.
    if (sounds[first]!.id === 'n' && first < core && (first + 1 < core || noConsonant.test(chars[n]!))) first++
    return sounds[first]!.start
  })
}

/** Place, start and end of every written character, from when its spoken ones begin. */
export function writtenTimes(tokens: Token[], starts: number[]): [number, number, number][] {
  const out: [number, number, number][] = []
  const spread = (at: number, to: number, from: number, until: number) => {
    const step = (until - from) / (to - at)
    for (let i = at; i < to; i++) out.push([i, from + step * (i - at), from + step * (i - at + 1)])
  }
  let spoken = 0
  for (const [n, { at, to, say, latin }] of tokens.entries()) {
    const lengths = say.map(text => [...text].length)
    const total = lengths.reduce((a, b) => a + b, 0)
    if (lengths.length === to - at && total) {
      // A digit without a word of its own shares the time of the one before it.
      for (let i = 0; i < lengths.length; ) {
        let next = i + 1
        while (next < lengths.length && !lengths[next]) next++
        spread(at + i, at + next, starts[spoken]!, starts[spoken + lengths[i]!]!)
        spoken += lengths[i]!
        i = next
      }
    } else {
      spread(at, to, starts[spoken]!, starts[spoken + total]!)
      spoken += total
    }
    if (latin && tokens[n + 1]?.latin) spoken++ // the space between them
  }
  return out
}

export const spokenText = (tokens: Token[]) =>
  tokens.map(({ say, latin }, i) => say.join('') + (latin && tokens[i + 1]?.latin ? ' ' : '')).join('')
