/*
 * Copies one file while hashing the bytes on their way, then reads the result from disk and
 * compares the hashes. The source is stamped before and after, so a change during copying is
 * noticed. The copy takes over the source's time before its own stamp is read.
 */
import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream, mkdirSync, openSync, realpathSync, utimesSync } from 'node:fs'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type FileStamp, fileStamp, stampText } from '../../../desktop/base/file-stamp.ts'
import { rmSync } from '../../../desktop/base/files.ts'

export interface VerifiedCopy {
  source: string
  before: FileStamp
  stamp: FileStamp
  sha256: string
}

interface CopyOptions {
  signal?: AbortSignal
  /** What the file was when somebody chose it. */
  expected?: { size: number; mtime: number }
}

export function assertGoingOn(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error('存储迁移已取消，原文件保持不变')
}

/** Copies a file to a place where there is none, and reads the copy back. A copy that fails leaves nothing. */
export async function verifiedCopy(file: string, target: string, options: CopyOptions = {}): Promise<VerifiedCopy> {
  const { signal, expected } = options
  assertGoingOn(signal)
  const source = realpathSync(file)
  const before = fileStamp(source)
  if (!before?.size) throw new Error('素材文件为空或无法读取')
  if (expected && (before.size !== expected.size || before.mtime !== expected.mtime))
    throw new Error('素材已移动或发生变化，请先恢复原文件')
  mkdirSync(dirname(target), { recursive: true, mode: 0o700 })
  // The flag makes opening fail if the target exists. It stands before the try block, so the
  // cleanup there cannot delete a file that this call did not create.
  const fd = openSync(target, 'wx', 0o600)
  try {
    const written = createHash('sha256')
    await pipeline(
      createReadStream(source),
      async function* (chunks: AsyncIterable<Buffer>) {
        for await (const chunk of chunks) {
          written.update(chunk)
          yield chunk
        }
      },
      createWriteStream(target, { fd, flush: true }),
      { signal },
    )
    assertGoingOn(signal)
    const now = fileStamp(source)
    if (!now || stampText(now) !== stampText(before)) throw new Error('复制时原文件发生变化，未修改原文件')
    const read = createHash('sha256')
    await pipeline(createReadStream(target), read, { signal })
    const sha256 = written.digest('hex')
    if (read.digest('hex') !== sha256) throw new Error('文件复制校验失败')
    // utimes expects seconds while the stamp holds milliseconds: 1500 becomes 1.5.
    utimesSync(target, before.mtime / 1000, before.mtime / 1000)
    const stamp = fileStamp(target)
    if (stamp?.size !== before.size) throw new Error('文件复制不完整')
    return { source, before, stamp, sha256 }
  } catch (error) {
    rmSync(target, { force: true })
    // An abort surfaces from the pipeline as a generic error; this replaces it with the message
    // for a cancelled move.
    assertGoingOn(signal)
    throw error
  }
}
