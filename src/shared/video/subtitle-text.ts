// The displayed form of subtitle text: what is left when punctuation goes, with figures, words and keys still readable.

import { narrow } from '../narration/spoken-numbers.ts'

const SIGN = /[\p{P}\p{S}]/u
/** What is invisible, or only colours the sign before it, as in ❤️ and 1️⃣. */
const UNSEEN = /\p{Cf}|\ufe0f|\u20e3/u
/** The units that are signs, as in 60㎡. */
export const UNIT_SIGNS = '%％‰℃℉°㎀-㏟'
const KEPT = new RegExp(`[${UNIT_SIGNS}¥￥$€£±≈≤≥]`)
/** What holds a figure or a Latin word together: 1/2, 9:00, Wi-Fi, C#. */
const JOINT = /[-−－–—~～/／.．'’&_@#+＋×÷*=＝<>≤≥≈^]/
const COLON = /[:：]/
const PAUSE = /[，,、；;：:()（）]/
/** What holds any two words together: 周一-周五, 男/女, 1斤=500克; 10万+ has nothing behind it. Before a figure a minus is 负. */
const JOINS = new RegExp(`^(?:[+＋]|[–~～/／&<>＜＞=＝≠×÷→] ?[\\p{L}\\p{N}\\p{Sc}${UNIT_SIGNS}]|[-−－] ?\\p{L})`, 'u')
const JOINED = new RegExp(`[\\p{L}\\p{N}\\p{Pe}\\p{Pf}${UNIT_SIGNS}][+＋]* ?$`, 'u') // C++17
/** What belongs to the letter behind it: ¥139 is one word. */
export const LEADS = /[\p{Sc}\p{Ps}\p{Pi}±≤≥]/u

/** A text without its signs and gaps. */
export const lettersOf = (text: string): string => text.replace(/[\p{P}\p{S}\s]/gu, '')

/** What one character shows as, given the text on both sides of it; one glyph each keeps script and timing in step. */
function glyph(char: string, before: string, after: string): string {
  if (UNSEEN.test(char)) return ''
  if (!SIGN.test(char) || KEPT.test(char)) return char
  const between = /[-−－–—~～]/.test(char) && betweenAmounts(char, before, after)
  if (between) return between
  if (JOINS.test(char + after) && JOINED.test(before)) return char
  const [left] = /\d+$/.exec(before) ?? []
  const [right] = /^\d+/.exec(after) ?? []
  if (left && right) {
    if (char === ',' && right.length === 3) return '' // 1,299
    // The parts of a date, of a telephone number or of a version are no amounts.
    const isOneOfMore = before.at(-1 - left.length) === char || after[right.length] === char
    if (/[.．]/.test(char) && !isOneOfMore) return '点'
    const isName = /[a-z]\d+$/i.test(before) // i5-13400
    const isTime = /\d[:：]\d\d$/.test(before) // 9:30-18:00
    const isSpan = isTime || isRange(ENDS_IN_FIGURE.exec(before)![0], BEGINS_WITH_FIGURE.exec(after)![0])
    if (/[-−－]/.test(char) && !isOneOfMore && !isName && isSpan) return '至'
    if (COLON.test(char)) return char
  }
  const follows = /[\da-z]$/i.test(before)
  if (right && !follows) {
    if (/[-−－]/.test(char)) return '负'
    if (/[+＋]/.test(char)) return '正'
  }
  if (isKey(char, before) || isEnd(char, before)) return char
  if (!follows || !/^[\da-z]/i.test(after)) return ''
  return JOINT.test(char) ? char : PAUSE.test(char) ? ' ' : ''
}

const FIGURE = String.raw`\d[\d.]*(?:,\d{3})*` // 39.9, 8,000
const ENDS_IN_FIGURE = new RegExp(`${FIGURE}$`)
const BEGINS_WITH_FIGURE = new RegExp(`^${FIGURE}`)

/** 3-5, 3.9-6.1 and 8,000-10,000, but neither a result of 3-1 nor 6234-5678901 and 010-6234 5678. */
function isRange(from: string, to: string): boolean {
  const [least, most] = [from, to].map(figure => figure.replaceAll(',', ''))
  return Number(least) < Number(most) && most!.length < 7 && !/^0\d/.test(from)
}

const AMOUNT = new RegExp(`(${FIGURE})([${UNIT_SIGNS}]|\\p{Script=Han}{1,2})?$`, 'u')
const LED_AMOUNT = new RegExp(`^([¥￥$€£]?)(${FIGURE})(.*)`, 's')

/** 5%-10%, 5元-10元, ¥5-¥10: after an amount with its unit comes no 负. 1月-20度 is no range either, and stays as written. */
function betweenAmounts(char: string, before: string, after: string): string | undefined {
  const [, from, unit = ''] = AMOUNT.exec(before) ?? []
  const [, sign, to, rest] = LED_AMOUNT.exec(after) ?? []
  if (!from || !to || !(unit || sign)) return
  return isRange(from, to) && rest!.startsWith(unit) ? '至' : char
}

const isKey = (char: string, before: string): boolean => /[!-~]/.test(char) && /[a-z]\+$/i.test(before) // Ctrl+;

const isEnd = (char: string, before: string): boolean => /[+＋#]/.test(char) && /[\da-z][+＋]*$/i.test(before) // C++, 100+

/** The displayed form of each character of a text. What stands beside wide figures reads as beside others. */
export function glyphs(text: string): string[] {
  const plain = text.replace(/[０-９]/g, narrow)
  let at = 0
  return [...text].map(char => glyph(char, plain.slice(0, at), plain.slice((at += char.length))))
}

export const cleanText = (text: string): string => glyphs(text).join('').replace(/\s+/g, ' ').trim()
