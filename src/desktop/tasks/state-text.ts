import type { Task } from '../../shared/tasks/task.ts'
import type { EngineState } from './state.ts'

/** The document as JSON, in pieces, since it grows to tens of megabytes: other work goes on between them. */
export class StateText {
  pieces: Buffer[] = [] // the last one first until its end, like the tasks in them
  #piece: Buffer[] = []

  /** The oldest task comes first. */
  add(task: Task): void {
    // One element of the list, indented as it stands there. Short texts become bytes several times faster than long ones.
    const text = JSON.stringify({ tasks: [task] }, null, 2).slice('{\n  "tasks": [\n'.length, -'\n  ]\n}'.length)
    this.#piece.push(Buffer.from(this.#piece.length || this.pieces.length ? `${text},\n` : text))
  }

  endPiece(): void {
    this.pieces.push(Buffer.concat(this.#piece.reverse()))
    this.#piece = []
  }

  end(state: EngineState): void {
    this.endPiece()
    const rest = JSON.stringify({ ...state, tasks: undefined }, null, 2).slice(0, -'\n}'.length)
    this.pieces = [Buffer.from(`${rest},\n  "tasks": [\n`), ...this.pieces.reverse(), Buffer.from('\n  ]\n}')]
  }
}
