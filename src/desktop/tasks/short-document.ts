import { existsSync, readFileSync } from 'node:fs'
import type { Task } from '../../shared/tasks/task.ts'
import { fileStamp, stampText } from '../base/file-stamp.ts'
import { replaceFile } from '../base/files.ts'
import type { Document } from '../base/journaled-file.ts'
import type { Place, Shelf } from './shelf.ts'
import type { EngineState } from './state.ts'
import type { ShortText } from './state-text.ts'

// Beside a large document lies the same without its large members, which is all that a start reads. Whoever writes the
// document by other means makes it worthless, and it is as good as none.

const LARGE = 4 << 20 // bytes

interface Short extends Document {
  /** Of the document that it belongs to. */
  stamp: string
  mark: string
  places: Place[]
  state: EngineState
}

const shortFile = (file: string) => file.replace(/json$/, 'short')
const stampOf = (file: string) => stampText(fileStamp(file)!)

/** Only saves time: that it can't be written fails nothing. */
export async function writeShort(file: string, document: Document, { mark, places, state }: ShortText): Promise<void> {
  if (document.bytes < LARGE) return
  const about = JSON.stringify({ ...document, stamp: stampOf(file), mark, places })
  await replaceFile(shortFile(file), `${about.slice(0, -1)},"state":${state}}`).catch(() => {})
}

/** The state, if this tells it: its large members are on the shelf. */
export function readShort(file: string, shelf: Shelf): (Document & { state: EngineState }) | undefined {
  if (!existsSync(shortFile(file))) return undefined
  try {
    const { stamp, mark, places, ...document }: Short = JSON.parse(readFileSync(shortFile(file), 'utf8'))
    if (stamp !== stampOf(file)) return undefined
    for (const task of document.state.tasks as (Task & Record<string, unknown>)[])
      for (const [name, value] of Object.entries(task))
        if (typeof value === 'string' && value.startsWith(mark))
          shelf.put(task, name, places[Number(value.slice(mark.length))]!)
    return document
  } catch {
    return undefined // the power went while it was written
  }
}
