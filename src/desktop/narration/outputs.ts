import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { MediaInfo } from '../../shared/library/media.ts'
import type { Task, TaskResult } from '../../shared/tasks/task.ts'
import { hash } from '../base/digest.ts'
import { rename } from '../base/files.ts'
import { probe } from '../base/media.ts'
import type { Engine } from '../tasks/engine.ts'
import { acceptOutput, type Check, provenMedia } from '../tasks/execution.ts'

// Media are written beside their final name and take it only when they have passed their check.

/** What a service tells of an output that it made. */
export interface Told {
  bytes?: number
  sha256?: string
}

/** Keeps a downloaded output when it is what its service made, and what was asked for. */
export async function keepDownload(
  bytes: Buffer,
  target: string,
  { told, damaged, ...check }: Check & { told: Told; damaged: string },
): Promise<MediaInfo> {
  const part = await writeDownload(bytes, target, told, damaged)
  const media = await provenMedia(part, check)
  await rename(part, target)
  return media
}

/** Writes an output that has arrived whole beside its final name. */
export async function writeDownload(
  bytes: Buffer,
  target: string,
  { bytes: size = bytes.length, sha256 }: Told = {},
  damaged = '',
): Promise<string> {
  if (bytes.length !== size || (sha256 !== undefined && hash(bytes) !== sha256)) throw new Error(damaged)
  const part = `${target}.part`
  await mkdir(dirname(target), { recursive: true })
  await writeFile(part, bytes, { mode: 0o600, flush: true })
  return part
}

/** Makes a part that was finished here the output of its task. */
export async function acceptPart(
  engine: Engine,
  task: Task,
  [part, target]: [part: string, target: string],
  { accepts, otherwise }: Check,
  extra?: Partial<Task>,
): Promise<TaskResult> {
  const media = await probe(part)
  if (!accepts(media)) throw new Error(otherwise)
  await rename(part, target)
  return acceptOutput(engine, task, target, media, extra)
}

export const sounds = ({ audio, duration }: MediaInfo): boolean => audio && duration > 0 && Number.isFinite(duration)

/** Does a finished task still have the sound or video that it made? */
export function hasMedia(engine: Engine, { status, outputId, media }: Task): boolean {
  return status === 'succeeded' && engine.has(outputId) && !!media && media.duration > 0
}
