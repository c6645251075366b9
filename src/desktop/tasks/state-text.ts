import { constants } from 'node:buffer'
import type { Task } from '../../shared/tasks/task.ts'
import type { Part } from '../base/files.ts'
import type { Listed } from './contents.ts'
import type { TaskKinds } from './kinds.ts'
import { type Known, knownOf, recordOf, restOf } from './resting.ts'
import type { EngineState } from './state.ts'

interface Piece {
  task: Task
  /** Its text, or where that lies in the document that there is. */
  text: Buffer | Part
  known?: Known
}

const AT_ONCE = 1 << 20 // bytes that are written in one go
const BETWEEN = Buffer.from(',\n')
const [START, TASK, END] = ['\n  "tasks": [\n', '\n    }', '\n  ]']

/**
 * The document as JSON, in pieces, since it grows to hundreds of megabytes. Tasks at rest are copied from the document that
 * there is.
 */
export class StateText {
  readonly #kinds: TaskKinds
  readonly #read: (place: Part) => Buffer
  /** The oldest comes first. */
  readonly #tasks: Piece[] = []
  #around = ''

  /** `read` copies from the document that there is. */
  constructor(kinds: TaskKinds, read: (place: Part) => Buffer) {
    this.#kinds = kinds
    this.#read = read
  }

  /** The oldest task comes first. */
  add(task: Task): void {
    const record = recordOf(task)
    if (record) this.#tasks.push({ task, text: Buffer.from(indented(record)), known: knownOf(this.#kinds, record) })
    else {
      const { place, known } = restOf(task)!
      this.#tasks.push({ task, text: place, known })
    }
  }

  /** The rest comes last. */
  end(state: EngineState): void {
    this.#around = JSON.stringify({ ...state, tasks: undefined }, null, 2).slice(0, -'\n}'.length)
  }

  /** All but the tasks. */
  get state(): string {
    return `${this.#around}}`
  }

  *[Symbol.iterator](): Generator<Buffer> {
    let pieces: Buffer[] = [Buffer.from(`${this.#around},${START}`)]
    let bytes = 0
    for (const [at, text] of this.#runs().entries()) {
      const piece = Array.isArray(text) ? this.#read(text) : text
      pieces.push(...(at ? [BETWEEN] : []), piece)
      bytes += piece.length
      if (bytes < AT_ONCE) continue
      yield Buffer.concat(pieces)
      pieces = []
      bytes = 0
    }
    yield Buffer.concat([...pieces, Buffer.from(`${END}\n}`)])
  }

  /** The texts of the tasks as they are written; what stands side by side in the old document is read in one go. */
  #runs(): Piece['text'][] {
    const runs: Piece['text'][] = []
    for (const { text } of this.#tasks.toReversed()) {
      const last = runs.at(-1)
      const goesOn = Array.isArray(text) && Array.isArray(last) && text[0] === last[0] + last[1] + BETWEEN.length
      if (goesOn && last[1] < AT_ONCE) runs[runs.length - 1] = [last[0], text[0] + text[1] - last[0]]
      else runs.push(text)
    }
    return runs
  }

  /** To be called when this has taken the place of the document: what lay there lies elsewhere. */
  settle(): Listed {
    let at = Buffer.byteLength(this.#around) + ','.length + START.length
    return this.#tasks.toReversed().map(({ task, text, known }) => {
      const place: Part = [at, Array.isArray(text) ? text[1] : text.length]
      at += place[1] + BETWEEN.length
      const rest = restOf(task)
      if (rest) rest.place = place
      return [place, known]
    })
  }
}

/** A task as it stands in the document. */
const indented = (task: Task): string =>
  JSON.stringify({ tasks: [task] }, null, 2).slice('{'.length + START.length, -`${END}\n}`.length)

/** Reads a document, task by task when it is longer than a text can be. */
export function parseState(document: Buffer, longest = constants.MAX_STRING_LENGTH): EngineState {
  if (document.length <= longest) return JSON.parse(document.toString())
  const tasks: Task[] = []
  const start = document.indexOf(START)
  const end = document.indexOf(END, start)
  for (let at = start + START.length, next = 0; at < end; at = next + BETWEEN.length) {
    next = document.indexOf(TASK, at) + TASK.length
    tasks.push(JSON.parse(document.toString('utf8', at, next)))
  }
  const around = document.toString('utf8', 0, start) + START + document.toString('utf8', end)
  return { ...JSON.parse(around), tasks }
}
