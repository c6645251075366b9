import { setImmediate } from 'node:timers/promises'
import type { Task } from '../../shared/tasks/task.ts'
import type { EngineState } from './state.ts'

const SLICE = 8 // milliseconds of writing out before other work has its turn

/**
 * The document as JSON, in pieces, since it grows to tens of megabytes and is written after nearly every change.
 * Each record is written out at one moment, the oldest first: a task that another one names is always there too.
 */
export async function stateText(state: EngineState): Promise<Buffer[]> {
  const { tasks } = state
  const pieces: Buffer[] = [] // the last one first, like the tasks in them
  let slice: Buffer[] = []
  let started = performance.now()
  for (let done = 0; done < tasks.length; done++) {
    if (done) slice.push(BETWEEN)
    slice.push(taskText(tasks[tasks.length - 1 - done]!)) // new tasks come in at the front meanwhile
    if (performance.now() - started < SLICE && done < tasks.length - 1) continue
    pieces.push(Buffer.concat(slice.reverse()))
    slice = []
    await setImmediate()
    started = performance.now()
  }
  const rest = JSON.stringify({ ...state, tasks: undefined }, null, 2).slice(0, -'\n}'.length)
  return [Buffer.from(`${rest},\n  "tasks": [\n`), ...pieces.reverse(), Buffer.from('\n  ]\n}')]
}

const BETWEEN = Buffer.from(',\n')

/** One element of the list, indented as it stands there. Short texts become bytes several times faster than long ones. */
const taskText = (task: Task): Buffer =>
  Buffer.from(JSON.stringify({ tasks: [task] }, null, 2).slice('{\n  "tasks": [\n'.length, -'\n  ]\n}'.length))
