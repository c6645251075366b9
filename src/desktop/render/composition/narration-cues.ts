import { type AlignmentResult, type AlignmentUnit, isTimed } from '../../../shared/narration/alignment.ts'
import { inMilliseconds } from '../../../shared/seconds.ts'
import type { PlanCue } from '../../../shared/video/render-plan.ts'

// The sentences and half-sentences that a plan is tied to, from the moments at which a narration is spoken.

const SENTENCE_END = /[。！？!?]/
const MARKS = '，。！？!?；;：:、,.…—'
const SILENT = /[\p{P}\p{Z}\s]/gu

export function cuesFromAlignment(aligned: AlignmentResult, duration: number): PlanCue[] {
  if (aligned.timestamp_unit !== 'ms' || !Array.isArray(aligned.units)) throw new Error('字幕时间单位无效')
  // Recognised speech comes in phrases, aligned speech in single characters.
  const cues = ['recognize', 'script-projected-v1'].includes(aligned.method ?? '')
    ? unitCues(aligned.units)
    : groupedCues(aligned.units, marksOf(aligned.text ?? ''))
  return cues
    .map(cue => ({ ...cue, start: inMilliseconds(cue.start), end: inMilliseconds(Math.min(duration, cue.end)) }))
    .filter(({ start, end }) => end > start)
}

const unitCues = (units: AlignmentUnit[]): PlanCue[] =>
  units.map((unit, i) => {
    if (!isTimed(unit, units[i - 1]?.end ?? 0)) throw new Error('识别字幕时间无效')
    return { start: unit.start / 1000, end: unit.end / 1000, text: unit.text, sentenceIndex: i }
  })

/** The marks of a script by the number of spoken characters before them. */
function marksOf(script: string): Map<number, string> {
  const marks = new Map<number, string>()
  let spoken = 0
  for (const char of script) {
    if (MARKS.includes(char)) marks.set(spoken, (marks.get(spoken) ?? '') + char)
    else spoken += char.replace(SILENT, '').length
  }
  return marks
}

/** Joins characters until a sentence ends, or a cue is long enough to read or to look at. */
function groupedCues(units: AlignmentUnit[], marks: Map<number, string>): PlanCue[] {
  const cues: PlanCue[] = []
  let open: PlanCue | undefined
  let previousEnd = 0
  let sentenceIndex = 0
  let spoken = 0
  for (const unit of units) {
    if (!isTimed(unit, previousEnd - 0.1)) throw new Error('字幕对齐时间区间无效')
    previousEnd = unit.end
    if (!open) cues.push((open = { start: unit.start / 1000, end: 0, text: '', sentenceIndex }))
    const text = unit.text.replace(SILENT, '')
    spoken += text.length
    const mark = marks.get(spoken) ?? ''
    open.text += text + mark
    open.end = unit.end / 1000
    const ends = SENTENCE_END.test(mark)
    if (ends) sentenceIndex++
    if (ends || open.text.length >= 12 || open.end - open.start >= 3) open = undefined
  }
  return cues.filter(({ text }) => text)
}
