import { statSync } from 'node:fs'
import { basename } from 'node:path'
import type { VideoStamp } from '../../../shared/publishing/delivery.ts'
import type { ChosenFile } from './api-operations.ts'
import type { PublishRun } from './publish-run.ts'

export function stampOf(file: string): VideoStamp | undefined {
  const found = statSync(file, { throwIfNoEntry: false })
  return found && { size: found.size, mtime: found.mtimeMs }
}

/** As a page names it, in whole milliseconds: other numbers for a time are rounded, some to the next millisecond. */
export function asChosen(file: string): ChosenFile {
  const { size, mtimeMs } = statSync(file, { bigint: true })
  return { name: basename(file), size: Number(size), mtime: Number(mtimeMs) }
}

/** The finished video, as long as it is the one that the delivery was made for. */
export function sourceFile(run: PublishRun, changed: string): string {
  const { file } = run.work()
  const { source } = run.delivery
  const stamp = stampOf(file)
  if (!stamp || stamp.size !== source.size || stamp.mtime !== source.mtime) throw new Error(changed)
  return file
}
