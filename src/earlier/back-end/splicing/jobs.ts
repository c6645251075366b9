/*
 * Keeps the rows of the tasks table, from the first queued state to the later changes of status
 * and progress. New jobs pass through one helper that fixes their starting state, and its callers
 * open the transaction, so a batch and its jobs, or an edit and its job, are written together.
 * Requests are checked before their transaction starts, so a refused one writes nothing. What a
 * batch was made of travels inside each job's config as JSON, while columns such as batch_id and
 * combination serve lookups.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { isAbsolute, resolve } from 'node:path'
import { type Job, now, parsed, type WorkConfig } from '../../../desktop/works/database/records.ts'
import type { Store, Value } from '../../../desktop/works/database/store.ts'

// Jobs that splice a work together, one by one or as a batch.

type NewJob = Pick<Job, 'project_id' | 'type' | 'output_path'> & Partial<Job> & { config: string }

/**
 * Expects to run inside the caller's transaction and opens none itself.
 */
function queue(store: Store, job: NewJob): string {
  const id = job.id ?? randomUUID()
  // The order of the spread matters: a job may bring its own created_at, as those of a batch do,
  // but its id, status, progress and phase are set last and cannot be overridden.
  store.put('tasks', { created_at: now(), ...job, id, status: 'queued', progress: 0, phase: '排队中' })
  return id
}

export function createTask(
  store: Store,
  projectId: string,
  config: object,
  output: string,
  {
    batchId = null,
    combination = null,
    type = 'splice',
  }: { batchId?: string | null; combination?: string | null; type?: string } = {},
): string {
  store.assertProject(projectId)
  const job = { project_id: projectId, type, config: JSON.stringify(config), output_path: output }
  return store.transaction(() => queue(store, { ...job, batch_id: batchId, combination }))
}

/**
 * Statuses of a job that isn't over. Such a job still holds its output path and can't be the
 * source of an edit.
 */
const OPEN = ['queued', 'running', 'canceling', 'waiting_balance']

/** Makes a new work out of one that was edited. */
export function createEditedTask(
  store: Store,
  sourceId: string,
  owner: string,
  edit: object,
  config: WorkConfig,
  output: string,
) {
  const { type, status, project_id, config: old } = store.task(sourceId)
  // The owner must match in the stored config and in the new one, so an edit can't move a work to
  // somebody else.
  const isOwn = parsed<WorkConfig>(old)?.owner === owner && config.owner === owner
  const isReady = ['ai', 'batch-ai'].includes(type) && !OPEN.includes(status)
  // The output must be absolute and not exist yet, because the new job gets a file of its own and
  // the source's file stays as it is.
  if (!isOwn || !isReady || !isAbsolute(output) || existsSync(output))
    throw new Error('原创作任务已变更，请重新打开编辑')
  return store.transaction(() => {
    const taskId = queue(store, { project_id, type: 'ai', config: JSON.stringify(config), output_path: output })
    // The edit is filed under the source job, not the new one, and points to the new one through
    // generatedTaskId. That key comes after the spread, so a value left from an earlier edit is
    // replaced.
    const revision = saveCreationTaskEdit(store, sourceId, owner, { ...edit, generatedTaskId: taskId })
    return { taskId, revision }
  })
}

export function saveCreationTaskEdit(store: Store, taskId: string, owner: string, config: object): string {
  // Each save gets a fresh revision, even when the config is the same, so a caller can tell two
  // saves apart.
  const revision = randomUUID()
  const row = { task_id: taskId, owner, revision, config: JSON.stringify(config), updated_at: now() }
  store.transaction(() => store.put('creation_task_edits', row))
  return revision
}

export function creationTaskEdit(store: Store, taskId: string) {
  type Row = { task_id: string; owner: string; revision: string; config: string; updated_at: string }
  const [row] = store.rawRows<Row>('SELECT * FROM creation_task_edits WHERE task_id = ?', taskId)
  // Gives null when the job was not edited. Text that isn't valid JSON throws here instead of
  // passing for a missing edit.
  return row ? { ...row, config: JSON.parse(row.config) as unknown } : null
}

interface BatchEntry {
  config: WorkConfig & { creationBatch?: object }
  output: string
}

