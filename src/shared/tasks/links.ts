import type { Task, TaskBase, TaskLinks } from './task.ts'

// How a piece of work hangs together with others.

/** The creation that something was made for, or the project when it was made for none. */
export const creationOf = ({ creationId, projectId }: Pick<TaskLinks, 'creationId' | 'projectId'>): string =>
  creationId || projectId || ''

/** The task that carries this one on as a part of its own work. */
export const wholeOf = ({ payload }: { payload: TaskLinks }): string | undefined =>
  payload.segmentOf || payload.localSegmentOf || payload.alignmentParent

/** Has a call been answered without bringing anything? Asked again, it would bring the same: only a new one can help. */
export const wasUseless = ({ needsNewCall, status }: Pick<TaskBase, 'needsNewCall' | 'status'>): boolean =>
  !!needsNewCall && status !== 'succeeded' && status !== 'planned'

/** Did it fail with some of its parts made? They are paid for: another try goes on with them. */
export const isPaidInPart = ({ status, submitted, billing, needsNewCall }: TaskBase): boolean =>
  status === 'failed' && !submitted && !!billing?.charge && !needsNewCall

/** The attempt that speaks for a task: itself, or what the user had tried in its place after it had brought nothing. */
export function lastAttempt<T extends TaskBase>(task: T, tasks: TaskBase[]): T {
  const isFinished = task.status === 'succeeded' || task.status === 'planned'
  const next = isFinished ? undefined : tasks.find(({ id }) => id === task.retryTaskId)
  return next ? lastAttempt(next as T, tasks) : task
}

/** Did the user have the same written or spoken again? */
export const isRepeated = ({ operation, retryTaskId }: Task, tasks: Task[]): boolean =>
  operation !== 'render' && !!retryTaskId && tasks.some(next => next.id === retryTaskId)

/** Was the planning of this render tried again by a newer one? */
export const isReplanned = ({ id, retryTaskId }: Task, tasks: Task[]): boolean =>
  !!retryTaskId &&
  tasks.some(next => next.id === retryTaskId && next.operation === 'render' && next.payload.planningRetryOf === id)
