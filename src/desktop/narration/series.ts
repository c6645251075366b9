import { wholeOf } from '../../shared/tasks/links.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { Task } from '../../shared/tasks/task.ts'
import type { Engine } from '../tasks/engine.ts'
import { orAnew } from './remote-job.ts'

/**
 * Works through the stored parts of a long operation, one after another. Each part has a task of its own, so that a
 * later run goes on with the part that is missing. While such a task is open at its service, the whole is open too.
 */
export async function series<P extends { taskId?: string }, R>(
  engine: Engine,
  parent: Task,
  parts: P[],
  work: (part: P, index: number, fresh: boolean) => Promise<R>,
): Promise<R[]> {
  const results: R[] = []
  for (const [index, part] of parts.entries()) {
    const child = () => childOf(engine, parent, index)
    try {
      results.push(await orAnew(child, fresh => work(part, index, fresh)))
    } catch (error) {
      if (isAtService(child())) await engine.notify(parent, 'unknown', { message: (error as Error).message })
      throw error
    } finally {
      part.taskId = child()?.id
      await engine.save()
    }
  }
  return results
}

const isAtService = (task: Task | undefined) => !!task && (taskRule(task).atService || task.status === 'download-lost')

const childOf = (engine: Engine, { id, operation }: Task, index: number): Task | undefined =>
  engine
    .all(operation)
    .find(({ payload }) => wholeOf({ payload }) === id && 'segmentIndex' in payload && payload.segmentIndex === index)
