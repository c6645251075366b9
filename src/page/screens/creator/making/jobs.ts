import { vocaretLocal } from '../../../state/store.ts'
import type { CreationJob } from '../../../state/types.ts'
import { projectOf } from '../state.ts'
import { snapshot } from './snapshot.ts'

// Rows of the creation queue for work that begins on this page. Later they go by the id of their task.

const { state } = vocaretLocal

export function addJob(creationId: string, stage: string): CreationJob {
  const choices = snapshot()
  const job: CreationJob = {
    id: vocaretLocal.id(),
    projectId: projectOf(creationId),
    creationId,
    title: choices.title,
    status: 'running',
    stage,
    createdAt: Date.now(),
    snapshot: { outputFrame: choices.outputFrame },
    progress: 0,
    error: '',
  }
  state.jobs.unshift(job)
  return job
}

/** The list of tasks may have brought a row of its own by now: there is one for each task. */
export function nameJob(job: CreationJob, taskId: string): void {
  if (job.id === taskId) return
  state.jobs = state.jobs.filter(({ id }) => id !== taskId)
  job.id = taskId
}

export function endJob(job: CreationJob | undefined, status: CreationJob['status'], stage = '', error = ''): void {
  if (job) Object.assign(job, { status, stage, error, progress: status === 'success' ? 100 : job.progress })
}
