import { readFile, realpath, stat } from 'node:fs/promises'
import { hash, hashFile } from '../../base/digest.ts'
import type { WorkerCompletionMarker, WorkerKind } from '../types.ts'

// A worker's file counts when a mark beside the request proves that it was finished for just that request.

export const markOf = (requestFile: string): string => `${requestFile}.worker-complete.json`

/** Where a worker puts what it makes. */
export const outputOf = ({ workerOutput, output }: { workerOutput?: string; output: string }): string =>
  workerOutput ?? output

/** What a worker made for a request: nothing while there is no mark. A file that differs from its mark fails. */
export async function markedResult(kind: WorkerKind, requestFile: string): Promise<string | undefined> {
  const text = await readFile(markOf(requestFile), 'utf8').catch(() => undefined)
  if (text === undefined) return undefined
  const file = await proven(kind, requestFile, text).catch(() => undefined)
  if (file) return file
  throw Object.assign(new Error('本地结果尚未完整确认，已保留原文件；未重复调用模型'), {
    code: 'LOCAL_RESULT_UNCONFIRMED',
  })
}

async function proven(kind: WorkerKind, requestFile: string, text: string): Promise<string | undefined> {
  const mark = JSON.parse(text) as WorkerCompletionMarker
  const request = await readFile(requestFile)
  const file = outputOf(JSON.parse(request.toString()))
  const isRight =
    mark.version === 1 &&
    mark.kind === kind &&
    mark.request_hash === hash(request) &&
    (await realpath(mark.file)) === (await realpath(file)) &&
    mark.bytes > 0 &&
    mark.bytes === (await stat(file)).size &&
    mark.sha256 === (await hashFile(file))
  return isRight ? file : undefined
}
