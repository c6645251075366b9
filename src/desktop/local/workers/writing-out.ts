import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { NUMBER, narrow, sayNumber, signs } from '../../../shared/narration/spoken-numbers.ts'

// The voice silently leaves out whatever its lexicon lacks, digits above all.

/** The text with its numbers and signs as words. */
function writtenOut(text: string): string {
  const plain = [...text].map(narrow).join('')
  let out = ''
  for (let at = 0; at < plain.length; ) {
    const rest = plain.slice(at)
    const number = /[A-Za-z]\d*$/.test(out) ? null : rest.match(NUMBER) // "B2" is a name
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

/** Names that no lexicon has are said by their parts, like iPhone15, and short ones by their letters, like MP3. */
const spelled = (text: string, lexicon: Lexicon): string =>
  text.replace(/[A-Za-z\d]+/g, name => {
    if (isKnown(name, lexicon)) return name
    const parts = name.match(/[A-Z]+(?![a-z])|[A-Z]?[a-z]+|\d+/g)!
    const said = parts.flatMap(part => {
      if (/\d/.test(part)) return sayDigits(part)
      return isKnown(part, lexicon) || !/^[A-Z]{1,5}$/.test(part) ? part : [...part]
    })
    return unspoken(said.join(' '), lexicon).length ? name : said.join(' ')
  })

const sayDigits = (digits: string): string =>
  (/^[1-9]\d$/.test(digits) ? [digits] : [...digits]).flatMap(one => sayNumber(one, '', false, '')).join('')

/** What of a text has no entry in the voice's lexicon. */
function unspoken(text: string, lexicon: Lexicon): string[] {
  const words = text.match(/\p{Script=Han}|[\p{L}\p{N}'’]+?(?=\p{Script=Han}|[^\p{L}\p{N}'’]|$)|\p{Sc}/gu) ?? []
  return [...new Set(words.filter(word => !isKnown(word, lexicon)))]
}

let read: { file: string; changed: number; lexicon: Lexicon } | undefined

function lexiconOf(voice: string): Lexicon {
  const file = join(voice, 'lexicon.txt')
  const changed = statSync(file).mtimeMs
  if (read?.file !== file || read.changed !== changed) {
    const entries = readFileSync(file, 'utf8').split('\n')
    read = { file, changed, lexicon: new Set(entries.map(entry => entry.split(/\s/, 1)[0]!)) }
  }
  return read.lexicon
}

/** A text as a voice can speak all of it. */
export function speakable(text: string, voice: string): string {
  const lexicon = lexiconOf(voice)
  const spoken = spelled(writtenOut(text), lexicon)
  const missing = unspoken(spoken, lexicon)
  if (!missing.length) return spoken
  const named = missing.slice(0, 5).join('”“')
  throw new Error(`本机配音读不出“${named}”${missing.length > 5 ? '等内容' : ''}，请改写后再生成配音`)
}
