import { type AlignmentResult, type AlignmentUnit, isTimed } from '../../../shared/narration/alignment.ts'
import { projectScript } from './script-timing.ts'

// The service can time a script that is purely Chinese. Anything else it can only hear, and what it heard is laid on
// the script.

const ALIGNABLE = /^[\p{Script=Han}\s，。！？、；：‘’“”「」『』（）()《》〈〉…—,.!?;:-]+$/u

export const methodFor = (text: string): 'align' | 'recognize' => (ALIGNABLE.test(text) ? 'align' : 'recognize')

/** What was asked of the service. `rawRecognition`: only a piece of the script was spoken, so it is projected later. */
export interface AlignmentQuestion {
  text: string
  method?: 'recognize'
  rawRecognition?: boolean
  duration?: number
}

interface AlignmentReply {
  timestamp_unit?: string
  text?: string
  units?: AlignmentUnit[]
  results?: { sentence_info?: AlignmentUnit[] }[]
}

export function normalize(reply: AlignmentReply, question: AlignmentQuestion): AlignmentResult {
  const aligned = read(reply, question)
  const { duration = Number.POSITIVE_INFINITY } = question
  if (!aligned.units.some(({ start }) => start < duration * 1000)) throw new Error('字幕对齐没有返回有效分句')
  return aligned
}

function read(reply: AlignmentReply, { text, method, rawRecognition }: AlignmentQuestion): AlignmentResult {
  if (reply.timestamp_unit !== 'ms') throw new Error('字幕时间单位无效')
  if (method !== 'recognize') {
    const { units } = reply
    const isWhole = Array.isArray(units) && reply.text === text
    if (!isWhole || !units.every((unit, i) => isTimed(unit, (units[i - 1]?.end ?? 0) - 0.1)))
      throw new Error('字幕对齐结果无效')
    return reply as AlignmentResult
  }
  const heard = sentences(reply)
  return rawRecognition
    ? { timestamp_unit: 'ms', text, units: heard, method: 'recognize' }
    : { timestamp_unit: 'ms', text, units: projectScript(text, heard), method: 'script-projected-v1' }
}

function sentences({ results = [] }: AlignmentReply): AlignmentUnit[] {
  const heard = results.flatMap(({ sentence_info = [] }) => sentence_info)
  if (!heard.length) throw new Error('语音识别没有返回带时间的字幕')
  let previous = 0
  return heard.map(({ start, end, text }) => {
    if (!isTimed({ start, end, text }, previous) || !text.trim()) throw new Error('识别字幕时间无效')
    previous = end
    return { start, end, text }
  })
}
