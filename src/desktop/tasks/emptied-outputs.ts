import { existsSync } from 'node:fs'
import { setImmediate } from 'node:timers/promises'
import { wholeOf } from '../../shared/tasks/links.ts'
import type { Task } from '../../shared/tasks/task.ts'
import type { Engine } from './engine.ts'
import { restoreOutputs } from './execution.ts'

/**
 * Brings the files of finished tasks back that a power cut has emptied, one after the other. What is missing altogether
 * may have been removed to make room: it comes back when it is asked for.
 */
export async function restoreEmptied(engine: Engine, isOwn: (task: Task) => boolean): Promise<void> {
  for (const task of [...engine.state.tasks]) {
    await setImmediate() // there may be thousands, on a slow disk
    const file = engine.state.files[task.outputId ?? '']
    if (!file || wholeOf(task) || task.detached || !isOwn(task) || !engine.isLost(task) || !existsSync(file)) continue
    await restoreOutputs(engine, task).catch(() => {}) // stands on the task
  }
}
