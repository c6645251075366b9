import { hash } from '../../base/digest.ts'
import { type Job, parsed } from '../database/records.ts'
import type { Store } from '../database/store.ts'

/** What an edit of a work was made from: when it differs, the edit is out of date. */
const revisionOf = ({ config, status, output_path, finished_at }: Job): string =>
  hash(JSON.stringify([config, status, output_path, finished_at]))

interface NewPlaces {
  /** The new path of a file, or the same one. */
  path(old: string): string
  /** A stored record with its new paths; a work's comes with its row. */
  config(value: unknown, work?: Job): unknown
}

/** Tables that hold a JSON text with paths in it, and their key. */
const RECORDS = { batches: 'id', creation_plans: 'project_id', splice_drafts: 'project_id', templates: 'id' }

interface Edit {
  task_id: string
  config: string
}

/** Lets everything that the store knows of a project point to the new places, inside the caller's transaction. */
export function rewritePaths(store: Store, projectId: string, { path, config }: NewPlaces): void {
  const rowsOf = <Row extends object>(table: string) =>
    store.rawRows<Row>(`SELECT * FROM ${table} WHERE project_id = ?`, projectId)
  const rewritten = (text: string, work?: Job) => {
    const value = parsed(text)
    return value === undefined ? text : JSON.stringify(config(value, work))
  }

  for (const table of ['assets', 'sounds'])
    for (const { id, path: old } of rowsOf<{ id: string; path: string }>(table))
      if (path(old) !== old) store.run(`UPDATE ${table} SET path = ? WHERE id = ?`, path(old), id)

  for (const [table, key] of Object.entries(RECORDS))
    for (const row of rowsOf<Record<string, string>>(table))
      store.run(`UPDATE ${table} SET config = ? WHERE ${key} = ?`, rewritten(row.config!), row[key]!)

  for (const job of rowsOf<Job>('tasks')) {
    const next = { ...job, config: rewritten(job.config, job), output_path: job.output_path && path(job.output_path) }
    store.run('UPDATE tasks SET config = ?, output_path = ? WHERE id = ?', next.config, next.output_path, job.id)
    const [edit] = store.rawRows<Edit>('SELECT * FROM creation_task_edits WHERE task_id = ?', job.id)
    if (!edit) continue
    const text = JSON.stringify(withRevision(parsed(rewritten(edit.config)), job, next))
    store.run('UPDATE creation_task_edits SET config = ? WHERE task_id = ?', text ?? edit.config, job.id)
  }
}

/** An edit that was up to date stays so. */
export function withRevision(edit: unknown, before: Job, after: Job): unknown {
  const { sourceRevision } = (edit ?? {}) as { sourceRevision?: string }
  return sourceRevision === revisionOf(before) ? { ...(edit as object), sourceRevision: revisionOf(after) } : edit
}
