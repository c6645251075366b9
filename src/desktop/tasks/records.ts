import { createHash } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import type { Task } from '../../shared/tasks/task.ts'
import { replaceFile, rm, writeEnd } from '../base/files.ts'
import { type Entry, journalOf, lineOf, longestJournal, readJournalled, WHOLE } from '../base/record-journal.ts'
import { largeOf, type TaskKinds } from './kinds.ts'
import { fold, isAs } from './record-changes.ts'
import type { EngineState } from './state.ts'
import { StateText } from './state-text.ts'

// The library's document, and its journal: a save adds a line with the records that differ. So it costs little more with a
// thousand videos than with ten. Now and then, and when the application ends, the document is written anew.

const SLICE = 8 // milliseconds of looking for changes before other work has its turn

interface Row {
  /** What it was when it was last read or saved. */
  held: unknown[]
  /** The last save that found it in the document, and the one that changed it. */
  round: number
  written: number
}

/** What a save has to write of a record. Without a row it has gone. */
interface Change {
  part: string
  id: string
  row?: Row
  entry: string
}

type Members = Record<string, unknown>

const TASKS = 'tasks'
const parts = { [TASKS]: { id: (task: Task) => task.id, isNewestFirst: true } } as const

export class RecordStore {
  readonly #file: string
  readonly #journal: string
  readonly #kinds: TaskKinds
  /** By part and id. */
  readonly #rows = new Map<string, Map<string, Row>>()
  /** The number of the last save. */
  saves = 0
  /** Tasks that have gone, and with which save. */
  readonly gone: { id: string; round: number }[] = []
  #round = 0
  /** Names the document: the journal of another one counts for nothing. */
  #digest = ''
  /** Bytes of the journal, and how many there may be before the document is written anew. */
  #length = 0
  #limit = 0

  constructor(file: string, kinds: TaskKinds = {}) {
    this.#file = file
    this.#journal = journalOf(file)
    this.#kinds = kinds
  }

  /** The document as it was last saved. Changes nothing on the disk. */
  read(): EngineState {
    const { document, digest, bytes, length } = readJournalled(this.#file, parts)
    if (!Array.isArray(Object(document).tasks)) throw new Error('no document')
    const state = document as EngineState
    this.#digest = digest
    this.#length = length
    this.#limit = length ? 0 : longestJournal(bytes) // after a crash the next save writes the document
    for (const [part, id, value] of recordsOf(state))
      this.#part(part).set(id, { held: fold(value, this.#replaced(part, value)), round: 0, written: 0 })
    return state
  }

  changedAfter(saves: number, id: string): boolean {
    const row = this.#part(TASKS).get(id)
    return !row || row.written > saves
  }

  #part(name: string): Map<string, Row> {
    let part = this.#rows.get(name)
    if (!part) this.#rows.set(name, (part = new Map()))
    return part
  }

  #replaced = (part: string, value: unknown) => (part === TASKS ? largeOf(this.#kinds, value as Task) : [])

  /** Resolves when all that has changed is on the disk, and before that the files that it names: `flushNamed` sees to it. */
  async write(state: EngineState, flushNamed: () => Promise<void>, isLast: boolean): Promise<void> {
    const text = isLast || this.#length > this.#limit ? new StateText() : undefined
    const changes = await this.#changes(state, text)
    await flushNamed()
    if (changes.length) await this.#append(changes)
    for (const { part, id, row } of changes)
      if (row) this.#part(part).set(id, row)
      else {
        this.#part(part).delete(id)
        if (part === TASKS) this.gone.push({ id, round: this.#round })
      }
    this.saves = this.#round
    if (text && this.#length) await this.#renew(text.pieces)
  }

  /** Looks at each record in one moment. If the document is to be written, its text is made in the same. */
  async #changes(state: EngineState, text?: StateText): Promise<Change[]> {
    const round = ++this.#round
    const changes: Change[] = []
    const add = (row: Row | undefined, ...entry: Entry) =>
      changes.push({ part: entry[0], id: entry[1], row, entry: JSON.stringify(entry) })
    let started = performance.now()
    for (const [part, id, value] of recordsOf(state)) {
      const row = this.#part(part).get(id)
      if (row) row.round = round
      const replaced = this.#replaced(part, value)
      if (!row || !isAs(value, row.held, replaced))
        add({ held: fold(value, replaced), round, written: round }, part, id, value)
      if (part !== TASKS) continue
      text?.add(value as Task)
      if (performance.now() - started < SLICE) continue
      text?.endPiece()
      await setImmediate()
      started = performance.now()
    }
    text?.end(state)
    for (const [part, rows] of this.#rows)
      for (const [id, row] of rows) if (row.round !== round) add(undefined, part, id)
    return changes
  }

  async #append(changes: Change[]): Promise<void> {
    const entries = changes.map(({ entry }) => entry)
    this.#length = await writeEnd(this.#journal, this.#length, lineOf(entries, this.#length, this.#digest))
  }

  /** Writes the document anew, as it is with its journal. When that fails, the journal goes on. */
  async #renew(pieces: Buffer[]): Promise<void> {
    const digest = createHash('sha256')
    let bytes = 0
    for (const piece of pieces) {
      digest.update(piece)
      bytes += piece.length
      await setImmediate()
    }
    try {
      await replaceFile(this.#file, pieces)
    } catch {
      this.#limit = this.#length + longestJournal(bytes)
      return
    }
    this.#digest = digest.digest('hex')
    this.#length = 0
    this.#limit = longestJournal(bytes)
    await rm(this.#journal, { force: true })
  }
}

const isMap = (value: unknown): value is Members => !!value && typeof value === 'object' && !Array.isArray(value)

/**
 * The document as records: a task is one, and so are an entry of a map and any other member. The oldest task comes first: one
 * that another names is always there too. The rest follows in one moment.
 */
function* recordsOf(state: EngineState): Generator<[part: string, id: string, value: unknown]> {
  const { tasks } = state
  for (let done = 1; done <= tasks.length; done++) {
    const task = tasks[tasks.length - done]! // new tasks come in at the front meanwhile
    yield [TASKS, task.id, task]
  }
  for (const [name, value] of Object.entries({ ...state, tasks: undefined })) {
    const isParted = isMap(value)
    const [part, records] = isParted ? [name, value] : [WHOLE, { [name]: value }]
    for (const id in records) if (records[id] !== undefined) yield [part, id, records[id]]
  }
}
