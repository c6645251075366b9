import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { ratioValue } from '../../../shared/narration/talk-format.ts'
import { type HighTalkRatio, highTalkRatios } from '../../../shared/narration/talk-quality-plan.ts'
import { hashFile } from '../../base/digest.ts'
import { isThere, rename } from '../../base/files.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import type { HighRatio, HighRun, HighTalkSegment } from './high-talk.ts'

// What a segment is generated from. Each file is made once; its digest stands in the task before anything is sent, and a
// file that has changed since stops the task instead of changing a paid request. One that was lost is made again.

const LONGEST_SIDE = 2048

/** The presenter as a still picture in the ratio of the talk. */
export async function identity(run: HighRun): Promise<string> {
  const { engine, task, character, folder } = run
  const file = join(folder, 'identity.png')
  const [w, h] = task.highQualityRatio!.split(':').map(Number) as [number, number]
  const unit = Math.floor(LONGEST_SIDE / Math.max(w, h) / 2) * 2
  const size = `${w * unit}:${h * unit}`
  const frame = `scale=${size}:force_original_aspect_ratio=decrease,pad=${size}:(ow-iw)/2:(oh-ih)/2,setsar=1`
  const sha256 = await madeOnce(run, file, task.highQualityIdentity?.sha256, {
    make: () => picture(run, ['-i', engine.file(character.videoId), '-vf', frame], file, '人物参考图准备失败'),
    changed: '原人物参考图已变化，请保留原任务核对',
  })
  task.highQualityIdentity ??= { sha256, file }
  await engine.save()
  return file
}

/** How the segment before ended: the picture that the next one goes on from. */
export async function continuity(run: HighRun, previous: HighTalkSegment): Promise<string> {
  const file = join(run.folder, `continuity-${previous.index}.png`)
  const end = String(Math.max(0, previous.duration - 0.08)) // two frames before the cut
  const size = `scale=w='min(${LONGEST_SIDE},iw)':h='min(${LONGEST_SIDE},ih)':force_original_aspect_ratio=decrease`
  previous.continuityHash = await madeOnce(run, file, previous.continuityHash, {
    make() {
      const source = ['-ss', end, '-i', run.engine.file(previous.outputId), '-vf', size]
      return picture(run, source, file, '画面衔接参考准备失败')
    },
    changed: '原画面衔接参考已变化，请保留原任务',
  })
  await run.engine.save()
  return file
}

/** The segment's part of the narration, filled with silence to the least that the service takes. */
export async function segmentAudio(run: HighRun, segment: HighTalkSegment): Promise<string> {
  const { engine, speech, folder, still } = run
  const { index, start, duration, audioDuration } = segment
  const file = join(folder, `audio-${index}.wav`)
  segment.audioHash = await madeOnce(run, file, segment.audioHash, {
    async make() {
      const part = `${file}.part.wav`
      const cut = `aresample=24000,atrim=start=${start}:duration=${duration},asetpts=PTS-STARTPTS`
      const filled = `${cut},apad=whole_dur=${audioDuration},atrim=duration=${audioDuration}`
      const format = ['-af', filled, '-ar', '24000', '-ac', '1', '-c:a', 'pcm_s16le', part]
      await still(command(ffmpeg, ['-y', '-v', 'error', '-i', engine.file(speech.outputId), ...format]))
      const media = await still(probe(part))
      const exact = Math.abs(media.duration - audioDuration) <= 0.0001
      if (!media.audio || media.duration < 2 || media.duration > 15 || !exact) throw new Error('高质量配音分段校验失败')
      await rename(part, file)
      segment.audioSeconds = media.duration
    },
    changed: '原配音片段已变化，请保留原任务核对',
  })
  await engine.save()
  return file
}

/** Answers the digest of a file, which is made unless it is there. */
async function madeOnce(
  { engine, still }: HighRun,
  file: string,
  known: string | undefined,
  { make, changed }: { make(): Promise<void>; changed: string },
): Promise<string> {
  if (!known || !isThere(file)) await make()
  const sha256 = await still(hashFile(file))
  if (known && sha256 !== known) throw new Error(changed)
  engine.keep(file)
  return sha256
}

async function picture({ still }: HighRun, source: string[], file: string, complaint: string): Promise<void> {
  await still(command(ffmpeg, ['-y', '-v', 'error', ...source, '-frames:v', '1', '-update', '1', file]))
  if (!isThere(file) || (await stat(file)).size > 10 << 20) throw new Error(complaint)
}

/** The ratio to ask for: the wanted one, or that of the presenter's video when the service knows it. */
export function ratioFor(wanted: HighTalkRatio, { width, height }: { width: number; height: number }): HighRatio {
  if (wanted !== 'source') return wanted
  const ratio = highTalkRatios.find(
    (known): known is HighRatio => known !== 'source' && Math.abs(ratioValue(known) - width / height) < 0.015,
  )
  if (!ratio) throw new Error('出镜形象比例不适用于高质量口播，请选择视频比例')
  return ratio
}
