/** A voice of our own: a variant of the synthesiser's, and what is done with its sound. */
export interface Voice {
  name: string
  gender: 'female' | 'male'
  pitch: [number, number] // Hz, lowest and highest
  rate: number // the synthesiser's words a minute
  formants: string
  breath: number
  flutter?: number
  room: number // share of the room's echo
  gain: number // so that a minute of speech measures -17 LUFS
}

/** Formants as number, frequency, strength and width in per cent. */
const formants = (low: number, middle: number, high: number, width = 110) =>
  [
    [0, 100, 100, 110],
    [1, low, 100, width],
    [2, middle, 92, width],
    [3, middle, 82, width + 10],
    [4, high, 70, 130],
    [5, high, 62, 130],
    [6, high, 45, 140],
    [7, high, 35, 140],
    [8, high, 25, 140],
  ]
    .map(formant => `formant ${formant.join(' ')}`)
    .join('\n')

export type VoiceId = 'wenrou' | 'qingliang' | 'zhixing' | 'huoli' | 'chenwen' | 'yangguang' | 'cixing' | 'changzhe'

export const voices: Record<VoiceId, Voice> = {
  wenrou: {
    name: '温柔女声',
    gender: 'female',
    pitch: [176, 262],
    rate: 197,
    formants: formants(109, 114, 116, 125),
    breath: 5,
    room: 0.07,
    gain: 3.58,
  },
  qingliang: {
    name: '清亮女声',
    gender: 'female',
    pitch: [214, 330],
    rate: 217,
    formants: formants(113, 119, 122),
    breath: 2,
    room: 0.05,
    gain: 3.76,
  },
  zhixing: {
    name: '知性女声',
    gender: 'female',
    pitch: [162, 236],
    rate: 206,
    formants: formants(106, 110, 112),
    breath: 2,
    room: 0.06,
    gain: 4.09,
  },
  huoli: {
    name: '活力女声',
    gender: 'female',
    pitch: [236, 390],
    rate: 237,
    formants: formants(117, 122, 124),
    breath: 2,
    room: 0.045,
    gain: 3.63,
  },
  chenwen: {
    name: '沉稳男声',
    gender: 'male',
    pitch: [92, 138],
    rate: 199,
    formants: formants(97, 96, 96),
    breath: 1,
    room: 0.06,
    gain: 4.66,
  },
  yangguang: {
    name: '阳光男声',
    gender: 'male',
    pitch: [124, 196],
    rate: 220,
    formants: formants(101, 102, 102),
    breath: 1,
    room: 0.045,
    gain: 4.34,
  },
  cixing: {
    name: '磁性男声',
    gender: 'male',
    pitch: [78, 118],
    rate: 190,
    formants: formants(94, 92, 92, 120),
    breath: 4,
    room: 0.08,
    gain: 4.94,
  },
  changzhe: {
    name: '长者男声',
    gender: 'male',
    pitch: [104, 146],
    rate: 175,
    formants: formants(96, 98, 94, 125),
    breath: 6,
    flutter: 9,
    room: 0.08,
    gain: 4.38,
  },
}

/** How a feeling sounds: pitch and range in the synthesiser's steps, treble in dB, the rest as factors. */
export interface Manner {
  pitch: number
  range: number
  rate: number
  gain: number
  treble: number
  pause: number
}

const plain: Manner = { pitch: 0, range: 0, rate: 1, gain: 1, treble: 0, pause: 1 }
const manners: [RegExp, Manner][] = [
  [/开心|愉快|轻快|欢快|高兴|happy/, { pitch: 9, range: 24, rate: 1.07, gain: 1.06, treble: 1.5, pause: 0.85 }],
  [/惊喜|期待|兴奋|surprised/, { pitch: 14, range: 34, rate: 1.08, gain: 1.08, treble: 2, pause: 0.9 }],
  [/愤怒|生气|angry/, { pitch: 3, range: 26, rate: 1.09, gain: 1.25, treble: 3, pause: 0.8 }],
  [/伤感|低落|难过|遗憾|sad/, { pitch: -10, range: -24, rate: 0.86, gain: 0.82, treble: -4, pause: 1.45 }],
  [/温柔|关怀|安慰|轻声|warm/, { pitch: -2, range: -8, rate: 0.92, gain: 0.88, treble: -3, pause: 1.2 }],
  [/娓娓|故事|讲述|story/, { pitch: 0, range: 16, rate: 0.94, gain: 0.96, treble: -1, pause: 1.35 }],
  [/沉稳|专业|自信|professional/, { pitch: -5, range: 2, rate: 0.97, gain: 1.04, treble: 0, pause: 1.1 }],
  [/自然|放松|亲切|natural/, { pitch: 1, range: 8, rate: 1, gain: 1, treble: 0, pause: 1 }],
]
/** The strength at which a manner sounds as its row says. */
const USUAL = 0.55

/** The manner of a described feeling. */
export function manner(feeling: string, strength = USUAL): Manner {
  const full = manners.find(([words]) => words.test(feeling))?.[1] ?? plain
  const towards = (name: keyof Manner) => plain[name] + ((full[name] - plain[name]) * strength) / USUAL
  return {
    pitch: towards('pitch'),
    range: towards('range'),
    rate: towards('rate'),
    gain: towards('gain'),
    treble: towards('treble'),
    pause: towards('pause'),
  }
}
