import { MAX } from '../../../../src/desktop/narration/speech/semantic-speech-budget.ts'
import { spokenSeconds } from '../../../../src/shared/narration/speech-length.ts'
import type { ChatQuestion, QuestionKind } from './chat.ts'

// How to speak a script: its units are grouped by what they are about, each group with a manner that suits its words.

const MANNERS: [words: RegExp, emotion: string][] = [
  [/遗憾|难过|失去|再见/, '低沉克制，带一点惋惜'],
  [/恭喜|太好了|惊喜|开心|快来/, '轻快明亮，带着笑意'],
  [/注意|必须|不要|警惕|千万/, '沉稳坚定，强调重点'],
  [/？|\?|为什么|怎么|什么/, '好奇亲切，像在提问'],
  [/！|!/, '热情有力，语气上扬'],
]

const mannerOf = (text: string) => MANNERS.find(([words]) => words.test(text))?.[1] ?? '自然亲切，娓娓道来'

function group({ asked, system }: ChatQuestion) {
  const units = asked.units as { text: string }[]
  const longest = system.includes('13秒') ? MAX : 18 // seconds
  const segments: { end: number; emotion: string; strength: number }[] = []
  let text = ''
  units.forEach((unit, index) => {
    text += unit.text
    const next = units[index + 1]
    if (next && spokenSeconds(text + next.text, {}) <= longest) return
    segments.push({ end: index, emotion: mannerOf(text), strength: 0.55 })
    text = ''
  })
  return { segments }
}

export const speechPlanQuestion: QuestionKind = {
  recognises: ({ asked }) => Array.isArray(asked.units) && 'expression' in asked,
  answer: group,
}
