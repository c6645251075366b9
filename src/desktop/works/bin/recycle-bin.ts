import { lstatSync } from 'node:fs'
import type { LibraryKind, NamedTrashRow } from '../../../shared/publishing/operations.ts'
import { type FileStamp, fileStamp, sameFile } from '../../base/file-stamp.ts'
import { now, parsed, type TrashRow } from '../database/records.ts'
import type { Store } from '../database/store.ts'
import { detach, fileOf, inspect, itemOf, nameOf, restore } from './references.ts'

// An item in the bin keeps its row and its file; a row of the bin hides it. The file's stamp is kept with it, so that
// only this very file comes back or is deleted.

export const inBin = (store: Store, kind: LibraryKind, id: string): TrashRow | undefined =>
  store.rawRows<TrashRow>('SELECT * FROM library_trash WHERE kind = ? AND item_id = ?', kind, id)[0]

export const isPurged = (store: Store, kind: LibraryKind, id: string): boolean =>
  store.rawRows('SELECT 1 FROM library_purged WHERE kind = ? AND item_id = ?', kind, id).length > 0

/** In the bin or deleted for good, in a project of the signed-in account. */
export const isArchived = (store: Store, kind: LibraryKind, id: string): boolean =>
  ['library_trash', 'library_purged'].some(
    table => store.rows(`SELECT project_id FROM ${table} WHERE kind = ? AND item_id = ?`, kind, id).length > 0,
  )

/** What the user has to confirm before the items go into the bin. */
export function previewArchive(store: Store, project: string, kind: LibraryKind, ids: string[]) {
  const { token, references } = inspect(store, project, kind, ids)
  return { token, references: references.map(({ name, projectId }) => ({ name, projectId })) }
}

/** Puts items into the bin; `confirmed` is the token of what the user saw. Answers how many. */
export function archiveItems(
  store: Store,
  project: string,
  kind: LibraryKind,
  ids: string[],
  confirmed?: string,
): number {
  const { token, references } = inspect(store, project, kind, ids)
  if (references.length && confirmed !== token)
    throw new Error(confirmed ? '引用已变化，请重新确认移入回收站' : '该项目仍有引用，请确认移除引用后移入回收站')
  const items = new Set(ids)
  store.transaction(() => {
    for (const id of items) {
      const isNew = !inBin(store, kind, id) && !isPurged(store, kind, id)
      if (isNew && references.length) detach(store, inspect(store, project, kind, [id]), kind, id)
      store.put('library_trash', { kind, item_id: id, project_id: project, removed_at: now() })
      keepStamp(store, kind, id)
    }
  })
  return items.size
}

function keepStamp(store: Store, kind: LibraryKind, id: string): void {
  const file = fileOf(itemOf(store, kind, id))
  store.run('DELETE FROM library_trash_files WHERE kind = ? AND item_id = ?', kind, id)
  if (!file || !lstatSync(file, { throwIfNoEntry: false })) return
  const stamp = fileStamp(file)
  if (!stamp) throw new Error('仅可移入普通媒体文件')
  store.put('library_trash_files', { kind, item_id: id, stamp: stampJson(stamp) })
}

export const stampJson = ({ device, inode, size, mtime }: FileStamp): string =>
  JSON.stringify({ dev: device, ino: inode, size, mtime })

const ARCHIVED_FILES = `
  SELECT archived.*, coalesce(path, output_path) AS file FROM library_trash_files AS archived
  LEFT JOIN assets ON archived.kind = 'asset' AND assets.id = item_id
  LEFT JOIN tasks ON archived.kind = 'work' AND tasks.id = item_id`
const COARSE = 2000 // milliseconds: no more exact are the times on a stick

/** All files came here from another place: what went into the bin there is the same file here. */
export function followArchived(store: Store): void {
  type Row = Pick<TrashRow, 'kind' | 'item_id'> & { stamp: string; file: string | null }
  for (const { kind, item_id, stamp, file } of store.rawRows<Row>(ARCHIVED_FILES)) {
    const found = file ? fileStamp(file) : undefined
    const { size, mtime = 0 } = parsed<Record<string, number>>(stamp) ?? {}
    if (found && found.size === size && Math.abs(found.mtime - mtime) <= COARSE)
      store.put('library_trash_files', { kind, item_id, stamp: stampJson(found) })
  }
}

/** Is the item's file the one that went into the bin? Undefined when nobody knows what that was. */
export function isSameAsArchived(store: Store, kind: LibraryKind, id: string, file: FileStamp): boolean | undefined {
  const sql = 'SELECT stamp FROM library_trash_files WHERE kind = ? AND item_id = ?'
  const [row] = store.rawRows<{ stamp: string }>(sql, kind, id)
  const item = itemOf(store, kind, id)
  if (!row) return 'path' in item ? item.size === file.size && item.mtime === file.mtime : undefined
  const { ino = '', size = -1, mtime = -1 } = parsed<Record<string, number>>(row.stamp) ?? {}
  return sameFile(file, { inode: ino, size, mtime })
}

/** Can the item come back with the very file that it went in with? */
export function canRestoreArchived(store: Store, project: string, kind: LibraryKind, id: string): boolean {
  store.assertProject(project)
  if (inBin(store, kind, id)?.project_id !== project || isPurged(store, kind, id)) return false
  const item = itemOf(store, kind, id)
  const file = fileOf(item)
  const stamp = file ? fileStamp(file) : undefined
  return item.project_id === project && !!stamp && isSameAsArchived(store, kind, id, stamp) === true
}

export function restoreItem(store: Store, project: string, kind: LibraryKind, id: string) {
  store.assertProject(project)
  if (kind !== 'asset' && kind !== 'work') throw new Error('恢复对象无效')
  if (itemOf(store, kind, id).project_id !== project) throw new Error('只能恢复本工程的项目')
  if (isPurged(store, kind, id)) throw new Error('此项目已永久删除，不能恢复')
  return store.transaction(() => {
    const nothing = { restoredReferences: 0, skippedReferences: 0 }
    const counts = inBin(store, kind, id) ? restore(store, kind, id) : nothing
    leaveBin(store, kind, id)
    return counts
  })
}

export function leaveBin(store: Store, kind: LibraryKind, id: string): void {
  for (const table of ['library_trash', 'library_trash_files', 'library_trash_references'])
    store.run(`DELETE FROM ${table} WHERE kind = ? AND item_id = ?`, kind, id)
}

/** A project's bin as the user sees it, the last thrown in first. */
export function listBin(store: Store, project: string): NamedTrashRow[] {
  store.assertProject(project)
  const rows = store.rows<TrashRow>(
    'SELECT * FROM library_trash WHERE project_id = ? ORDER BY removed_at DESC',
    project,
  )
  return rows.map(row => ({ ...row, name: nameOf(itemOf(store, row.kind, row.item_id)) }))
}
