import { setImmediate } from 'node:timers/promises'
import { fold, isAs } from '../../shared/record-changes.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { type Part, readParts } from '../base/files.ts'
import { JournaledFile } from '../base/journaled-file.ts'
import { type Entry, replay, WHOLE } from '../base/record-journal.ts'
import { isLarge, type Listed, readContents, writeContents } from './contents.ts'
import { largeOf, type TaskKinds } from './kinds.ts'
import { layoutOf, recordOf, restingTasks, restOf } from './resting.ts'
import type { EngineState } from './state.ts'
import { parseState, StateText } from './state-text.ts'

// The library's document: a save finds the records that differ, and adds them to its journal.

const SLICE = 8 // milliseconds of looking for changes before other work has its turn

interface Row {
  /** What it was when it was last read or saved; nothing while it rests. */
  held?: unknown[]
  /** The last save that looked at it, and the one that changed it. Nobody looks at a task at rest. */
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
  readonly #file: JournaledFile
  readonly #kinds: TaskKinds
  /** By part and id. */
  readonly #rows = new Map<string, Map<string, Row>>()
  /** The number of the last save. */
  saves = 0
  /** Tasks that have gone, and with which save. */
  readonly gone: { id: string; round: number }[] = []
  #round = 0
  /** Another version has written the document: the next start would have to read it whole again. */
  #lacksContents = false

  constructor(file: string, kinds: TaskKinds = {}) {
    this.#file = new JournaledFile(file)
    this.#kinds = kinds
  }

  /** The document as it was last saved. Changes nothing on the disk. */
  read(): EngineState {
    const { state, changes } = this.#readContents() ?? this.#readWhole()
    if (!Array.isArray(Object(state).tasks)) throw new Error('no document')
    replay(changes, state as EngineState & Members, parts)
    const take = (part: string, id: string, value: unknown) => {
      const held = value === undefined ? undefined : fold(value, this.#replaced(part, value))
      this.#part(part).set(id, { held, round: 0, written: 0 })
    }
    for (const task of state.tasks) take(TASKS, task.id, recordOf(task))
    for (const [part, id, value] of othersOf(state)) take(part, id, value)
    return state
  }

  #readContents() {
    const contents = readContents(this.#file.file, layoutOf(this.#kinds))
    if (!contents) return undefined
    const { state, tasks, ...document } = contents
    const resting = restingTasks(this.#kinds, this.#wake)
    state.tasks = tasks.map(([place, known]) => (known ? resting(place, known) : this.#readTask(place)))
    return { state, changes: this.#file.readChanges(document) }
  }

  #readWhole() {
    const { document, changes } = this.#file.read()
    this.#lacksContents = isLarge(document.length)
    return { state: parseState(document), changes }
  }

  #readTask(place: Part): Task {
    const [text] = readParts(this.#file.file, [place])
    return JSON.parse(text!.toString())
  }

  #wake = (place: Part): Task => {
    const task = this.#readTask(place)
    const row = this.#part(TASKS).get(task.id)
    if (row) row.held = fold(task, this.#replaced(TASKS, task))
    return task
  }

  changedAfter(saves: number, id: string): boolean {
    const row = this.#part(TASKS).get(id)
    return !row || row.written > saves
  }

  /**
   * Finds those at rest that have one of these words in them, without waking the others. Whoever has seen enough of a word
   * takes it out.
   */
  *naming(tasks: Task[], words: Set<string>): Generator<Task> {
    const resting = tasks.flatMap(task => {
      const rest = restOf(task)
      return rest ? { task, place: rest.place } : []
    })
    const texts = words.size
      ? readParts(
          this.#file.file,
          resting.map(({ place }) => place),
        )
      : []
    let at = 0
    for (const text of texts) {
      const { task } = resting[at++]!
      if ([...words].some(word => text.includes(word))) yield task
      if (!words.size) return
    }
  }

  #part(name: string): Map<string, Row> {
    let part = this.#rows.get(name)
    if (!part) this.#rows.set(name, (part = new Map()))
    return part
  }

  #replaced = (part: string, value: unknown) => (part === TASKS ? largeOf(this.#kinds, value as Task) : [])

  /** Resolves when all that has changed is on the disk, and before that the files that it names: `flushNamed` sees to it. */
  async write(state: EngineState, flushNamed: () => Promise<void>, isLast: boolean): Promise<void> {
    const text = isLast || this.#file.isLong ? new StateText(this.#kinds, this.#file.file) : undefined
    const changes = await this.#changes(state, text)
    await flushNamed()
    if (changes.length) await this.#file.add(changes.map(({ entry }) => entry))
    for (const { part, id, row } of changes)
      if (row) this.#part(part).set(id, row)
      else {
        this.#part(part).delete(id)
        if (part === TASKS) this.gone.push({ id, round: this.#round })
      }
    this.saves = this.#round
    if (text && (this.#file.isChanged || this.#lacksContents)) await this.#renew(text)
  }

  /**
   * Looks at each record in one moment. If the document is to be written, its text is made in the same. The oldest task comes
   * first: one that another names is always there too. Nobody has changed one that rests. The rest follows in one moment.
   */
  async #changes(state: EngineState, text?: StateText): Promise<Change[]> {
    const round = ++this.#round
    const changes: Change[] = []
    const add = (row: Row | undefined, ...entry: Entry) =>
      changes.push({ part: entry[0], id: entry[1], row, entry: JSON.stringify(entry) })
    const look = (part: string, id: string, value: unknown) => {
      const row = this.#part(part).get(id)
      if (row) row.round = round
      const replaced = this.#replaced(part, value)
      if (!row?.held || !isAs(value, row.held, replaced))
        add({ held: fold(value, replaced), round, written: round }, part, id, value)
      return row
    }
    const { tasks } = state
    const seen: Task[] = [] // whatever goes meanwhile is for the next save, as it is in the text of this one
    let [known, started] = [0, performance.now()]
    for (let done = 1; done <= tasks.length; done++) {
      const task = tasks[tasks.length - done]! // new tasks come in at the front meanwhile
      seen.push(task)
      text?.add(task)
      const value = recordOf(task)
      if (!value || look(TASKS, task.id, value)) known++
      if (!value || performance.now() - started < SLICE) continue
      await setImmediate()
      started = performance.now()
    }
    for (const [part, id, value] of othersOf(state)) look(part, id, value)
    text?.end(state)
    for (const [part, rows] of this.#rows) {
      if (part === TASKS && known === rows.size) continue // most saves remove none, and there may be thousands
      const there = part === TASKS && new Set(seen.map(({ id }) => id))
      for (const [id, row] of rows) if (there ? !there.has(id) : row.round !== round) add(undefined, part, id)
    }
    return changes
  }

  async #renew(text: StateText): Promise<void> {
    let tasks: Listed = []
    const document = await this.#file.renew(text, () => {
      tasks = text.settle()
    })
    const { state } = text
    this.#lacksContents = false
    if (document) await writeContents(this.#file.file, document, { layout: layoutOf(this.#kinds), tasks, state })
  }
}

const isMap = (value: unknown): value is Members => !!value && typeof value === 'object' && !Array.isArray(value)

/** Beside the tasks, an entry of a map is a record, and so is any other member. */
function* othersOf(state: EngineState): Generator<[part: string, id: string, value: unknown]> {
  for (const [name, value] of Object.entries({ ...state, tasks: undefined })) {
    const isParted = isMap(value)
    const [part, records] = isParted ? [name, value] : [WHOLE, { [name]: value }]
    for (const id in records) if (records[id] !== undefined) yield [part, id, records[id]]
  }
}
