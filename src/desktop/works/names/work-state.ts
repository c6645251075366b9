/*
 * Reads a work's rows and its files' registrations as snapshots and swaps them for new ones. A
 * caller derives the next state from a snapshot and hands both to `changeWork` or
 * `changeRegistrations`, which read again and throw on a difference before they write. The two
 * changes don't share a transaction, so whoever makes both has to undo the first when the second
 * fails.
 */
import { parsed } from '../database/records.ts'
import type { Store } from '../database/store.ts'
import type { OwnedFile, ProjectStorage, StorageRecords } from '../folders/project-storage.ts'

// What the stores hold of a work's file. Each is changed only while it is exactly what was expected.

interface EditRow {
  task_id: string
  owner: string
  revision: string
  config: string
  updated_at: string
}

export interface WorkState {
  config: string
  output_path: string
  status: string
  finished_at: string | null
  edit: EditRow | null
}

/**
 * Order counts: the same keys or rows in another order are a different state. Keys that are
 * undefined are ignored.
 */
export const isSameState = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

export function workState(store: Store, workId: string): WorkState {
  const { config, output_path, status, finished_at } = store.task(workId)
  const [edit = null] = store.rawRows<EditRow>('SELECT * FROM creation_task_edits WHERE task_id = ?', workId)
  return { config, output_path: output_path ?? '', status, finished_at, edit }
}

/** Somebody makes something new of the work at the moment, or has to look at what came of it. */
export const isRewritten = ({ edit }: WorkState): boolean =>
  ['running', 'failed'].includes(parsed<{ rewrite?: { status?: string } }>(edit?.config)?.rewrite?.status ?? '')

export function changeWork(store: Store, workId: string, expected: WorkState, next: WorkState): void {
  store.transaction(() => {
    if (!isSameState(workState(store, workId), expected)) throw new Error('作品已变化')
    // The status and the finishing time are only compared, never written.
    store.run('UPDATE tasks SET config = ?, output_path = ? WHERE id = ?', next.config, next.output_path, workId)
    if (next.edit) store.put('creation_task_edits', { ...next.edit })
    else store.run('DELETE FROM creation_task_edits WHERE task_id = ?', workId)
  })
}

/** What the project's folders know of the two names. */
export type Registrations = Pick<StorageRecords, 'owned' | 'legacy'>

interface Names {
  projectId: string
  source: string
  target: string
}

const isOf = (names: Names) => (row: Pick<OwnedFile, 'projectId' | 'path'>) =>
  row.projectId === names.projectId && [names.source, names.target].includes(row.path)

export function registrations({ records }: ProjectStorage, names: Names): Registrations {
  const { owned, legacy } = records.value
  // The copy keeps later changes of the live records out of the snapshot, which would otherwise
  // always equal them.
  return structuredClone({ owned: owned.filter(isOf(names)), legacy: legacy.filter(isOf(names)) })
}

export function changeRegistrations(
  storage: ProjectStorage,
  names: Names,
  expected: Registrations,
  next: Registrations,
): void {
  if (!isSameState(registrations(storage, names), expected)) throw new Error('作品登记已变化')
  const others = <Row extends OwnedFile | Registrations['legacy'][number]>(rows: Row[]) =>
    rows.filter(row => !isOf(names)(row))
  storage.records.change(records => {
    // Replaced rows move to the end of the list.
    records.owned = [...others(records.owned), ...next.owned]
    records.legacy = [...others(records.legacy), ...next.legacy]
  })
}
