import { NUMBER, narrow, sayNumber, signs } from '../../../../src/shared/narration/spoken-numbers.ts'

/** How long a mark holds the voice, in ms at normal speed. */
const pauses: Record<string, number> = {
  '，': 190,
  ',': 190,
  '、': 110,
  '；': 280,
  ';': 280,
  '：': 230,
  ':': 230,
  '。': 400,
  '.': 400,
  '！': 400,
  '!': 400,
  '？': 420,
  '?': 420,
  '…': 260,
  '—': 140,
  '\n': 480,
}

/** Written characters from `at` to `to` and what is said for them: for each its own, or one text for all. */
export interface Token {
  at: number
  to: number
  say: string[]
  latin?: boolean
}

export interface Mark {
  at: number
  to: number
  pause: number
  sign: string
}

/** What is spoken in one breath, and the marks that follow it. */
export interface Breath {
  tokens: Token[]
  marks: Mark[]
}

function* tokens(text: string): Generator<Token | Mark> {
  const chars = [...text].map(narrow)
  for (let at = 0, to = 0; at < chars.length; at = to) {
    const c = chars[at]!
    const rest = chars.slice(at, at + 40).join('')
    const number = rest.match(NUMBER)
    const word = rest.match(/^[A-Za-z][A-Za-z']*/)
    if (number) {
      const [all, whole, part = '', percent] = number
      to = at + all.length
      yield { at, to, say: sayNumber(whole!, part, !!percent, rest.slice(all.length)) }
    } else if (word) {
      to = at + word[0].length
      yield { at, to, say: [word[0]], latin: true }
    } else {
      to = at + 1
      const next = chars[to] ?? ''
      const clock = /[:：]/.test(c) && /\d/.test(chars[at - 1] ?? '') && /\d/.test(next)
      const inWord = clock || (c === '.' && /[A-Za-z\d]/.test(next))
      const pause = pauses[c]
      if (pause && !inWord) yield { at, to, pause, sign: c }
      else yield { at, to, say: [/\p{Script=Han}/u.test(c) ? c : clock ? '点' : (signs[c] ?? '')] }
    }
  }
}

const LONGEST = 60 // spoken characters without a pause

/** How a text is read aloud. */
export function breaths(text: string): Breath[] {
  const out: Breath[] = []
  let now: Breath = { tokens: [], marks: [] }
  let length = 0
  const close = () => {
    if (now.tokens.length || now.marks.length) out.push(now)
    now = { tokens: [], marks: [] }
    length = 0
  }
  for (const token of tokens(text)) {
    if ('pause' in token) {
      now.marks.push(token)
      continue
    }
    const said = token.say.join('').length
    if ((now.marks.length && said) || length + said > LONGEST) close()
    if (now.marks.length) now.marks.push({ at: token.at, to: token.to, pause: 0, sign: '' })
    else now.tokens.push(token)
    length += said
  }
  close()
  return out
}
