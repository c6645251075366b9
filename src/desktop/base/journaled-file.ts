import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { hash, hashFile } from './digest.ts'
import { type FileStamp, fileStamp } from './file-stamp.ts'
import { replaceFile, rm, writeEnd } from './files.ts'
import {
  changesIn,
  type Entry,
  isSameDocument,
  isStillThere,
  journalOf,
  lineOf,
  longestJournal,
} from './record-journal.ts'

export interface Document {
  digest: string
  bytes: number
}

/** A document with its journal: a save costs little, however large the document is. Now and then that is written anew. */
export class JournaledFile {
  readonly file: string
  readonly journal: string
  /** Names the document: the journal of another one counts for nothing. */
  #digest = ''
  #document?: FileStamp
  /** Bytes of the journal, and how many there may be before the document is written anew. */
  #length = 0
  #limit = 0

  constructor(file: string) {
    this.file = file
    this.journal = journalOf(file)
  }

  /** The document and the lines that belong to it. Changes nothing on the disk. */
  read(): { document: Buffer; changes: Entry[] } {
    // The journal comes first: should its application write the document anew meanwhile, that has everything.
    const journal = this.#readJournal()
    const document = readFileSync(this.file)
    return { document, changes: this.#follow(journal, hash(document), document.length) }
  }

  /** The lines that belong to a document which somebody knows without reading it. */
  readChanges({ digest, bytes }: Document): Entry[] {
    return this.#follow(this.#readJournal(), digest, bytes)
  }

  #readJournal = () => (existsSync(this.journal) ? readFileSync(this.journal) : Buffer.alloc(0))

  #follow(journal: Buffer, digest: string, bytes: number): Entry[] {
    const { changes, length } = changesIn(journal, digest)
    this.#digest = digest
    this.#document = fileStamp(this.file)
    this.#length = length
    this.#limit = length ? 0 : longestJournal(bytes) // after a crash the next save writes the document
    return changes
  }

  /** Another one whenever something was saved; what was cut off before it had arrived doesn't count. */
  get stamp(): string {
    return `${this.#digest}:${this.#length}`
  }

  /** Is there anything that the document doesn't have? */
  get isChanged(): boolean {
    return this.#length > 0
  }

  get isLong(): boolean {
    return this.#length > this.#limit
  }

  /** Resolves when the changes are on the disk, which come as JSON. */
  async add(changes: string[]): Promise<void> {
    const hasJournal = !this.#length || isStillThere(this.journal, this.#length, this.#digest)
    if (!hasJournal || !isSameDocument(this.file, this.#document)) await this.#findAgain(hasJournal)
    this.#length = await writeEnd(this.journal, this.#length, lineOf(changes, this.#length, this.#digest))
  }

  /** Somebody has put back the folder, or a part of it: what is saved from now on belongs to what lies there. */
  async #findAgain(hasJournal: boolean): Promise<void> {
    if (existsSync(this.file)) {
      if (this.#length && hasJournal) await this.moveOn()
      else this.readChanges({ digest: await hashFile(this.file), bytes: 0 })
    } else if (!hasJournal && existsSync(dirname(this.file))) this.#length = 0 // without its folder, a disk is away for a moment
    this.#limit = 0 // the next save writes the document, with all that is still known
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
      this.#limit = this.#length + longestJournal(bytes)
      return undefined
    }
    this.#digest = hashing.digest('hex')
    this.#document = fileStamp(this.file)
    this.#length = 0
    this.#limit = longestJournal(bytes)
    await rm(this.journal, { force: true })
    return { digest: this.#digest, bytes }
  }

  /** Somebody else has put another document there: what has changed is for that one then. */
  async moveOn(): Promise<void> {
    const digest = await hashFile(this.file)
    const lines = readFileSync(this.journal).subarray(JSON.stringify(digest).length)
    await replaceFile(this.journal, [Buffer.from(JSON.stringify(digest)), lines])
    this.#digest = digest
    this.#document = fileStamp(this.file)
  }
}
