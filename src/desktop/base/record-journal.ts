import { existsSync, readFileSync } from 'node:fs'
import { hash } from './digest.ts'
import { type FileStamp, fileStamp, sameFile } from './file-stamp.ts'
import { readParts } from './files.ts'

// A document of records, and a journal beside it that takes what has changed since it was written: a line for each save, with
// the records that differ. When the document is written anew, the journal goes. Its first line is the digest of its document:
// that of another one, which a crash between the two steps leaves, counts for nothing.

/** A record as a line of the journal has it; without a value it has gone. */
export type Entry = [part: string, id: string, value?: unknown]

/** How the records of a part are named, and where new ones come in if it is a list. Others are maps, and know their names. */
export type Parts = Record<string, { id(record: never): string; isNewestFirst?: true }>

/** The part of members that are no records: their names are the ids there. */
export const WHOLE = ''

const SHORT = 4 << 20 // bytes of a journal that are read in no time

/** So much is a journal of a document worth, until that is written anew. */
export const longestJournal = (documentBytes: number): number => Math.max(SHORT, documentBytes / 2)

export const journalOf = (document: string): string => document.replace(/json$/, 'journal')

export interface Stored {
  /** Nothing where there is no document. */
  document?: unknown
  digest: string
  /** Bytes of the document, and of the good part of its journal. */
  bytes: number
  length: number
}

/** A document as it was last saved. Changes nothing on the disk. */
export function readJournalled(file: string, parts: Parts): Stored {
  // The journal comes first: should its application write the document anew meanwhile, that has everything.
  const journal = existsSync(journalOf(file)) ? readFileSync(journalOf(file)) : Buffer.alloc(0)
  if (!existsSync(file)) return { digest: '', bytes: 0, length: 0 }
  const text = readFileSync(file)
  const document: unknown = JSON.parse(text.toString())
  const digest = hash(text)
  const { changes, length } = changesIn(journal, digest)
  replay(changes, Object(document), parts)
  return { document, digest, bytes: text.length, length }
}

/** What the good lines of a journal say, and where they end. */
export function changesIn(journal: Buffer, digest: string): { changes: Entry[]; length: number } {
  const changes: Entry[][] = []
  let length = 0
  for (let end = 0; (end = journal.indexOf('\n', length)) >= 0; length = end + 1) {
    let line: string | Entry[]
    try {
      line = JSON.parse(journal.toString('utf8', length, end))
    } catch (error) {
      if (end + 1 < journal.length) throw error
      break // the last line was being written when the power went: nobody has relied on it
    }
    if (!length && line !== digest) break
    if (typeof line !== 'string') changes.push(line)
  }
  return { changes: changes.flat(), length: changes.length && length } // without any, the first save was cut off
}

/** A save as a line of the journal, which begins with the name of its document. */
export const lineOf = (entries: string[], length: number, digest: string): string =>
  `${length ? '' : `${JSON.stringify(digest)}\n`}[${entries.join()}]\n`

/** Is it still the document that was read or written? Whoever puts back a whole folder puts another one there. */
export function isSameDocument(file: string, known: FileStamp | undefined): boolean {
  const now = fileStamp(file)
  return known ? sameFile(known, now) : !now
}

/** The same for its journal, which may also have gone. */
export function isStillThere(journal: string, length: number, digest: string): boolean {
  const name = JSON.stringify(digest)
  try {
    const ends = readParts(journal, [
      [0, name.length],
      [length - 1, 1],
    ])
    for (const text of ends) if (![name, '\n'].includes(text.toString())) return false
    return true
  } catch (error) {
    const { code = 'ENOENT' } = error as NodeJS.ErrnoException // without one it is too short
    return code !== 'ENOENT' // another program may hold it for a moment
  }
}

type Members = Record<string, unknown>

/** Brings a document to where its journal ends. */
export function replay(changes: Entry[], document: Members, parts: Parts): void {
  const listed = new Map<string, Map<string, unknown>>()
  const recordsIn = (part: string) => {
    let records = listed.get(part)
    if (!records) {
      const { id, isNewestFirst } = parts[part]!
      const rows = document[part] as never[]
      records = new Map((isNewestFirst ? rows.toReversed() : rows).map(row => [id(row), row]))
      listed.set(part, records)
    }
    return records
  }
  for (const [part, id, value] of changes)
    if (Array.isArray(document[part])) {
      if (value === undefined) recordsIn(part).delete(id)
      else recordsIn(part).set(id, value)
    } else {
      const records = part === WHOLE ? document : ((document[part] ??= {}) as Members)
      if (value === undefined) delete records[id]
      else records[id] = value
    }
  for (const [part, records] of listed) {
    const rows = [...records.values()]
    document[part] = parts[part]!.isNewestFirst ? rows.reverse() : rows
  }
}
