import type { AlignmentResult, AlignmentUnit } from '../../../shared/narration/alignment.ts'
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
}

interface AlignmentReply {
  timestamp_unit?: string
  text?: string
  units?: AlignmentUnit[]
  results?: { sentence_info?: AlignmentUnit[] }[]
}

export function normalize(reply: AlignmentReply, { text, method, rawRecognition }: AlignmentQuestion): AlignmentResult {
  if (reply.timestamp_unit !== 'ms') throw new Error('字幕时间单位无效')
  if (method !== 'recognize') {
    if (!Array.isArray(reply.units) || reply.text !== text) throw new Error('字幕对齐结果无效')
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
    const timed = Number.isFinite(start) && Number.isFinite(end) && start >= previous && end > start
    if (typeof text !== 'string' || !text.trim() || !timed) throw new Error('识别字幕时间无效')
    previous = end
    return { start, end, text }
  })
}
