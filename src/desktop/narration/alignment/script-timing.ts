import type { AlignmentUnit } from '../../../shared/narration/alignment.ts'
import { LONGEST_SCRIPT } from '../../../shared/narration/speech-request.ts'

// Recognised speech differs from the script in homophones, digits and slips. The script is matched with it letter by
// letter and cut where the recognised sentences end, so the user reads his own words at the times they were heard.

interface Token {
  text: string
  at: number
}

const tokens = (text: string): Token[] =>
  [...text.matchAll(/[\p{L}\p{N}]/gu)].map(({ 0: letter, index }) => ({ text: letter.toLowerCase(), at: index }))

export function projectScript(text: string, units: AlignmentUnit[]): AlignmentUnit[] {
  const script = tokens(text)
  const heard = units.map(unit => tokens(unit.text))
  const recognised = heard.flat()
  if (!script.length || !recognised.length || script.length > LONGEST_SCRIPT || recognised.length > 6000)
    throw new Error('字幕原文或识别长度无效')
  const spokenBy = match(script, recognised)

  const pieces: AlignmentUnit[] = []
  let start = 0
  let count = 0
  units.forEach(({ start: from, end: to }, index) => {
    count += heard[index]!.length
    let end = index === units.length - 1 ? text.length : (script[spokenBy[count]!]?.at ?? text.length)
    while (end < text.length && /[A-Za-z]{2}/.test(text.slice(end - 1, end + 1))) end++
    end = Math.max(start, end)
    if (end > start) pieces.push({ text: text.slice(start, end), start: from, end: to })
    start = end
  })
  if (pieces.map(piece => piece.text).join('') !== text) throw new Error('字幕原文完整性校验失败')
  return pieces
}

const MATCH = 0
const DELETE = 1
const INSERT = 2

/** For every count of recognised tokens, how many script tokens were spoken by then: the shortest edit between both. */
function match(script: Token[], heard: Token[]): number[] {
  const width = heard.length + 1
  const steps = new Uint8Array((script.length + 1) * width).fill(INSERT, 0, width)
  let above = Uint16Array.from({ length: width }, (_, j) => j)
  let row = new Uint16Array(width)
  for (let i = 1; i <= script.length; i++) {
    row[0] = i
    steps[i * width] = DELETE
    for (let j = 1; j < width; j++) {
      const matched = above[j - 1]! + (script[i - 1]!.text === heard[j - 1]!.text ? 0 : 1)
      const deleted = above[j]! + 1
      const inserted = row[j - 1]! + 1
      const least = Math.min(matched, deleted, inserted)
      row[j] = least
      steps[i * width + j] = least === matched ? MATCH : least === deleted ? DELETE : INSERT
    }
    ;[above, row] = [row, above]
  }
  if (above[heard.length]! / Math.max(script.length, heard.length) > 0.65)
    throw new Error('配音与文案差异过大，无法可靠校准字幕，请核对配音')

  const spokenBy = new Array<number>(width).fill(0)
  let i = script.length
  let j = heard.length
  spokenBy[j] = i
  while (i > 0 || j > 0) {
    const step = steps[i * width + j]
    if (step !== INSERT) i--
    if (step !== DELETE) {
      j--
      spokenBy[j] = i
    }
  }
  return spokenBy
}
