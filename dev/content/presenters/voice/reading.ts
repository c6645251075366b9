const digits = [...'零一二三四五六七八九']
const measures = /^[个只位条件次种天张本块元倍步点台份页句遍家杯小分周岁]/u
const signs: Record<string, string> = {
  '℃': '摄氏度',
  '+': '加',
  '=': '等于',
  '&': '和',
  '×': '乘',
  '÷': '除以',
  '°': '度',
  '～': '到',
}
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

/** What each digit of a whole number is spoken as: 2024 is 两千, 零, 二十, 四. */
function wholeNumber(text: string): string[] {
  if (text.length > 12 || (text.length > 1 && text[0] === '0')) return [...text].map(d => digits[Number(d)]!)
  const last = text.length - 1
  let zero = false
  let spoken = false
  return [...text].map((d, i) => {
    const place = last - i
    const unit = ['', '十', '百', '千'][place % 4]!
    const closesGroup = place % 4 === 0 && place > 0 && /[1-9]/.test(text.slice(Math.max(0, i - 3), i + 1))
    const group = !closesGroup ? '' : place === 4 ? '万' : '亿'
    if (d === '0') {
      zero = true
      return (last === 0 ? '零' : '') + group
    }
    const pair = d === '2' && (/[百千]/.test(unit) || (i === 0 && group))
    const digit = pair ? '两' : d === '1' && unit === '十' && !spoken ? '' : digits[Number(d)]!
    const said = (zero && spoken ? '零' : '') + digit + unit + group
    zero = false
    spoken = true
    return said
  })
}

function sayNumber(whole: string, part: string, percent: boolean, after: string): string[] {
  const oneByOne = !part && ((whole.length === 4 && after.startsWith('年')) || /^1[3-9]\d{9}$/.test(whole))
  const say = oneByOne ? [...whole].map(d => digits[Number(d)]!) : wholeNumber(whole.replaceAll(',', ''))
  for (let i = 0; i < whole.length; i++) if (whole[i] === ',') say.splice(i, 0, '')
  if (whole === '2' && !part && measures.test(after)) return ['两']
  if (part) say.push('点', ...[...part.slice(1)].map(d => digits[Number(d)]!))
  return percent ? [`百分之${say.join('')}`] : say
}

const narrow = (c: string) => (/[０-９Ａ-Ｚａ-ｚ％]/.test(c) ? String.fromCharCode(c.charCodeAt(0) - 0xfee0) : c)

function* tokens(text: string): Generator<Token | Mark> {
  const chars = [...text].map(narrow)
  for (let at = 0, to = 0; at < chars.length; at = to) {
    const c = chars[at]!
    const rest = chars.slice(at, at + 40).join('')
    const number = rest.match(/^(\d{1,3}(?:,\d{3})+(?!\d)|\d+)(\.\d+)?(%)?/)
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
