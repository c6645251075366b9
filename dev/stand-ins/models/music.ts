import { randomBytes } from 'node:crypto'
import { hash } from '../../../src/desktop/base/digest.ts'
import { compose, type Style } from '../../content/music/compose.ts'
import { RATE } from '../../content/music/instruments.ts'
import { master } from '../../content/music/master.ts'
import { mix } from '../../content/music/mix.ts'
import { styles } from '../../content/music/styles.ts'
import { jsonReply, type ModelFamily } from './family.ts'
import { Jobs, type Work } from './jobs.ts'

// Music: a piece composed after the words that describe it.

/** The first word that a description holds decides on the kind of piece. */
const kinds: [RegExp, Style][] = [
  [/国风|民族|古筝|古风|禅|茶/, styles['bamboo-shade']],
  [/爵士|咖啡|夜晚|慵懒/, styles['warm-evening']],
  [/电子|科技|专注|神秘|电影/, styles['steady-focus']],
  [/氛围|沉静|安静|冥想/, styles['quiet-water']],
  [/活力|愉悦|轻松|欢快|流行/, styles['bright-steps']],
]
const details: [RegExp, Partial<Style>][] = [
  [/吉他/, { chords: 'guitar' }],
  [/弦乐/, { bed: 'strings' }],
  [/合成器/, { lead: 'bells', chords: 'electricPiano' }],
  [/民族乐器|古筝/, { lead: 'zither' }],
  [/钢琴/, { lead: 'piano' }],
]
const paces: [RegExp, number][] = [
  [/舒缓|缓慢/, 0.88],
  [/轻快|快节奏/, 1.14],
]

const chosen = <T>(table: [RegExp, T][], prompt: string) => table.find(([words]) => words.test(prompt))?.[1]

export function styleFor(prompt: string): Style {
  const kind = chosen(kinds, prompt) ?? styles['morning-light']
  return { ...kind, ...chosen(details, prompt), tempo: kind.tempo * (chosen(paces, prompt) ?? 1) }
}

const ECHO = 4 // seconds in which the last chord rings out

interface MusicOrder {
  prompt: string
  duration: number
}

const play =
  ({ prompt, duration }: MusicOrder): Work =>
  async () => {
    const style = styleFor(prompt)
    const bars = Math.round(((duration - ECHO) * style.tempo) / 240)
    const tempo = (240 * bars) / (duration - ECHO)
    const { notes } = compose({ ...style, tempo }, bars, Number.parseInt(hash(prompt).slice(0, 6), 16), false)
    const sound = mix(notes, duration, false)
    const fade = RATE * 1.5
    for (const side of [sound.left, sound.right]) for (let i = 1; i < fade; i++) side[side.length - i]! *= i / fade
    return { content: await master(sound), facts: { audio_seconds: duration } }
  }

const jobs = new Jobs(1, play)
const TASKS = '/music/tasks'

export const musicModel: ModelFamily = {
  matches: path => path.startsWith(TASKS),

  answer({ method, path, body }) {
    if (method === 'POST') {
      const id = randomBytes(16).toString('hex')
      const accepted = jobs.accept(id, JSON.parse(body.toString()))
      return accepted.status === 200 ? jsonReply({ id, task_id: id }) : accepted
    }
    const [id = '', part] = path.slice(TASKS.length + 1).split('/')
    const job = part ? undefined : jobs.status(id)
    if (!job?.result) return jobs.answer(path.slice(TASKS.length + 1))
    const instrumental_processing = { output_sha256: job.result.sha256 }
    return jsonReply({ ...job, id, result: { ...job.result, instrumental_processing } })
  },
}
