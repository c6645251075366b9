/*
 * Creates and removes projects and gathers what a screen needs to show one. Rows in other tables
 * point to a project by project_id, so removal clears them first and the project last, within one
 * transaction. Reading collects the same tables into one object, whose shape stays the same when
 * no project is chosen.
 */
import { randomUUID } from 'node:crypto'
import { type Job, now, parsed } from '../../../desktop/works/database/records.ts'
import type { Store } from '../../../desktop/works/database/store.ts'
import { assets } from '../assets/assets.ts'
import { persona, plan } from './personas.ts'

export function createProject(store: Store, name: string): string {
  // Trimmed before it is measured, so a name of spaces counts as empty.
  const plain = typeof name === 'string' ? name.trim() : ''
  if (!plain || plain.length > 80) throw new Error('项目名称需为 1–80 个字')
  const id = randomUUID()
  store.transaction(() => {
    store.put('projects', { id, name: plain, created_at: now(), updated_at: now() })
    // A store without an owner provider makes projects that have no owner row.
    if (!store.ownerProvider) return
    const owner = store.ownerProvider()
    // Thrown inside the transaction after the project was put, so it relies on the rollback to
    // take that row away again.
    if (!owner) throw new Error('请先登录星鹿账号')
    store.put('project_owners', { project_id: id, owner })
  })
  return id
}

/** What refers to a project, in the order in which it can go. */
const PARTS = ['creation_plans', 'splice_drafts', 'personas', 'persona_archive', 'templates', 'batches', 'sounds']

export function removeProject(store: Store, id: string): void {
  store.assertProject(id)
  const open = "status IN ('queued', 'running', 'canceling', 'waiting_balance')"
  // Unfinished jobs block the removal, since whoever runs them would go on updating rows that are
  // gone.
  if (store.rawRows(`SELECT 1 FROM tasks WHERE project_id = ? AND ${open}`, id).length)
    throw new Error('请先等待或取消这个项目的制作任务')
  store.transaction(() => {
    // Table names can't be bound as values; these come from fixed lists in the code.
    for (const table of [...PARTS, 'capability_calls', 'tasks', 'assets'])
      store.run(`DELETE FROM ${table} WHERE project_id = ?`, id)
    store.run('DELETE FROM projects WHERE id = ?', id)
  })
}

type Row = { project_id: string; config: string }

/** Everything that there is of a project. */
export function snapshot(store: Store, id: string) {
  const nothing = { assets: [], tasks: [], templates: [], batches: [], personas: [], sounds: [], calls: [] }
  // Without an id the list of projects is still given, and empty lists spare the caller a special
  // case.
  if (!id) return { projects: store.projects(), ...nothing, draft: null, creation: null, activePersonaId: '' }
  store.assertProject(id)
  // Newest first by the given column. The draft relies on this order by taking the first row, and
  // the calls by keeping the first 30.
  const newest = <R extends { project_id: string } = Row>(table: string, time: string) =>
    store.rows<R>(`SELECT * FROM ${table} WHERE project_id = ? ORDER BY ${time} DESC`, id)
  return {
    projects: store.projects(),
    assets: assets(store, id),
    tasks: newest<Job>('tasks', 'created_at'),
    draft: parsed(newest('splice_drafts', 'updated_at')[0]?.config) ?? null,
    creation: plan(store, id),
    templates: newest('templates', 'updated_at'),
    batches: newest('batches', 'created_at'),
    personas: newest('personas', 'updated_at'),
    sounds: newest('sounds', 'created_at'),
    activePersonaId: persona(store, id)?.id ?? '',
    calls: newest('capability_calls', 'created_at').slice(0, 30),
  }
}
