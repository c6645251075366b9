import { hash } from '../../base/digest.ts'
import { type FileStamp, fileStamp } from '../../base/file-stamp.ts'
import { replaceFileSync, rmSync, writeEndSync } from '../../base/files.ts'
import {
  type Entry,
  isSameDocument,
  isStillThere,
  journalOf,
  lineOf,
  longestJournal,
  type Parts,
  readJournalled,
} from '../../base/record-journal.ts'

export interface RowFileOptions<State> {
  /** The members that hold rows; the others never change. */
  parts: Parts & { [part in keyof State]?: unknown }
  /** Makes the state out of what the file holds, or of nothing, or throws; then the file stays as it is. */
  read(stored: unknown): State
  damaged: string
}

/**
 * Rows in memory and on the disk, the same in both: a change that can't be saved didn't happen. Rows stay the same objects.
 * A change adds the rows that it touched to a journal; the document has all of them once the file was closed.
 */
export class RowFile<State extends object> {
  readonly state: State
  /** The number of the last change, and which was the last of a row. */
  changes = 1
  readonly #changed = new WeakMap<object, number>()
  readonly #file: string
  readonly #parts: Parts
  #digest: string
  #document?: FileStamp
  /** Bytes of the journal, and how many there may be before the document is written anew. */
  #length: number
  #limit: number
  #isClosed = false

  constructor(file: string, { parts, read, damaged }: RowFileOptions<State>) {
    this.#file = file
    this.#parts = parts
    const { document, digest, bytes, length } = readStored(file, parts, damaged)
    this.state = read(document)
    this.#digest = digest
    this.#document = fileStamp(file)
    this.#length = length
    this.#limit = digest && !length ? longestJournal(bytes) : 0
  }

  /** Changes the named rows in place, or puts other lists into the state. */
  change<Result>(rows: object[], work: (state: State) => Result): Result {
    const members = { ...this.state }
    const texts = new Map(rows.map(row => [row, JSON.stringify(row)]))
    try {
      const result = work(this.state)
      this.#append(this.#changes(members, texts))
      return result
    } catch (error) {
      Object.assign(this.state, members)
      for (const [row, text] of texts) {
        for (const key of Object.keys(row)) delete row[key as never]
        Object.assign(row, JSON.parse(text))
      }
      throw error
    }
  }

  /** What the journal has to say: rows that have gone, come, or are no longer as they were. */
  #changes(members: State, texts: Map<object, string>): string[] {
    const entries: string[] = []
    this.changes++
    const add = (part: string, name: string, row?: object) => {
      const entry: Entry = row ? [part, name, row] : [part, name]
      entries.push(JSON.stringify(entry))
      if (row) this.#changed.set(row, this.changes)
    }
    for (const [part, { id }] of Object.entries(this.#parts)) {
      const [before, now] = [members, this.state].map(state => state[part as keyof State] as Record<string, never>)
      const rows = rowsOf(now!)
      if (now !== before) {
        const [known, kept] = [new Set(rowsOf(before!)), new Set(rows)]
        for (const row of known) if (!kept.has(row)) add(part, id(row))
        for (const row of rows) if (!known.has(row)) add(part, id(row), row)
      }
      for (const [row, text] of texts as Map<never, string>)
        if (rows.includes(row) && JSON.stringify(row) !== text) add(part, id(row), row)
    }
    return entries
  }

  /** Has a row changed, or come, after that change? */
  changedAfter(changes: number, row: object): boolean {
    return (this.#changed.get(row) ?? 0) > changes
  }

  #append(entries: string[]): void {
    if (!entries.length) return
    const journal = journalOf(this.#file)
    const isLost = this.#length > 0 && !isStillThere(journal, this.#length, this.#digest)
    if (isLost || !isSameDocument(this.#file, this.#document)) this.#digest = ''
    if (!this.#digest) {
      this.#renew() // there is nothing that this line could belong to
      return
    }
    this.#length = writeEndSync(journal, this.#length, lineOf(entries, this.#length, this.#digest))
    if (this.#isClosed || this.#length > this.#limit) this.#settle()
  }

  /** Brings the document up to date. Where there is no room for it, the journal goes on. */
  #settle(): void {
    try {
      this.#renew()
    } catch {
      this.#limit = this.#length + longestJournal(0)
    }
  }

  /** The document holds everything from here on. */
  close(): void {
    this.#isClosed = true
    if (this.#length) this.#settle()
  }

  #renew(): void {
    const text = Buffer.from(JSON.stringify(this.state))
    const digest = hash(text)
    if (digest !== this.#digest) replaceFileSync(this.#file, text)
    this.#digest = digest
    this.#document = fileStamp(this.#file)
    this.#length = 0
    this.#limit = longestJournal(text.length)
    rmSync(journalOf(this.#file), { force: true })
  }
}

const listed = new WeakMap<object, never[]>()

/** The rows of a list or a map, which is another one whenever rows come or go. */
export function rowsOf<Row>(member: Row[] | Record<string, Row>): Row[] {
  if (Array.isArray(member)) return member
  let rows = listed.get(member)
  if (!rows) listed.set(member, (rows = Object.values(member) as never[]))
  return rows
}

function readStored(file: string, parts: Parts, damaged: string) {
  try {
    return readJournalled(file, parts)
  } catch (cause) {
    throw cause instanceof SyntaxError ? new Error(damaged, { cause }) : cause
  }
}
