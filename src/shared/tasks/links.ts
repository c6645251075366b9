import type { Task, TaskLinks } from './task.ts'

// How a piece of work hangs together with others.

/** The creation that something was made for, or the project when it was made for none. */
export const creationOf = ({ creationId, projectId }: Pick<TaskLinks, 'creationId' | 'projectId'>): string =>
  creationId || projectId || ''

/** The task that carries this one on as a part of its own work. */
export const wholeOf = ({ payload }: { payload: TaskLinks }): string | undefined =>
  payload.segmentOf || payload.localSegmentOf || payload.alignmentParent

/** Did the user have the same written again? */
export const isRewritten = ({ operation, retryTaskId }: Task, tasks: Task[]): boolean =>
  operation === 'write' && tasks.some(next => next.id === retryTaskId)

/** Was the planning of this render tried again by a newer one? */
export const isReplanned = ({ id, retryTaskId }: Task, tasks: Task[]): boolean =>
  !!retryTaskId &&
  tasks.some(next => next.id === retryTaskId && next.operation === 'render' && next.payload.planningRetryOf === id)
