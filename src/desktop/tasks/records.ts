import { setImmediate } from 'node:timers/promises'
import { type Folded, fold, isAs } from '../../shared/record-changes.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { type FileStamp, fileStamp, sameFile } from '../base/file-stamp.ts'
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

/** What a save has to write of a record, and what that is from then on; nothing when it has gone. */
interface Change {
  part: string
  id: string
  now?: Folded
  entry: string
}

type Members = Record<string, unknown>

const TASKS = 'tasks'
const parts = { [TASKS]: { id: (task: Task) => task.id, isNewestFirst: true } } as const

export class RecordStore {
  readonly #file: JournaledFile
  readonly #kinds: TaskKinds
  /** What each record was when it was last read or saved, by part and id; nothing for a task at rest. */
  readonly #held = new Map<string, Map<string, Folded | undefined>>()
  /** The save that has changed a task last. */
  readonly #written = new Map<string, number>()
  /** The number of the last save. */
  saves = 0
  /** Tasks that have gone, and with which save. */
  readonly gone: { id: string; round: number }[] = []
  #round = 0
  /** The document that tasks rest in. */
  #document?: FileStamp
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
    const tasks = this.#part(TASKS)
    for (const task of state.tasks) {
      const record = recordOf(task)
      tasks.set(task.id, record && fold(record, largeOf(this.#kinds, record)))
    }
    for (const [part, records] of Object.entries(othersOf(state))) {
      const held = this.#part(part)
      for (const id of idsOf(records)) held.set(id, fold(records[id]))
    }
    return state
  }

  #readContents() {
    const contents = readContents(this.#file.file, layoutOf(this.#kinds))
    if (!contents) return undefined
    this.#document = fileStamp(this.#file.file)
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

  /** Has somebody else put another document there, such as a backup? Nothing lies in it where it did. */
  #isReplaced = () => !!this.#document && !sameFile(this.#document, fileStamp(this.#file.file))

  #copy = (place: Part): Buffer => {
    const { file } = this.#file
    if (this.#isReplaced()) throw new Error(`${file} is another one`)
    const [text] = readParts(file, [place])
    return text!
  }

  #wake = (place: Part): Task => {
    const task = this.#readTask(place)
    const held = this.#part(TASKS)
    if (held.has(task.id)) held.set(task.id, fold(task, largeOf(this.#kinds, task)))
    return task
  }

  changedAfter(saves: number, id: string): boolean {
    return !this.#part(TASKS).has(id) || (this.#written.get(id) ?? 0) > saves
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
    const isNaming = finderOf(words)
    let at = 0
    for (const text of texts) {
      const { task } = resting[at++]!
      // In a document that somebody else has put there meanwhile others lie here: a deletion would take what is in use.
      if (!text.includes(`"id": ${JSON.stringify(task.id)}`))
        throw new Error('本机任务记录已被替换，请重启客户端后重试')
      if (isNaming(text)) yield task
      if (!words.size) return
    }
  }

  #part(name: string): Map<string, Folded | undefined> {
    let part = this.#held.get(name)
    if (!part) this.#held.set(name, (part = new Map()))
    return part
  }

  /** Resolves when all that has changed is on the disk, and before that the files that it names: `flushNamed` sees to it. */
  async write(state: EngineState, flushNamed: () => Promise<void>, isLast: boolean): Promise<void> {
    let text: StateText | undefined
    let changes: Change[] | undefined
    while (!changes) {
      text = isLast || this.#file.isLong ? new StateText(this.#kinds, this.#copy) : undefined
      changes = await this.#changes(state, text)
    }
    await flushNamed()
    if (changes.length) await this.#file.add(changes.map(({ entry }) => entry))
    for (const { part, id, now } of changes) {
      if (now === undefined) this.#part(part).delete(id)
      else this.#part(part).set(id, now)
      if (part !== TASKS) continue
      if (now === undefined) this.gone.push({ id, round: this.#round })
      else this.#written.set(id, this.#round)
    }
    this.saves = this.#round
    if (text && (this.#file.isChanged || this.#lacksContents)) await this.#renew(text)
  }

  /**
   * Looks at each record in one moment. If the document is to be written, its text is made in the same. The oldest task comes
   * first: one that another names is always there too. Nobody has changed one that rests. The rest follows in one moment.
   * Answers nothing when a deletion has come meanwhile: it is saved as a whole, or not at all.
   */
  async #changes(state: EngineState, text?: StateText): Promise<Change[] | undefined> {
    this.#round++
    const changes: Change[] = []
    const add = (now: Folded | undefined, ...entry: Entry) =>
      changes.push({ part: entry[0], id: entry[1], now, entry: JSON.stringify(entry) })
    /** Was the record there before? */
    const look = (part: string, id: string, value: unknown, replaced?: readonly string[]): boolean => {
      const held = this.#part(part).get(id)
      if (held === undefined || !isAs(value, held, replaced)) add(fold(value, replaced), part, id, value)
      return held !== undefined
    }
    const { tasks } = state
    let [kept, started] = [0, performance.now()]
    for (let done = 1; done <= tasks.length; done++) {
      const task = tasks[tasks.length - done]! // new tasks come in at the front meanwhile
      text?.add(task)
      const record = recordOf(task)
      if (!record || look(TASKS, task.id, record, largeOf(this.#kinds, record))) kept++
      if (!record || performance.now() - started < SLICE) continue
      await setImmediate()
      started = performance.now()
    }
    if (state.tasks !== tasks) return undefined
    /** Most saves remove nothing: then all that were there have been seen. */
    const lookForGone = (part: string, kept: number, there: () => Iterable<string>) => {
      const held = this.#part(part)
      if (kept === held.size) return
      const ids = new Set(there())
      for (const id of held.keys()) if (!ids.has(id)) add(undefined, part, id)
    }
    lookForGone(TASKS, kept, () => tasks.map(({ id }) => id))
    const others = othersOf(state)
    for (const part of new Set([...this.#held.keys(), ...Object.keys(others)])) {
      if (part === TASKS) continue
      const records = others[part] ?? {}
      const ids = idsOf(records)
      lookForGone(part, ids.filter(id => look(part, id, records[id])).length, () => ids)
    }
    text?.end(state)
    return changes
  }

  async #renew(text: StateText): Promise<void> {
    let tasks: Listed = []
    const document = await this.#file.renew(text, () => {
      tasks = text.settle()
      this.#document = fileStamp(this.#file.file)
    })
    const { state } = text
    this.#lacksContents = false
    if (document) await writeContents(this.#file.file, document, { layout: layoutOf(this.#kinds), tasks, state })
    else if (this.#isReplaced()) await this.#file.moveOn().catch(() => {}) // it stays as it is then
  }
}

/**
 * Tells whether a text has one of these words in it. There may be thousands, but ids of one kind begin alike, up to their
 * first hyphen: only their beginnings are looked for.
 */
function finderOf(words: Set<string>): (text: Buffer) => boolean {
  const lengths = new Map<string, Set<number>>()
  for (const word of words) {
    const start = word.slice(0, word.indexOf('-') + 1) || word
    if (!lengths.has(start)) lengths.set(start, new Set())
    lengths.get(start)!.add(Buffer.byteLength(word))
  }
  return text => {
    for (const [start, ends] of lengths)
      for (let at = text.indexOf(start); at >= 0; at = text.indexOf(start, at + 1))
        for (const length of ends) if (words.has(text.toString('utf8', at, at + length))) return true
    return false
  }
}

const isMap = (value: unknown): value is Members => !!value && typeof value === 'object' && !Array.isArray(value)

const idsOf = (records: Members): string[] => Object.keys(records).filter(id => records[id] !== undefined)

/** Beside the tasks, an entry of a map is a record, and so is any other member. */
function othersOf({ tasks: _, ...members }: EngineState): Record<string, Members> {
  const others: Record<string, Members> = { [WHOLE]: {} }
  for (const [name, value] of Object.entries(members))
    if (isMap(value)) others[name] = value
    else others[WHOLE]![name] = value
  return others
}
