import { writeFile } from 'node:fs/promises'
import type { AsrJobRequest, RecognitionCues } from '../types.ts'
import { type Ear, type Heard, hear, loadEar } from './hearing.ts'
import { worker } from './worker.ts'

const [PAUSE, LONGEST] = [0.3, 24] // seconds between phrases, characters of one

/** What has no script is told in phrases. */
function phrases(heard: Heard[]): Heard[] {
  const out: Heard[] = []
  let open: Heard | undefined
  for (const [i, { text, start, end }] of heard.entries()) {
    if (!open) out.push((open = { text: '', start, end }))
    open.text += text
    open.end = end
    const next = heard[i + 1]
    if (/[，。！？,.!?]/.test(text) || (next && next.start - end > PAUSE) || open.text.length >= LONGEST)
      open = undefined
  }
  return out
}

await worker<Ear, AsrJobRequest>('asr', {
  load: ({ ear }) => loadEar(ear!),
  async make(ear, { input, operation }, file) {
    const heard = await hear(ear, input)
    const cues = operation === 'align' ? heard : phrases(heard)
    await writeFile(file, JSON.stringify({ cues } satisfies RecognitionCues))
  },
})
