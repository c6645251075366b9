import { existsSync, readFileSync } from 'node:fs'
import { fileStamp, stampText } from '../base/file-stamp.ts'
import { type Part, replaceFile } from '../base/files.ts'
import type { Document } from '../base/journaled-file.ts'
import type { Known } from './resting.ts'
import type { EngineState } from './state.ts'

// Beside a large document lies what a start reads of it: all but the tasks, and what those at rest know. Whoever writes the
// document by other means makes it worthless, and it is as good as none.

/** Where each task of a document lies, and what it knows if it rests there. */
export type Listed = [place: Part, known?: Known][]

interface Contents extends Document {
  /** Of the document that it belongs to. */
  stamp: string
  /** Names what is known of tasks. */
  layout: string
  tasks: Listed
  /** Without its tasks. */
  state: EngineState
}

/** Does a document have contents? */
export const isLarge = (bytes: number): boolean => bytes >= 4 << 20

const contentsFile = (file: string) => file.replace(/json$/, 'contents')
const stampOf = (file: string) => stampText(fileStamp(file)!)

/** Only saves time: that it can't be written fails nothing. The state comes as JSON. */
export async function writeContents(
  file: string,
  document: Document,
  { state, ...told }: Pick<Contents, 'layout' | 'tasks'> & { state: string },
): Promise<void> {
  if (!isLarge(document.bytes)) return
  const about = JSON.stringify({ ...document, stamp: stampOf(file), ...told })
  await replaceFile(contentsFile(file), plain(`${about.slice(0, -1)},"state":${state}}`)).catch(() => {})
}

/** A text of nothing but ASCII is read in half the time. */
const plain = (json: string) =>
  json.replace(/[\u0080-\uffff]/g, letter => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`)

/** The contents of the document that there is. */
export function readContents(file: string, layout: string): Contents | undefined {
  if (!existsSync(contentsFile(file))) return undefined
  try {
    const contents: Contents = JSON.parse(readFileSync(contentsFile(file), 'latin1'))
    return contents.stamp === stampOf(file) && contents.layout === layout ? contents : undefined
  } catch {
    return undefined // the power went while it was written
  }
}
