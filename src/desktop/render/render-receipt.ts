import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { RenderRecord } from '../../shared/video/render-config.ts'
import { hashFile } from '../base/digest.ts'

// A render that is taken up again finds the video that its own renderer finished, and no other file.

type Rendered = Pick<RenderRecord, 'renderReceipt'>

export async function commit(task: Rendered, file: string, save: () => Promise<void>): Promise<void> {
  task.renderReceipt = { bytes: statSync(file).size, sha256: await hashFile(file), completedAt: Date.now() }
  await save()
}

/** The first of the files that can be accepted. */
export async function candidate({ renderReceipt }: Rendered, folder: string, files: string[]): Promise<string | null> {
  for (const file of files) {
    const found = statSync(file, { throwIfNoEntry: false })
    if (!found?.isFile()) continue
    const accepted = renderReceipt
      ? found.size === renderReceipt.bytes && (await hashFile(file)) === renderReceipt.sha256
      : wasCompleted(folder)
    if (accepted) return file
  }
  return null
}

/** The renderer came to its end, and the application went before it could write the receipt. */
function wasCompleted(folder: string): boolean {
  const log = join(folder, 'render.log')
  const text = existsSync(log) ? readFileSync(log, 'utf8') : ''
  return text.includes('artifact validated') && text.includes('Render complete')
}
