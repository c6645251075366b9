import { dice } from '../presenters/drawing/brush.ts'
import type { Instrument } from './instruments.ts'
import type { Note } from './mix.ts'

/** Which chord on which step of the scale, one a bar; 0 is the home chord. */
type Progression = number[]

export interface Style {
  name: string
  tempo: number // beats a minute
  key: number // pitch of the home note
  scale: 'major' | 'minor' | 'pentatonic'
  progression: Progression
  lead: Instrument
  chords: Instrument
  /** How the chords are played. */
  figure: 'rolled' | 'held' | 'pulse' | 'offbeat'
  bed?: 'strings'
  bass: 'held' | 'walking' | 'pulse' | 'none'
  drums: 'none' | 'shaker' | 'brushes' | 'steps' | 'claps'
  /** Delay of every second eighth, as a share of it. */
  swing?: number
}

const scales = {
  major: [0, 2, 4, 5, 7, 9, 11],
  minor: [0, 2, 3, 5, 7, 8, 10],
  pentatonic: [0, 2, 4, 5, 7, 9, 11], // its chords; the melody leaves two notes out
}
const pitchOf = ({ key, scale }: Style, step: number) =>
  key + scales[scale][((step % 7) + 7) % 7]! + 12 * Math.floor(step / 7)

/** A chord of four notes in the middle of the keyboard, as near as possible to the one before it. */
function voicing(style: Style, root: number, before: number[]): number[] {
  const centre = before.length ? before.reduce((a, b) => a + b, 0) / before.length : style.key + 7
  const isMajor = pitchOf(style, root + 2) - pitchOf(style, root) === 4
  // A ninth sweetens a major chord and a seventh a minor one; neither rubs against a neighbour.
  return [0, 2, 4, isMajor ? 8 : 6].map(third => {
    let pitch = pitchOf(style, root + third)
    while (pitch < centre - 6) pitch += 12
    while (pitch > centre + 6) pitch -= 12
    return pitch
  })
}

/** A phrase of two bars: in eighths, when each note begins and how long it lasts, and its step of the scale. */
type Phrase = [begin: number, length: number, step: number][]

const questions: Phrase[] = [
  [
    [0, 3, 4],
    [3, 1, 5],
    [4, 4, 7],
    [10, 2, 5],
    [12, 4, 4],
  ],
  [
    [0, 2, 2],
    [2, 2, 4],
    [4, 3, 5],
    [7, 1, 4],
    [8, 6, 7],
  ],
  [
    [2, 2, 4],
    [4, 2, 5],
    [6, 2, 7],
    [8, 4, 8],
    [12, 2, 7],
    [14, 2, 5],
  ],
  [
    [0, 6, 4],
    [6, 2, 2],
    [8, 3, 4],
    [11, 1, 5],
    [12, 4, 5],
  ],
]
const halfAnswers: Phrase[] = [
  [
    [0, 3, 7],
    [3, 1, 5],
    [4, 4, 4],
    [10, 2, 2],
    [12, 4, 1],
  ],
  [
    [2, 2, 5],
    [4, 2, 4],
    [6, 2, 2],
    [8, 6, 1],
  ],
]
const fullAnswers: Phrase[] = [
  [
    [0, 2, 5],
    [2, 2, 4],
    [4, 3, 2],
    [7, 1, 1],
    [8, 6, 0],
  ],
  [
    [0, 4, 4],
    [4, 2, 2],
    [6, 2, 1],
    [8, 6, 0],
  ],
]

/** The nearest step that belongs to a chord, in the direction of the melody: where all but short notes stay. */
const settled = (step: number, root: number, direction: number) =>
  [step, step + direction, step - direction].find(near => [0, 2, 4].includes((((near - root) % 7) + 7) % 7))!

interface Beat {
  at(bar: number, eighth: number): number
  eighth: number // seconds
}

/**
 * Writes a piece of so many bars. It opens with the chords alone, the melody comes in phrases of two bars that answer
 * one another, and the last bars grow quiet again. A piece that isn't a loop closes with the home chord.
 */
export function compose(style: Style, bars: number, seed: number, loop = true): { notes: Note[]; seconds: number } {
  const eighth = 30 / style.tempo
  const swing = (style.swing ?? 0) * eighth
  const beat: Beat = { eighth, at: (bar, step) => (bar * 8 + step) * eighth + (step % 2 === 1 ? swing : 0) }
  const notes: Note[] = []
  const next = dice(seed)
  const intro = bars < 16 ? 2 : 4
  let chord: number[] = []
  for (let bar = 0; bar < bars; bar++) {
    const root = style.progression[bar % style.progression.length]!
    chord = voicing(style, root, chord)
    const full = bar >= intro && bar < bars - 2
    const played = { beat, bar, full }
    notes.push(...accompany(style, chord, played))
    if (style.bass !== 'none') notes.push(...bassLine(style, root, played))
    if (bar >= intro) notes.push(...drums(style, played))
  }
  notes.push(...melody(style, intro, bars, beat, next))
  if (!loop)
    for (const [i, pitch] of voicing(style, 0, chord)
      .sort((a, b) => a - b)
      .entries())
      notes.push({ instrument: style.chords, at: beat.at(bars, 0) + i * 0.05, seconds: 4, pitch, force: 0.5 })
  const human = dice(seed + 1)
  for (const note of notes) {
    note.at = Math.max(0, note.at + (human() - 0.5) * 0.008)
    note.force *= 0.92 + 0.16 * human()
  }
  return { notes, seconds: bars * 8 * eighth }
}

