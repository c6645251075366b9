import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { ratioValue } from '../../../shared/narration/talk-format.ts'
import { type HighTalkRatio, highTalkRatios } from '../../../shared/narration/talk-quality-plan.ts'
import { hashFile } from '../../base/digest.ts'
import { rename } from '../../base/files.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import type { HighRatio, HighRun, HighTalkSegment } from './high-talk.ts'

// What a segment is generated from. Each file is made once; its digest stands in the task before anything is sent, and a
// file that has changed since stops the task instead of changing a paid request.

const LONGEST_SIDE = 2048

/** The presenter as a still picture in the ratio of the talk. */
export async function identity(run: HighRun): Promise<string> {
  const { engine, task, character, folder } = run
  const file = join(folder, 'identity.png')
  if (task.highQualityIdentity) {
    await assertSame(run, file, task.highQualityIdentity.sha256, '原人物参考图已变化，请保留原任务核对')
    return file
  }
  const [w, h] = task.highQualityRatio!.split(':').map(Number) as [number, number]
  const unit = Math.floor(LONGEST_SIDE / Math.max(w, h) / 2) * 2
  const size = `${w * unit}:${h * unit}`
  const frame = `scale=${size}:force_original_aspect_ratio=decrease,pad=${size}:(ow-iw)/2:(oh-ih)/2,setsar=1`
  const sha256 = await picture(run, ['-i', engine.file(character.videoId), '-vf', frame], file, '人物参考图准备失败')
  task.highQualityIdentity = { sha256, file }
  await engine.save()
  return file
}

/** How the segment before ended: the picture that the next one goes on from. */
export async function continuity(run: HighRun, previous: HighTalkSegment): Promise<string> {
  const file = join(run.folder, `continuity-${previous.index}.png`)
  if (previous.continuityHash) {
    await assertSame(run, file, previous.continuityHash, '原画面衔接参考已变化，请保留原任务')
    return file
  }
  const end = String(Math.max(0, previous.duration - 0.08)) // two frames before the cut
  const size = `scale=w='min(${LONGEST_SIDE},iw)':h='min(${LONGEST_SIDE},ih)':force_original_aspect_ratio=decrease`
  const source = ['-ss', end, '-i', run.engine.file(previous.outputId), '-vf', size]
  previous.continuityHash = await picture(run, source, file, '画面衔接参考准备失败')
  await run.engine.save()
  return file
}

/** The segment's part of the narration, filled with silence to the least that the service takes. */
export async function segmentAudio(run: HighRun, segment: HighTalkSegment): Promise<string> {
  const { engine, speech, folder, still } = run
  const { index, start, duration, audioDuration } = segment
  const file = join(folder, `audio-${index}.wav`)
  if (segment.audioHash) {
    await assertSame(run, file, segment.audioHash, '原配音片段已变化，请保留原任务核对')
    return file
  }
  const part = `${file}.part.wav`
  const cut = `aresample=24000,atrim=start=${start}:duration=${duration},asetpts=PTS-STARTPTS`
  const filled = `${cut},apad=whole_dur=${audioDuration},atrim=duration=${audioDuration}`
  const format = ['-af', filled, '-ar', '24000', '-ac', '1', '-c:a', 'pcm_s16le', part]
  await still(command(ffmpeg, ['-y', '-v', 'error', '-i', engine.file(speech.outputId), ...format]))
  const media = await still(probe(part))
  const exact = Math.abs(media.duration - audioDuration) <= 0.0001
  if (!media.audio || media.duration < 2 || media.duration > 15 || !exact) throw new Error('高质量配音分段校验失败')
  await rename(part, file)
  segment.audioHash = await still(hashFile(file))
  segment.audioSeconds = media.duration
  await engine.save()
  return file
}

async function picture({ still }: HighRun, source: string[], file: string, complaint: string): Promise<string> {
  await still(command(ffmpeg, ['-y', '-v', 'error', ...source, '-frames:v', '1', '-update', '1', file]))
  const { size } = existsSync(file) ? await stat(file) : { size: 0 }
  if (!size || size > 10 << 20) throw new Error(complaint)
  return still(hashFile(file))
}

async function assertSame({ still }: HighRun, file: string, sha256: string, complaint: string): Promise<void> {
  if (!existsSync(file) || (await still(hashFile(file))) !== sha256) throw new Error(complaint)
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
