import { constants } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import type { Task } from '../../shared/tasks/task.ts'
import type { Place, Shelf } from './shelf.ts'
import type { EngineState } from './state.ts'

/** A text, or where it lies in the document that there is. */
type Text = Buffer | Place

interface Member {
  task: Task
  name: string
  text: Text
}

interface Piece {
  text: Text
  /** The number of the large member that it is. */
  member?: number
}

/** The same document without its large members: texts that begin with the mark tell the number of one. */
export interface ShortText {
  mark: string
  places: Place[]
  state: string
}

const AT_ONCE = 1 << 20 // bytes that are written in one go

/**
 * The document as JSON, in pieces, since it grows to hundreds of megabytes. Large members that nobody has asked for are
 * copied from the document that there is.
 */
export class StateText {
  readonly #shelf: Shelf
  readonly #mark = randomUUID()
  readonly #members: Member[] = []
  /** Large members, and what stands around them; the last comes first until the end. */
  #pieces: Piece[] = []
  #short: string[] = []

  constructor(shelf: Shelf) {
    this.#shelf = shelf
  }

  /** The oldest task comes first. */
  add(task: Task, large: readonly string[]): void {
    const short = Object.fromEntries(
      Object.keys(task).map(name => [name, large.includes(name) ? this.#apart(task, name) : task[name as keyof Task]]),
    )
    // One element of the list, indented as it stands there.
    const text = JSON.stringify({ tasks: [short] }, null, 2).slice('{\n  "tasks": [\n'.length, -'\n  ]\n}'.length)
    const pieces = (this.#pieces.length ? `${text},\n` : text)
      .split(new RegExp(`"${this.#mark}(\\d+)"`))
      .map((piece, at): Piece => {
        const member = at % 2 ? Number(piece) : undefined
        return member === undefined ? { text: Buffer.from(piece) } : { text: this.#members[member]!.text, member }
      })
    this.#pieces.push(...pieces.reverse())
    this.#short.push(JSON.stringify(short))
  }

  #apart(task: Task, name: string): unknown {
    const place = this.#shelf.placeOf(task, name)
    const value = place ?? task[name as keyof Task]
    if (typeof value !== 'object' || value === null) return value
    return this.#mark + (this.#members.push({ task, name, text: place ?? indented(value) }) - 1)
  }

  end(state: EngineState): void {
    const rest = JSON.stringify({ ...state, tasks: undefined }, null, 2).slice(0, -'\n}'.length)
    const [start, end] = [`${rest},\n  "tasks": [\n`, '\n  ]\n}'].map(text => ({ text: Buffer.from(text) }))
    this.#pieces = [start!, ...this.#pieces.reverse(), end!]
    this.#short = [rest, ',"tasks":[', this.#short.reverse().join(), ']}']
  }

  *[Symbol.iterator](): Generator<Buffer> {
    let pieces: Buffer[] = []
    let bytes = 0
    for (const { text } of this.#pieces) {
      const piece = Array.isArray(text) ? this.#shelf.bytes(text) : text
      pieces.push(piece)
      bytes += piece.length
      if (bytes < AT_ONCE) continue
      yield Buffer.concat(pieces)
      pieces = []
      bytes = 0
    }
    yield Buffer.concat(pieces)
  }

  /** To be called when this has taken the place of the document: what lay there lies elsewhere. */
  settle(): ShortText {
    const places: Place[] = []
    let at = 0
    for (const { text, member } of this.#pieces) {
      const length = Array.isArray(text) ? text[1] : text.length
      if (member !== undefined) places[member] = [at, length]
      at += length
    }
    for (const [member, { task, name }] of this.#members.entries()) this.#shelf.move(task, name, places[member]!)
    return { mark: this.#mark, places, state: this.#short.join('') }
  }
}

/** The text of a member of a task, as it stands in the document. */
const indented = (value: object) =>
  Buffer.from(JSON.stringify([[[value]]], null, 2).slice('[\n  [\n    [\n      '.length, -'\n    ]\n  ]\n]'.length))

const [START, TASK, END] = ['\n  "tasks": [\n', '\n    }', '\n  ]']

/** Reads a document, task by task when it is longer than a text can be. */
export function parseState(document: Buffer, longest = constants.MAX_STRING_LENGTH): EngineState {
  if (document.length <= longest) return JSON.parse(document.toString())
  const tasks: Task[] = []
  const start = document.indexOf(START)
  const end = document.indexOf(END, start)
  for (let at = start + START.length, next = 0; at < end; at = next + ',\n'.length) {
    next = document.indexOf(TASK, at) + TASK.length
    tasks.push(JSON.parse(document.toString('utf8', at, next)))
  }
  const around = document.toString('utf8', 0, start) + START + document.toString('utf8', end)
  return { ...JSON.parse(around), tasks }
}
