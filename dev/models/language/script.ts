import type { QuestionKind } from './chat.ts'
import { GENERAL, SUBJECTS } from './script-texts.ts'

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
  const topic = topicOf(direction)
  const openings = subject?.openings ?? GENERAL.openings.map(opening => opening.replace('{主题}', topic))
  const closings = subject?.closings ?? GENERAL.closings
  const opening = openings[variant % openings.length]!
  const closing = closings[variant % closings.length]!
  const own = subject?.sentences ?? []
  const more = turned(GENERAL.sentences, (subject ? LOOSE : 0) + variant * 7)
  const body = [...(angle ? [`这一次，我们从${angle}说起。`] : []), ...own, ...more]
  const room = size(opening) + size(closing)
  return [opening, ...choose(body, min - room, max - room), closing].join('')
}

/** From here on the general sentences can follow a subject's own. */
const LOOSE = GENERAL.sentences.findIndex(sentence => sentence.startsWith('别把它当成任务'))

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

/** Takes sentences in their order until they have `min` characters together, leaving out what would pass `max`. */
function choose(sentences: string[], min: number, max: number): string[] {
  const sizes = sentences.map(size)
  const known = new Map<number, boolean>()
  const reachable = (at: number, sum: number): boolean => {
    if (sum >= min || at === sizes.length) return sum >= min && sum <= max
    const key = at * (max + 1) + sum
    if (!known.has(key)) known.set(key, reachable(at + 1, sum + sizes[at]!) || reachable(at + 1, sum))
    return known.get(key)!
  }
  let sum = 0
  return sentences.filter((_, at) => {
    if (sum >= min || !reachable(at + 1, sum + sizes[at]!)) return false
    sum += sizes[at]!
    return true
  })
}
