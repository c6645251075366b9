import { realpathSync } from 'node:fs'
import { basename, isAbsolute, resolve } from 'node:path'
import type { LibraryKind } from '../../../shared/publishing/operations.ts'
import { hash } from '../../base/digest.ts'
import { textsOf } from '../../base/json-texts.ts'
import { type AssetRow, type Job, now, parsed } from '../database/records.ts'
import type { Store } from '../database/store.ts'

// Saved settings that name an item. They are rewritten without it when it goes into the bin, and put back with it
// when nobody has changed them since.

export interface TrashReference {
  table: string
  key: string
  value: string
  projectId: string
  name: string
  before: string
  after: string
  updatedAt: string
  detachedAt?: string
}

export interface ReferencePlan {
  /** Changes with anything that the user was shown. */
  token: string
  references: TrashReference[]
}

/** Where such settings lie: their key and what the user calls them. */
const SETTINGS: Record<string, { key: string; label: string }> = {
  templates: { key: 'id', label: '模板' },
  splice_drafts: { key: 'project_id', label: '拼接草稿' },
  creation_plans: { key: 'project_id', label: '创作方案' },
}

export const itemOf = (store: Store, kind: LibraryKind, id: string): AssetRow | Job =>
  kind === 'asset' ? store.asset(id) : store.task(id)

export const fileOf = (item: AssetRow | Job): string | null => ('path' in item ? item.path : item.output_path)

/** A work goes by its file, without the id that keeps files of one title apart. */
export const nameOf = (item: AssetRow | Job): string =>
  'path' in item ? item.name : basename(item.output_path ?? '').replace(`${item.id}-`, '') || '作品'

/** The path without links, also of a file that is gone. */
export function canonical(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return resolve(path)
  }
}

type Test = (text: string) => boolean

/** Recognises the ids of items and the paths of their files. */
export function matcher(store: Store, kind: LibraryKind, ids: string[]): Test {
  const files = ids.map(id => fileOf(itemOf(store, kind, id))).filter(file => !!file)
  return matching(ids, files as string[])
}

export function matching(ids: string[], files: string[]): Test {
  const known = new Set(ids)
  const paths = new Set(files.map(canonical))
  return text => known.has(text) || (isAbsolute(text) && paths.has(canonical(text)))
}

export const contains = (value: unknown, test: Test): boolean => {
  for (const [text] of textsOf(value)) if (test(text)) return true
  return false
}

/** Rows of settings that name a match. */
export const namedBy = (store: Store, test: Test): { table: string; row: Record<string, string> }[] =>
  Object.keys(SETTINGS).flatMap(table =>
    store
      .rawRows<Record<string, string>>(`SELECT * FROM ${table}`)
      .filter(row => contains(parsed(row.config), test))
      .map(row => ({ table, row })),
  )

export const workingJobs = (store: Store): Job[] =>
  store.rawRows<Job>("SELECT * FROM tasks WHERE status IN ('queued', 'running', 'canceling')")

/** Looks at everything that would change if the items went into the bin. */
export function inspect(store: Store, project: string, kind: LibraryKind, ids: string[]): ReferencePlan {
  const items = checkedItems(store, project, kind, ids)
  const test = matcher(store, kind, items)
  if (workingJobs(store).some(({ config }) => contains(parsed(config), test)))
    throw new Error('素材仍被执行中任务引用，请完成或取消任务后再操作')
  const references = namedBy(store, test).map(({ table, row }) => {
    const { key, label } = SETTINGS[table]!
    const {
      project_id: projectId,
      config: before,
      updated_at: updatedAt,
    } = row as Record<string, string> & {
      [column in 'project_id' | 'config' | 'updated_at']: string
    }
    if (!store.ownsProject(projectId)) throw new Error('该文件仍被其他账号数据引用，未修改任何记录')
    const name = [projectName(store, projectId), label, row.name].filter(Boolean).join(' · ')
    const after = JSON.stringify(without(parsed(before), test))
    return { table, key, value: row[key]!, projectId, name, before, after, updatedAt }
  })
  return { token: hash(JSON.stringify({ project, kind, ids: items.toSorted(), references })), references }
}

export function projectName(store: Store, id: string): string {
  return store.rawRows<{ name: string }>('SELECT name FROM projects WHERE id = ?', id)[0]?.name || '工程'
}

/** The distinct ids, when all of them can go into the bin. */
function checkedItems(store: Store, project: string, kind: LibraryKind, ids: string[]): string[] {
  store.assertProject(project)
  const valid = ['asset', 'work'].includes(kind) && Array.isArray(ids) && ids.length > 0 && ids.length <= 1000
  if (!valid || !ids.every(id => typeof id === 'string')) throw new Error('请选择需要删除的项目')
  const items = [...new Set(ids)]
  for (const id of items) {
    const item = itemOf(store, kind, id)
    if (item.project_id !== project || ('status' in item && item.status !== 'success'))
      throw new Error('只能删除本工程的素材或已完成作品')
  }
  return items
}

const NAMES = ['assetId', 'workId', 'id', 'path', 'output_path']

/** Settings without the matches: a list loses those entries, a field becomes empty. */
function without(value: unknown, test: Test): unknown {
  const isMatch = (part: unknown) => typeof part === 'string' && test(part)
  const names = (part: unknown) =>
    !!part && typeof part === 'object' && NAMES.some(key => isMatch((part as Record<string, unknown>)[key]))
  if (Array.isArray(value)) return value.filter(item => !isMatch(item) && !names(item)).map(item => without(item, test))
  if (!value || typeof value !== 'object') return value
  const members = Object.entries(value).map(([key, part]) => [key, isMatch(part) ? '' : without(part, test)])
  return Object.fromEntries(members)
}

/** Rewrites the settings and remembers them; inside the caller's transaction. */
export function detach(store: Store, { references }: ReferencePlan, kind: LibraryKind, id: string): void {
  const detachedAt = now()
  for (const reference of references) {
    const { table, key, value, before, after, updatedAt } = reference
    const unchanged = `${key} = ? AND config = ? AND updated_at = ?`
    const sql = `UPDATE ${table} SET config = ?, updated_at = ? WHERE ${unchanged}`
    store.run(sql, after, detachedAt, value, before, updatedAt)
    const snapshot = JSON.stringify({ ...reference, detachedAt })
    store.put('library_trash_references', {
      kind,
      item_id: id,
      reference_table: table,
      reference_id: value,
      snapshot,
    })
  }
}

/** Puts the settings back that are still as `detach` left them; inside the caller's transaction. */
export function restore(store: Store, kind: LibraryKind, id: string) {
  const rows = store.rawRows<{ snapshot: string }>(
    'SELECT snapshot FROM library_trash_references WHERE kind = ? AND item_id = ?',
    ...[kind, id],
  )
  const restored = rows.filter(({ snapshot }) => {
    const reference = parsed<TrashReference>(snapshot)
    if (!reference || SETTINGS[reference.table]?.key !== reference.key || !store.ownsProject(reference.projectId))
      return false
    const { table, key, value, projectId, before, after, updatedAt, detachedAt = '' } = reference
    const unchanged = `${key} = ? AND project_id = ? AND config = ? AND updated_at = ?`
    const sql = `UPDATE ${table} SET config = ?, updated_at = ? WHERE ${unchanged}`
    return store.run(sql, before, updatedAt, value, projectId, after, detachedAt) > 0
  }).length
  store.run('DELETE FROM library_trash_references WHERE kind = ? AND item_id = ?', kind, id)
  return { restoredReferences: restored, skippedReferences: rows.length - restored }
}
