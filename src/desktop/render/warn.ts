import type { Task } from '../../shared/tasks/task.ts'

/** Tells the user what a video shows otherwise than they asked for; once, however often it comes up. */
export function warn(task: Task<'render'>, warning: string): void {
  task.warnings = [...new Set([...(task.warnings ?? []), warning])]
}
