import type { Task } from '../../../shared/tasks/task.ts'
import { StillOpen } from '../../models/charging.ts'
import type { Engine } from '../../tasks/engine.ts'
import type { ResumeOptions } from '../../tasks/kinds.ts'
import { forgetUpload, isRepeatable } from './talk-submission.ts'

// A talk may have been handed to the service without an id coming back. It goes on only at the user's word: with a new
// task when the account server confirms that nothing was received, else by asking for the id with the same upload.

const replacements = new Map<string, Promise<Task<'talk'>>>()

/** The task to go on with: the given one, or the one that takes its place. */
export async function confirmedTalk(
  engine: Engine,
  task: Task<'talk'>,
  { retryUnsubmitted }: ResumeOptions,
): Promise<Task<'talk'>> {
  const charged = engine.gateway.isMetered() && task.payload.executionMode !== 'local'
  if (task.payload.segmentOf || !charged || engine.inflight.has(task.id)) return task
  const lost = [task, ...childTalks(engine, task)].filter(({ submitted, remoteId }) => submitted && !remoteId)
  if (!lost.length) return task
  if (!retryUnsubmitted) throw new Error('原任务提交结果需核对，请在创作内容点击生成口播视频继续')
  const pending = replacements.get(task.id) ?? replace(engine, task, lost).finally(() => replacements.delete(task.id))
  replacements.set(task.id, pending)
  return pending
}

async function replace(engine: Engine, task: Task<'talk'>, lost: Task<'talk'>[]): Promise<Task<'talk'>> {
  if (task.replacedBy) {
    const next = engine.find('talk', task.replacedBy)
    if (!next) throw new Error('后续任务记录缺失，请保留原任务核对')
    return next
  }
  try {
    await engine.gateway.cancelUnsubmitted(task)
  } catch (error) {
    // No answer is no "no": the operation may be closed, and is asked about again before anything is sent.
    if (error instanceof StillOpen && lost.every(talk => isRepeatable(engine, talk))) return task
    throw error
  }
  for (const talk of lost) {
    Object.assign(talk, { status: 'cancelled', cancelledBeforeSubmission: true })
    await forgetUpload(engine, talk)
  }
  Object.assign(task, {
    status: 'cancelled',
    cancelledBeforeSubmission: true,
    billing: { settled: true, charge: 0 },
  })
  await engine.save()
  const next = await engine.task('talk', task.payload, { fresh: true })
  task.replacedBy = next.id
  await engine.save()
  return next
}

const childTalks = (engine: Engine, { id }: Task<'talk'>): Task<'talk'>[] =>
  engine.all('talk').filter(({ payload }) => payload.segmentOf === id)