export function createCreationBatch(
  store: Store,
  projectId: string,
  name: string,
  config: WorkConfig,
  entries: BatchEntry[],
) {
  store.assertProject(projectId)
  // A batch holds 1 to 100 works and needs an owner, against which each entry is then compared.
  if (!Array.isArray(entries) || !entries.length || entries.length > 100 || !config?.owner)
    throw new Error('创作批次配置无效')
  const batchId = randomUUID()
  const time = Date.now()
  const title = name.slice(0, 80)
  // Runs before the transaction, so one bad path refuses the whole batch before any row exists.
  const outputs = freeOutputs(store, config.owner, entries)
  const total = entries.length
  return store.transaction(() => {
    const batch = { ...config, kind: 'ai-creation', videoCount: total }
    const created_at = new Date(time).toISOString()
    store.put('batches', { id: batchId, project_id: projectId, name: title, config: JSON.stringify(batch), created_at })
    // This config is the entry's own and hides the one of the batch. The index counts from 1, so
    // the second of three entries gets index 2 and total 3.
    const taskIds = entries.map(({ config }, at) => {
      const creationBatch = { ...config.creationBatch, id: batchId, index: at + 1, total, name: title }
      const job = { project_id: projectId, type: 'batch-ai', config: JSON.stringify({ ...config, creationBatch }) }
      // Adds one millisecond per entry: three jobs get T, T+1 and T+2. With equal times, sorting
      // by created_at could not tell them apart.
      const created_at = new Date(time + at).toISOString() // they keep their order
      return queue(store, { ...job, output_path: outputs[at]!, batch_id: batchId, created_at })
    })
    return { batchId, taskIds }
  })
}

/** Where the works of a batch go: nothing is there, and nobody else writes there. */
function freeOutputs(store: Store, owner: string, entries: BatchEntry[]): string[] {
  // Used for comparing only. Outside Linux, paths that differ just in case are taken as one file,
  // so A.mp4 and a.mp4 collide there; the path handed back keeps its case.
  const plain = (path: string) => (process.platform === 'linux' ? resolve(path) : resolve(path).toLowerCase())
  const open = store.rawRows<Job>(`SELECT * FROM tasks WHERE status IN (${OPEN.map(status => `'${status}'`).join()})`)
  const taken = new Set(open.flatMap(({ output_path }) => (output_path ? plain(output_path) : [])))
  return entries.map(({ config, output }) => {
    if (config?.owner !== owner || typeof output !== 'string' || !isAbsolute(output))
      throw new Error('创作任务配置无效')
    if (taken.has(plain(output)) || existsSync(output)) throw new Error('输出文件已存在或正在使用')
    // Adding each accepted path makes a second entry with the same output fail, though no file or
    // row exists for it yet.
    taken.add(plain(output))
    return resolve(output)
  })
}

const CHANGEABLE = ['status', 'progress', 'phase', 'error', 'started_at', 'finished_at', 'output_path', 'config']

/** Writes what is new of a job; an unknown one changes nothing. */
export function updateTask(store: Store, id: string, values: Partial<Job>): void {
  // Column names go into the SQL as text, so only names from the list get through; the values are
  // bound. Given { status: 'failed', id: 'x' }, the statement sets status alone.
  const changes = Object.entries(values).filter(([column]) => CHANGEABLE.includes(column))
  if (!changes.length) return
  const columns = changes.map(([column]) => `${column} = ?`).join()
  const given = changes.map(([, value]) => value as Value)
  store.transaction(() => store.run(`UPDATE tasks SET ${columns} WHERE id = ?`, ...given, id))
}

export function updateTaskProgress(store: Store, id: string, values: { progress?: number; phase?: string }): void {
  // The defaults serve the check only. The original values are passed on, so a call with just a
  // phase leaves the stored progress alone. An empty object, an unknown key or NaN is refused.
  const { progress = 0, phase = '', ...others } = values
  const isValid = progress >= 0 && progress <= 1 && typeof phase === 'string' && !Object.keys(others).length
  if (!isValid || !Object.keys(values).length) throw new Error('任务进度无效')
  store.task(id)
  updateTask(store, id, values)
}

/** The combinations of materials that a project has used. */
export const history = (store: Store, projectId: string): string[] =>
  store
    .rows<Job>('SELECT * FROM tasks WHERE project_id = ? AND combination IS NOT NULL', projectId)
    .filter(({ status }) => ['queued', 'running', 'success', 'interrupted'].includes(status))
    .map(({ combination }) => combination!)
