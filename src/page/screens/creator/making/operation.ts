import type { HostFailure } from '../../../../shared/contract.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { render } from '../../../frame/render.ts'
import { failureTakers } from '../../../frame/run.ts'
import { readAccount } from '../../../host/account.ts'
import { vocaretLive } from '../../../host/live.ts'
import { status } from '../../../kit/notice.ts'
import { shell } from '../../../state/shell-state.ts'
import { save } from '../draft.ts'
import { assertFunds, type PaidAction } from '../fees.ts'
import { session } from '../session.ts'
import { type Busy, type CreatorSession, creator, type ErrorTarget, isShown, liveTasks, messageOf } from '../state.ts'
import { follow, followTask } from './follow.ts'
import { addJob, endJob, nameJob } from './jobs.ts'

/** One thing that a creation asks of the back end. */
export interface Operation<R extends object> {
  busy: Exclude<Busy, '' | 'checking'>
  /** Beside what a failure is shown. */
  target?: ErrorTarget
  /** Said of a failure that has no words of its own. */
  otherwise?: string
  /** Paid work: price and balance are looked at first, and work whose end is open is followed, not repeated. */
  pays?: PaidAction
  /** Looks whether it can be done, and puts away what it will replace. */
  prepare?: () => void
  /** What its row in the queue says while it runs, and when it is done. */
  job?: { doing: string; done: string }
  call: () => Promise<R>
  /** Takes the answer, unless the choices that it was made from have changed. */
  keep?: (answer: R, owner: string) => void
  /** Shows a failure in a place of its own. */
  failed?: (message: string, own: CreatorSession) => void
  /** Runs at the end, however it came out. */
  after?: (own: CreatorSession, owner: string) => void
}

/** A refusal that is shown beside something else than the failures of its operation. */
export const refusal = (message: string, target?: ErrorTarget) => Object.assign(new Error(message), { target })

/** Runs it for the open creation, one at a time. Tells whether its answer is in use. */
export async function operation<R extends object>(wanted: Operation<R>): Promise<boolean> {
  const { busy, target = '', otherwise, pays, prepare, job, call, keep, failed, after } = wanted
  const owner = creator.creationId
  const own = session()
  if (own.busy) return false
  const redraw = () => isShown(owner) && render()
  if (pays && (!(await priceHolds(own, pays, redraw)) || creator.creationId !== owner)) return false
  let kept = false
  try {
    prepare?.()
    Object.assign(own, { busy, error: '', errorTarget: target, activeTaskId: '', generationStartedAt: Date.now() })
    if (job) own.activeJob = addJob(owner, job.doing)
    const { revision } = own
    redraw()

    const answer = await call()
    if (own.activeJob && 'id' in answer) nameJob(own.activeJob, String(answer.id))
    kept = creator.sessions.get(owner) === own && own.revision === revision
    if (kept) keep?.(answer, owner)
    endJob(own.activeJob, 'success', kept ? job?.done : '原任务已完成，可在任务恢复中查看')
  } catch (error) {
    const message = messageOf(error, otherwise)
    failureTakers.some(takes => takes(error as HostFailure)) // such as the way to more credits
    const task = pays && (await goesOn(own.activeTaskId))
    if (task) {
      follow(own, task, busy)
      followTask(task) // no event may come any more
    } else {
      endJob(own.activeJob, 'failed', '操作未完成', message)
      if (failed) failed(message, own)
      else Object.assign(own, { error: message, errorTarget: (error as { target?: ErrorTarget }).target ?? target })
    }
  } finally {
    if (!own.autoAttached) own.busy = ''
    own.activeJob = undefined
    after?.(own, owner)
    save(owner)
    redraw()
    if (pays) readAccount().catch(() => {}) // the balance in the top row is old now
  }
  return kept
}

/** Nothing has begun yet when a price has changed: a word beside the button is enough. */
async function priceHolds(own: CreatorSession, action: PaidAction, redraw: () => unknown): Promise<boolean> {
  own.busy = 'checking'
  redraw()
  const refused = await assertFunds(action).then(
    () => '',
    error => messageOf(error, '费用尚未确认，请等待用量计算完成'),
  )
  own.busy = ''
  if (!refused) return true
  redraw()
  if (shell.data.account.loggedIn) status(refused)
  return false
}

/** The task of a failed call, if the back end goes on finding out how it ended, or has found that it is done. */
async function goesOn(id: string): Promise<TaskView | undefined> {
  if (!id) return undefined
  await vocaretLive.refreshTasks().catch(() => {})
  const task = liveTasks().find(one => one.id === id)
  const isOpen = task?.status === 'unknown' && task.remoteId && !task.recoveryPaused
  return isOpen || task?.status === 'succeeded' ? task : undefined
}
