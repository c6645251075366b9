import { readFile, stat } from 'node:fs/promises'
import { hash, hashFile } from '../../base/digest.ts'
import { flushFiles, rename, replaceFile } from '../../base/files.ts'
import { endWithParent } from '../programs.ts'
import type { WorkerCompletionMarker, WorkerKind } from '../types.ts'
import { markOf, outputOf } from './mark.ts'

// What every worker does: it reads its request, makes a file under another name, gives it its place as a whole, and last
// writes the mark that proves which request the file belongs to.

/** How a worker ends that made nothing. Only the first says something about the request. */
export const [IMPOSSIBLE, UNCERTAIN] = [70, 75]

/** Told before the worker ends with the first of these codes. */
export interface WorkerMessage {
  reason: string
}

/** It can't be done, and the user reads why. */
export class Impossible extends Error {}

/** Folders of the models, which may have been moved since the request was written. */
export interface WorkerModels {
  voice?: string
  ear?: string
  lips?: string
}

interface Work<Engine, Request> {
  /** All that happens when the engine is only checked. */
  load(models: WorkerModels): Promise<Engine>
  make(engine: Engine, request: Request, file: string): Promise<void>
}

export async function worker<Engine, Request extends { output: string }>(
  kind: WorkerKind,
  { load, make }: Work<Engine, Request>,
): Promise<never> {
  endWithParent()
  const [requestFile, models] = process.argv.slice(2) as [string, string]
  try {
    const engine = await load(JSON.parse(models))
    if (requestFile === '--check') process.exit(0)
    const text = await readFile(requestFile)
    const request = JSON.parse(text.toString()) as Request & { workerOutput?: string }
    const file = outputOf(request)
    const part = file.replace(/\.\w+$/, '.part$&')
    await make(engine, request, part)
    const mark: WorkerCompletionMarker = {
      version: 1,
      kind,
      request_hash: hash(text),
      file,
      bytes: (await stat(part)).size,
      sha256: await hashFile(part),
    }
    await rename(part, file)
    await flushFiles([file])
    await replaceFile(markOf(requestFile), JSON.stringify(mark))
    process.exit(0)
  } catch (error) {
    console.error(error)
    if (!(error instanceof Impossible)) process.exit(UNCERTAIN)
    await new Promise(told => process.send!({ reason: error.message } satisfies WorkerMessage, told))
    process.exit(IMPOSSIBLE)
  }
}
