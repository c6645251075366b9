// The displayed form of subtitle text: what is left when punctuation goes, with numbers still readable.

const DIGIT = /[0-9０-９]/
const KEPT_SYMBOLS = new Set('%％‰℃℉°±¥￥$€£')

/** What one character shows as, given its raw neighbours; one glyph each keeps script and timing in step. */
export function glyph(char: string, previous = '', next = ''): string {
  if (DIGIT.test(next)) {
    const afterDigit = DIGIT.test(previous)
    if (afterDigit && /[.．]/.test(char)) return '点'
    if (/[-−－]/.test(char)) return afterDigit ? '至' : '负'
    if (/[+＋]/.test(char)) return '正'
  }
  return /[\p{P}\p{S}]/u.test(char) && !KEPT_SYMBOLS.has(char) ? '' : char
}

export function cleanText(text: string): string {
  return [...text]
    .map((char, i, all) => glyph(char, all[i - 1], all[i + 1]))
    .join('')
    .replace(/\s+/g, ' ')
    .trim()
}
