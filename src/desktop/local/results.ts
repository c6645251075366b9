/*
 * Turns the raw file of a finished worker into the result that is handed on, with one finisher for
 * each kind of work. Speech is stretched to its pace and measured again, recognition is rewritten
 * as the service's JSON, and a talking video is only measured. Output that fails these checks is
 * refused with the code LOCAL_RESULT_UNCONFIRMED.
 */
import { copyFile, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AlignmentUnit } from '../../shared/narration/alignment.ts'
import { flushFiles, rename, replaceFile } from '../base/files.ts'
import { command, ffmpeg, probe } from '../base/media.ts'
import { projectScript } from '../narration/alignment/script-timing.ts'
import type { AsrJobRequest, RecognitionCues, TtsJobRequest, WorkerKind } from './types.ts'

// What a worker made becomes what the cloud's service would have answered.

interface Finished {
  file: string
  seconds?: number
}

const unconfirmed = (message: string) => Object.assign(new Error(message), { code: 'LOCAL_RESULT_UNCONFIRMED' })

export const finishers: Record<WorkerKind, (made: string, request: never) => Promise<Finished>> = {
  tts: finishSpeech,
  asr: finishRecognition,
  talk: async made => ({ file: made, seconds: await lengthOf(made, { video: true }) }),
}

/**
 * Sound is required in every case, a picture only if wanted, so a silent video is refused too.
 */
async function lengthOf(file: string, wanted: { video?: true } = {}): Promise<number> {
  const { audio, video, duration } = await probe(file)
  if (audio && duration > 0 && (video || !wanted.video)) return duration
  throw unconfirmed('本地音画结果未通过校验，未重复调用模型')
}

/** Gives the speech its pace. */
async function finishSpeech(made: string, { durationFactor, finalOutput }: TtsJobRequest): Promise<Finished> {
  const spoken = await lengthOf(made)
  const part = `${finalOutput}.postprocess.wav`
  // atempo takes a speed, the inverse of the length: a factor of 1.25 gives 0.8, and 10 seconds
  // become 12.5.
  if (durationFactor === 1) await copyFile(made, part)
  else await command(ffmpeg, ['-y', '-v', 'error', '-i', made, '-af', `atempo=${1 / durationFactor}`, part])
  // The new length may miss the wanted one by 0.2 seconds. The comparison is negated so that NaN
  // is refused as well.
  const { audio, duration } = await probe(part)
  if (!audio || !(Math.abs(duration - spoken * durationFactor) <= 0.2))
    throw unconfirmed('本地配音后处理校验未通过，原始音频已保留')
  // Only a checked file gets the final name; `made` is left in place.
  await rename(part, finalOutput)
  await flushFiles([finalOutput])
  return { file: finalOutput, seconds: duration }
}

async function finishRecognition(made: string, request: AsrJobRequest): Promise<Finished> {
  const answer = recognition(JSON.parse(await readFile(made, 'utf8')), request)
  const file = join(dirname(made), 'alignment.json')
  await replaceFile(file, JSON.stringify(answer))
  return { file }
}

/** What was heard, in the words of the cloud's service: a known script is laid on the times, else phrases are told. */
export function recognition({ cues }: RecognitionCues, { operation, text }: Pick<AsrJobRequest, 'operation' | 'text'>) {
  // A cue without length or words spoils the whole answer, while an empty list passes. NaN fails
  // the comparisons.
  const isCue = ({ start, end, text: said }: RecognitionCues['cues'][number]) =>
    start >= 0 && end > start && Number.isFinite(end) && !!said
  if (!Array.isArray(cues) || !cues.every(isCue)) throw unconfirmed('本地字幕识别结果无效，未重复调用模型')
  const milliseconds = (seconds: number) => Math.round(seconds * 1000)
  const units = cues.map(
    ({ start, end, text: said }): AlignmentUnit => ({
      start: milliseconds(start),
      end: milliseconds(end),
      text: said,
    }),
  )
  return operation === 'align'
    ? { timestamp_unit: 'ms', text, units: projectScript(text, units) }
    : { timestamp_unit: 'ms', results: [{ sentence_info: units }] }
}