interface Bar {
  beat: Beat
  bar: number
  full: boolean
}

function accompany(style: Style, chord: number[], { beat, bar, full }: Bar): Note[] {
  const { eighth } = beat
  const low = [...chord].sort((a, b) => a - b)
  const play = (pitch: number, step: number, length: number, force: number, instrument = style.chords): Note => ({
    instrument,
    at: beat.at(bar, step),
    seconds: length * eighth,
    pitch,
    force,
  })
  const notes: Note[] = style.bed ? low.slice(0, 3).map(pitch => play(pitch, 0, 8, 0.5, style.bed)) : []
  const force = full ? 0.5 : 0.56 // alone, the chords carry the piece
  if (style.figure === 'rolled') {
    const order = [0, 1, 2, 3, 2, 1, 2, 1]
    notes.push(...order.map((i, step) => play(low[i]!, step, 8 - step, force * (step % 4 === 0 ? 1 : 0.78))))
  } else if (style.figure === 'held') {
    notes.push(...low.map((pitch, i) => ({ ...play(pitch, 0, 7, force), at: beat.at(bar, 0) + i * 0.022 })))
    notes.push(...low.slice(1).map(pitch => play(pitch, 5, 3, force * 0.7)))
  } else if (style.figure === 'pulse') {
    const order = [0, 2, 1, 3, 2, 0, 3, 1]
    notes.push(...order.map((i, step) => play(low[i]! + 12, step, 1, force * (step % 2 ? 0.66 : 0.95))))
  } else {
    for (const step of [1, 3, 5, 7]) notes.push(...low.slice(0, 3).map(pitch => play(pitch, step, 1, force * 0.8)))
  }
  return notes
}

function bassLine(style: Style, root: number, { beat, bar, full }: Bar): Note[] {
  const home = pitchOf(style, root) - 24
  const pitch = home < 33 ? home + 12 : home
  const fifth = pitchOf(style, root + 4) - pitchOf(style, root) + pitch
  const play = (pitch: number, step: number, length: number, force: number): Note => ({
    instrument: 'bass',
    at: beat.at(bar, step),
    seconds: length * beat.eighth,
    pitch,
    force,
  })
  if (style.bass === 'held' || (style.bass === 'walking' && !full)) return [play(pitch, 0, 7, 0.62)]
  if (style.bass === 'pulse') return [0, 2, 4, 6].map(step => play(pitch, step, 1.6, step ? 0.5 : 0.64))
  return [play(pitch, 0, 3, 0.66), play(pitch, 3, 1, 0.46), play(fifth, 4, 3, 0.56), play(fifth, 7, 1, 0.44)]
}

/** What is struck on which eighths of a bar, and how hard. */
const patterns: Record<Style['drums'], [Instrument, number[], number][]> = {
  none: [],
  shaker: [
    ['shaker', [0, 2, 4, 6], 0.5],
    ['shaker', [1, 3, 5, 7], 0.8],
  ],
  brushes: [
    ['kick', [0, 5], 0.55],
    ['brush', [2, 6], 0.7],
    ['hat', [0, 2, 3, 4, 6, 7], 0.5],
  ],
  steps: [
    ['kick', [0, 4], 0.6],
    ['rim', [2, 6], 0.5],
    ['hat', [1, 3, 5, 7], 0.55],
  ],
  claps: [
    ['kick', [0, 3, 4], 0.62],
    ['clap', [2, 6], 0.6],
    ['shaker', [0, 1, 2, 3, 4, 5, 6, 7], 0.55],
  ],
}

const drums = (style: Style, { beat, bar, full }: Bar): Note[] =>
  patterns[style.drums]
    .filter((_, i) => full || i !== 0)
    .flatMap(([instrument, steps, force]) =>
      steps.map(step => ({ instrument, at: beat.at(bar, step), seconds: 0.1, pitch: 60, force })),
    )

/** Themes of eight bars: a question, half an answer, the question again and the whole answer. */
function melody(style: Style, intro: number, bars: number, beat: Beat, next: () => number): Note[] {
  const notes: Note[] = []
  const pick = (phrases: Phrase[]) => phrases[Math.floor(next() * phrases.length)]!
  const first = pick(questions)
  const second = pick(questions.filter(question => question !== first))
  for (let start = intro; start < bars - 3; start += 8) {
    const question = start % 16 === intro ? first : second
    for (const [n, phrase] of [question, pick(halfAnswers), question, pick(fullAnswers)].entries()) {
      const bar = start + n * 2
      if (bar > bars - 4) break
      let before = phrase[0]![2] - 1
      for (const [begin, length, wanted] of phrase) {
        const root = style.progression[(bar + (begin >> 3)) % style.progression.length]!
        const step = length > 1 ? settled(wanted, root, wanted < before ? -1 : 1) : wanted
        before = step
        notes.push({
          instrument: style.lead,
          at: beat.at(bar + (begin >> 3), begin % 8),
          seconds: (length + 0.6) * beat.eighth,
          pitch: pitchOf(style, step) + 12,
          force: 0.56 + (begin % 4 === 0 ? 0.1 : 0),
        })
      }
    }
  }
  return notes
}
