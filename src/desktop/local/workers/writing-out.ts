import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { NUMBER, narrow, sayNumber, signs } from '../../../shared/narration/spoken-numbers.ts'

// The voice silently leaves out whatever its lexicon lacks, digits above all.

/** The text with its numbers and signs as words. */
function writtenOut(text: string): string {
  const plain = [...text].map(narrow).join('')
  let out = ''
  for (let at = 0; at < plain.length; ) {
    const rest = plain.slice(at)
    const number = /[A-Za-z]$/.test(out) ? null : rest.match(NUMBER) // "B2" is a name
    const [all, whole = '', part = '', percent] = number ?? [[...rest][0]!]
    const after = out.endsWith('第') ? '' : rest.slice(all.length) // 第二天, but 两天
    const isClock = /^[:：]$/.test(all) && /\d$/.test(plain.slice(0, at)) && /^\d/.test(rest.slice(1))
    out += number ? sayNumber(whole, part, !!percent, after).join('') : isClock ? '点' : (signs[all] ?? all)
    at += all.length
  }
  return out
}

type Lexicon = ReadonlySet<string>

const isKnown = (word: string, lexicon: Lexicon) => lexicon.has(word) || lexicon.has(word.toLowerCase())

/** Short names that no lexicon has, like MP3, are said letter by letter. */
const spelled = (text: string, lexicon: Lexicon): string =>
  text.replace(/(?<![A-Za-z\d])[A-Z\d]{1,5}(?![A-Za-z\d])/g, word => {
    if (isKnown(word, lexicon)) return word
    const said = [...word].map(sign => (/\d/.test(sign) ? sayNumber(sign, '', false, '')[0]! : sign))
    return said.every(sign => isKnown(sign, lexicon)) ? said.join(' ') : word
  })

/** What of a text has no entry in the voice's lexicon. */
function unspoken(text: string, lexicon: Lexicon): string[] {
  const words = text.match(/\p{Script=Han}|[\p{L}\p{N}'’]+?(?=\p{Script=Han}|[^\p{L}\p{N}'’]|$)|\p{Sc}/gu) ?? []
  return [...new Set(words.filter(word => !isKnown(word, lexicon)))]
}

/** A text as a voice can speak all of it. */
export async function speakable(text: string, voice: string): Promise<string> {
  const entries = (await readFile(join(voice, 'lexicon.txt'), 'utf8')).split('\n')
  const lexicon = new Set(entries.map(entry => entry.split(/\s/, 1)[0]!))
  const spoken = spelled(writtenOut(text), lexicon)
  const missing = unspoken(spoken, lexicon)
  if (!missing.length) return spoken
  const named = missing.slice(0, 5).join('”“')
  throw new Error(`本机配音读不出“${named}”${missing.length > 5 ? '等内容' : ''}，请改写后再生成配音`)
}
