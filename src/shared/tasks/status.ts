import type { TaskStatus } from './task.ts'

// What each status of a task means for everybody who asks about one.

interface StatusRule {
  /** Somebody is at it now; after the end of the process nobody is. */
  working?: true
  /** The same, or it is about to begin. */
  active?: true
  /** A service may be at it, so it can be asked for. */
  atService?: true
  /** It has begun, and how it ends is open. */
  begun?: true
  /** The same, or it is about to begin. */
  open?: true
  /** The same request goes on with it; after any other a fresh one gets a task of its own. */
  reused?: true
  /** Its last run has told how it ended. */
  ended?: true
  /** Nothing more can come of it. */
  over?: true
}

const working = { working: true, active: true, atService: true, begun: true, open: true, reused: true } as const
const over = { ended: true, over: true } as const

const rules: Record<TaskStatus, StatusRule> = {
  new: { active: true, open: true, reused: true },
  queued: working,
  running: working,
  downloading: working,
  unknown: { atService: true, begun: true, open: true, reused: true },
  interrupted: { begun: true, open: true, reused: true },
  planned: { reused: true },
  'download-lost': { reused: true, ended: true },
  succeeded: over,
  failed: over,
  cancelled: over,
  paused: {},
}

/** Records may come from a newer version. */
export const isStatus = (status: string): status is TaskStatus => Object.hasOwn(rules, status)

export const taskRule = ({ status }: { status: TaskStatus }): StatusRule => rules[status]
