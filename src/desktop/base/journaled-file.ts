import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { hash } from './digest.ts'
import { replaceFile, rm, writeEnd } from './files.ts'

const SHORT = 4 << 20 // bytes of a journal that are read in no time

export interface Document {
  digest: string
  bytes: number
}

/**
 * A document, and a journal beside it of what has changed since it was written, a line for each save. So a save costs little
 * however large the document is. Now and then, and at the end, the document is written anew, and the journal goes.
 */
export class JournaledFile {
  readonly file: string
  readonly journal: string
  /** Names the document: the journal of another one counts for nothing. */
  #digest = ''
  /** Bytes of the journal, and how many there may be before the document is written anew. */
  #length = 0
  #limit = 0

  constructor(file: string) {
    this.file = file
    this.journal = file.replace(/json$/, 'journal')
  }

  /** The document and the lines that belong to it. Changes nothing on the disk. */
  read(): { document: Buffer; changes: unknown[] } {
    // The journal comes first: should its application write the document anew meanwhile, that has everything.
    const journal = this.#readJournal()
    const document = readFileSync(this.file)
    return { document, changes: this.#follow(journal, hash(document), document.length) }
  }

  /** The lines that belong to a document which somebody knows without reading it. */
  readChanges({ digest, bytes }: Document): unknown[] {
    return this.#follow(this.#readJournal(), digest, bytes)
  }

  #readJournal = () => (existsSync(this.journal) ? readFileSync(this.journal) : Buffer.alloc(0))

  #follow(journal: Buffer, digest: string, bytes: number): unknown[] {
    const { changes, length } = linesOf(journal, digest)
    this.#digest = digest
    this.#length = length
    this.#limit = length ? 0 : limitFor(bytes) // after a crash the next save writes the document
    return changes
  }

  /** Is there anything that the document doesn't have? */
  get isChanged(): boolean {
    return this.#length > 0
  }

  get isLong(): boolean {
    return this.#length > this.#limit
  }

  /** Resolves when the change is on the disk. */
  async add(change: string): Promise<void> {
    const text = this.#length ? `${change}\n` : `${JSON.stringify(this.#digest)}\n${change}\n`
    this.#length = await writeEnd(this.journal, this.#length, text)
  }

  /**
   * Writes the document anew, as it is with its journal, and answers what it is. When that fails, the journal goes on.
   * `replaced` runs before anybody can read the new one.
   */
  async renew(pieces: Iterable<Buffer>, replaced?: () => void): Promise<Document | undefined> {
    const hashing = createHash('sha256')
    let bytes = 0
    function* counted() {
      for (const piece of pieces) {
        hashing.update(piece)
        bytes += piece.length
        yield piece
      }
    }
    try {
      await replaceFile(this.file, counted(), replaced)
    } catch {
      this.#limit = this.#length + limitFor(bytes)
      return undefined
    }
    this.#digest = hashing.digest('hex')
    this.#length = 0
    this.#limit = limitFor(bytes)
    await rm(this.journal, { force: true })
    return { digest: this.#digest, bytes }
  }
}

const limitFor = (bytes: number) => Math.max(SHORT, bytes / 2)

/** The good lines of a journal, without the name of its document, and where they end. */
function linesOf(journal: Buffer, digest: string): { changes: unknown[]; length: number } {
  const changes: unknown[] = []
  let length = 0
  for (let end = 0; (end = journal.indexOf('\n', length)) >= 0; length = end + 1) {
    let line: unknown
    try {
      line = JSON.parse(journal.toString('utf8', length, end))
    } catch (error) {
      if (end + 1 < journal.length) throw error
      break // the last line was being written when the power went: nobody has relied on it
    }
    if (length) changes.push(line)
    else if (line !== digest) break
  }
  return { changes, length }
}
