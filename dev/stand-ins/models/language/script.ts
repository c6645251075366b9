import type { QuestionKind } from './chat.ts'
import { GENERAL, parts, SUBJECTS, type Thought } from './script-texts.ts'

// Narration scripts: whole sentences on the asked subject, chosen so that their length is the asked one.

export const scriptQuestion: QuestionKind = {
  recognises: ({ asked }) => '创作描述' in asked && '正文字数' in asked,
  answer({ asked }) {
    const direction = String(asked.创作描述)
    const [min = 100, max = 120] = (String(asked.正文字数).match(/\d+/g) ?? []).map(Number)
    const batch = asked.批量创作 as { 当前条目: number; 本条角度: string } | undefined
    return writeScript({ direction, min, max, variant: (batch?.当前条目 ?? 1) - 1, angle: batch?.本条角度 })
  },
}

interface ScriptRequest {
  direction: string
  min: number
  max: number
  variant?: number
  angle?: string
}

export function writeScript({ direction, min, max, variant = 0, angle }: ScriptRequest): string {
  const subject = SUBJECTS.find(({ words }) => words.test(direction))
  const { openings, closings } = subject ?? GENERAL
  const opening = sentences(openings[variant % openings.length]!)
    .join('')
    .replace('{主题}', topicOf(direction))
  const closing = sentences(closings[variant % closings.length]!).join('')
  const intro = angle ? [`这一次，我们从${angle}说起。`] : []
  const own = subject?.thoughts.map(sentences) ?? []
  const more = subject?.more?.flatMap(sentences) ?? []
  const general = turned(GENERAL.thoughts, (subject ? LOOSE : 0) + variant * 3).flatMap(sentences)
  const room = size(opening) + size(closing)
  const wanted = [...intro, ...beginningsFirst(own), ...more]
  const chosen = choose(wanted, general, min - room, max - room)
  const body = [...intro, ...own.flat(), ...more, ...general].filter(sentence => chosen.has(sentence))
  return [opening, ...body, closing].join('')
}

const sentences = ({ says }: Thought) => says.map(said => parts(said)[0])

/** The first sentence of each thought, then the second of each, and so on. */
const beginningsFirst = (thoughts: string[][]): string[] =>
  Array.from({ length: Math.max(0, ...thoughts.map(({ length }) => length)) }, (_, depth) =>
    thoughts.flatMap(thought => thought[depth] ?? []),
  ).flat()

/** From here on the general thoughts can follow a subject's own. */
const LOOSE = GENERAL.thoughts.findIndex(({ heading }) => heading === '当成一点乐趣')

const size = (text: string) => [...text.replace(/\s/g, '')].length

const turned = <T>(list: T[], by: number) => [...list.slice(by % list.length), ...list.slice(0, by % list.length)]

/** What the description is about, as a phrase that fits behind "聊聊". */
function topicOf(direction: string): string {
  const clause = direction
    .replace(/^(请|帮我|帮忙)?(写|做|来)?(一[段篇条个])?/, '')
    .replace(/^(给|为|向|和|对)[^，。,]{1,10}?(讲讲|讲解|介绍|分享|聊聊|说说|讲)[，,]?/, '')
    .replace(/^(关于|有关|介绍|分享|讲讲|讲解|聊聊|说说)/, '')
    .split(/[，。；！？,.;!?\n]/)[0]!
    .replace(/的?(口播|文案|视频|脚本|内容)+$/, '')
    .trim()
  return clause && size(clause) <= 22 ? clause : '这个话题'
}

/** Takes what is wanted as long as it fits, and as much of the rest as is needed, so that the length is right. */
function choose(wanted: string[], rest: string[], min: number, max: number): Set<string> {
  const sentences = [...wanted, ...rest]
  const sizes = sentences.map(size)
  const known = new Map<number, boolean>()
  const reachable = (at: number, sum: number): boolean => {
    if (sum >= min || at === sizes.length) return sum >= min && sum <= max
    const key = at * (max + 1) + sum
    if (!known.has(key)) known.set(key, reachable(at + 1, sum + sizes[at]!) || reachable(at + 1, sum))
    return known.get(key)!
  }
  const chosen = new Set<string>()
  let sum = 0
  for (const [at, sentence] of sentences.entries()) {
    const fits = reachable(at + 1, sum + sizes[at]!)
    if (sum >= min && (!fits || at >= wanted.length)) break
    if (!fits) continue
    sum += sizes[at]!
    chosen.add(sentence)
  }
  return chosen
}
