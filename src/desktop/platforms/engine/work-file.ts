import { statSync } from 'node:fs'
import type { VideoStamp } from '../../../shared/publishing/delivery.ts'
import type { PublishRun } from './publish-run.ts'

export function stampOf(file: string): VideoStamp | undefined {
  const found = statSync(file, { throwIfNoEntry: false })
  return found && { size: found.size, mtime: found.mtimeMs }
}

/** The finished video, as long as it is the one that the delivery was made for. */
export function sourceFile(run: PublishRun, changed: string): string {
  const { file } = run.work()
  const { source } = run.delivery
  const stamp = stampOf(file)
  if (!stamp || stamp.size !== source.size || stamp.mtime !== source.mtime) throw new Error(changed)
  return file
}
