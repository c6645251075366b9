import { writeFile } from 'node:fs/promises'
import { PAUSE } from '../../shared/video/line-breaks.ts'
import { withPauses } from '../../shared/video/pauses.ts'
import type { RenderPlan } from '../../shared/video/render-plan.ts'
import { readVideo } from './checks/quality.ts'

/** Writes the cover and the subtitle files of a finished video beside it: `base` is its name without an ending. */
export async function artifacts(
  file: string,
  base: string,
  { duration, cues, subtitleCues }: Pick<RenderPlan, 'duration' | 'cues' | 'subtitleCues'>,
): Promise<{ cover: string; srt: string; vtt: string }> {
  const cover = `${base}.jpg`
  const at = String(Math.min(0.7, duration / 2))
  await readVideo(['-y', '-v', 'error', '-ss', at, '-i', file, '-frames:v', '1', cover])
  const drawn = subtitleCues ? withPauses(subtitleCues, cues) : cues // 9.9 is kept as 9点9
  const written = { cover, srt: `${base}.srt`, vtt: `${base}.vtt` }
  await writeFile(written.srt, subtitles(drawn, 'srt'))
  await writeFile(written.vtt, subtitles(drawn, 'vtt'))
  return written
}

interface TimedText {
  start: number
  end: number
  text: string
}

export function subtitles(cues: TimedText[], format: 'srt' | 'vtt' = 'srt'): string {
  const separator = format === 'srt' ? ',' : '.'
  const blocks = cues.map(({ start, end, text }, i) => {
    const times = `${clock(start, separator)} --> ${clock(end, separator)}`
    return `${format === 'srt' ? `${i + 1}\n` : ''}${times}\n${text.replaceAll('\r', '').replaceAll(PAUSE, ' ')}`
  })
  return `${format === 'vtt' ? 'WEBVTT\n\n' : ''}${blocks.join('\n\n')}\n`
}

export function clock(seconds: number, separator: ',' | '.' = ','): string {
  const ms = Math.round(seconds * 1000)
  const part = (value: number, digits = 2) => String(value).padStart(digits, '0')
  const whole = [Math.floor(ms / 3_600_000), Math.floor(ms / 60_000) % 60, Math.floor(ms / 1000) % 60]
  return `${whole.map(value => part(value)).join(':')}${separator}${part(ms % 1000, 3)}`
}
