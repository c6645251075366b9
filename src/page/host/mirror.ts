import { taskRule } from '../../shared/tasks/status.ts'
import type { TaskLinks, TaskStatus, TaskView } from '../../shared/tasks/task.ts'
import type { CreationJob, MusicJob } from '../state/types.ts'

// Rows of the creation queue and of the music list, made from the tasks of the back end.

type Shown = Pick<CreationJob, 'status' | 'stage'>

const SHOWN: Partial<Record<TaskStatus, Shown>> = {
  planned: { status: 'queued', stage: '画面安排已保存' },
  unknown: { status: 'failed', stage: '待查询原任务' },
  interrupted: { status: 'failed', stage: '可继续原合成' },
  failed: { status: 'failed', stage: '操作未完成' },
  'download-lost': { status: 'failed', stage: '下载结果待核对' },
}

/** Brings the queue up to date, newest first. Rows only leave it by a deletion. */
export function mirrorQueue(jobs: CreationJob[], tasks: TaskView[]): void {
  const byId = new Map(tasks.map(task => [task.id, task]))
  const rows = new Map(jobs.map(job => [job.id, job]))
  for (const task of tasks.toReversed()) {
    const { operation, payload, status } = task
    if ((operation !== 'talk' && operation !== 'render') || task.detached || task.internal || payload.segmentOf)
      continue
    let job = rows.get(task.id)
    if (!job) {
      const talk = operation === 'talk' ? task : byId.get(payload.mainId!)
      jobs.unshift((job = newJob(task, byId.get(talk?.payload.speechId ?? ''))))
    }
    const done: Shown = { status: 'success', stage: operation === 'talk' ? '口播已生成' : '成片已生成' }
    Object.assign(job, {
      ...(status === 'succeeded' ? done : (SHOWN[status] ?? { status: 'running', stage: '正在处理' })),
      error: task.message ?? '',
      progress: task.progress ?? (status === 'succeeded' ? 100 : 0),
    })
  }
}

function newJob({ id, createdAt, payload }: TaskView, speech: TaskView | undefined): CreationJob {
  const { text = '' }: TaskLinks & { text?: string } = speech?.payload ?? {}
  const title = text.slice(0, 24) || '口播创作'
  return {
    id,
    projectId: payload.projectId,
    creationId: payload.creationId,
    title,
    createdAt,
    snapshot: { outputFrame: payload.outputFrame },
  } as CreationJob
}

const MUSIC: Partial<Record<TaskStatus, MusicJob['status']>> = { succeeded: 'success', failed: 'failed' }

/** Another try stands for what was of no use. */
export const mirrorMusic = (tasks: TaskView[]): MusicJob[] =>
  tasks
    .filter(({ operation, detached, retryTaskId }) => operation === 'music' && !detached && !retryTaskId)
    .map(task => {
      const { projectId, name, duration }: TaskLinks & { name?: string; duration?: number } = task.payload
      return {
        id: task.id,
        project: projectId,
        name,
        targetDuration: duration,
        status: MUSIC[task.status] ?? (taskRule(task).active ? 'running' : 'paused'),
        error: task.message ?? '',
        assetId: (task as { assetId?: string }).assetId,
      }
    })
