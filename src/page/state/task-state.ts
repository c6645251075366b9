import { taskRule } from '../../shared/tasks/status.ts'
import type { TaskView } from '../../shared/tasks/task.ts'

// Task views reach the page by two ways that overtake each other: single events, and whole lists that it asked for.

/** The copy to keep of two of one task: progress is never undone within an attempt. */
export function merge(previous: TaskView | undefined, incoming: TaskView): TaskView {
  if (!previous) return { ...incoming }
  const newer = (incoming.progressAttempt ?? 0) - (previous.progressAttempt ?? 0)
  if (newer < 0 || (!newer && isLate(previous, incoming))) return previous
  const payload = { ...previous.payload, ...incoming.payload } // a first list tells only some of it
  const kept = { ...previous, ...incoming, payload } as TaskView
  if (!newer && Number.isFinite(previous.progress) && Number.isFinite(incoming.progress))
    kept.progress = Math.max(previous.progress!, incoming.progress!)
  return kept
}

function isLate(previous: TaskView, incoming: TaskView): boolean {
  const [before, now] = [previous.eventSequence ?? 0, incoming.eventSequence ?? 0]
  if (now < before || (taskRule(previous).ended && !taskRule(incoming).ended)) return true
  return !now && !before && (incoming.updatedAt ?? 0) < (previous.updatedAt ?? 0)
}

export const vocaretTaskState = {
  merge,

  /** Takes one event into the list. */
  event(tasks: TaskView[], incoming: TaskView): void {
    const at = tasks.findIndex(({ id }) => id === incoming.id)
    if (at < 0) tasks.unshift(merge(undefined, incoming))
    else tasks[at] = merge(tasks[at], incoming)
  },

  /**
   * Takes a whole list that was asked for while `known` were in the current one. A task that is missing from it was
   * deleted if it was known then, and is too new for it otherwise.
   */
  snapshot(current: TaskView[], rows: TaskView[], known: ReadonlySet<string> = new Set()): TaskView[] {
    const listed = new Set(rows.map(({ id }) => id))
    const held = new Map(current.map(task => [task.id, task]))
    const newer = current.filter(({ id }) => !listed.has(id) && !known.has(id))
    return [...newer.reverse(), ...rows.map(row => merge(held.get(row.id), row))]
  },

  /** Takes a list that tells only what is new. */
  news(current: TaskView[], rows: TaskView[], gone: string[]): TaskView[] {
    const tasks = gone.length ? current.filter(({ id }) => !gone.includes(id)) : current
    for (const row of rows.toReversed()) vocaretTaskState.event(tasks, row)
    return tasks
  },

  /** Does the task wait for the user? */
  attention: (task: Pick<TaskView, 'attentionRequired' | 'executing' | 'recoveryPaused' | 'status'>): boolean =>
    task.attentionRequired ||
    (!task.executing && (!!task.recoveryPaused || task.status === 'unknown' || task.status === 'interrupted')),
}
