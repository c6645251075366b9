import { existsSync, lstatSync, unlinkSync } from 'node:fs'
import { dirname, isAbsolute, join } from 'node:path'
import type { LibraryKind, SharedFile } from '../../../shared/publishing/operations.ts'
import { hash } from '../../base/digest.ts'
import { fileStamp } from '../../base/file-stamp.ts'
import { type Journal, journal, journalsIn } from '../../base/journal.ts'
import { type AssetRow, type Job, now, parsed } from '../database/records.ts'
import type { Store } from '../database/store.ts'
import { isInside } from '../folders/paths.ts'
import { inBin, isPurged, isSameAsArchived, leaveBin } from './recycle-bin.ts'
import {
  canonical,
  contains,
  fileOf,
  inspect,
  itemOf,
  matching,
  namedBy,
  nameOf,
  projectName,
  workingJobs,
} from './references.ts'

// Deletes what lies in the bin for good: first the file, then its row in the bin becomes a tombstone. The journal lets
// the next start finish that, should this one end in between; it never deletes a file itself.

export interface PurgeRequest {
  store: Store
  project: string
  kind: LibraryKind
  id: string
  busy?(kind: LibraryKind, id: string): boolean
  /** Holds the folders of all projects. */
  root?: string
}

interface PurgeEntry {
  project: string
  kind: LibraryKind
  id: string
  file: string
  root?: string
}

const journalFolder = (store: Store) => join(dirname(store.file), 'library-delete-journal')
const entryName = (kind: string, id: string) => hash(`${kind}:${id}`)

/** What the user has to confirm. `referenceOnly`: the file stays, because others in the bin need it. */
export function previewPurge(request: PurgeRequest): { referenceOnly: boolean; references: SharedFile[] } {
  const { store, project, kind, id, busy = () => false } = request
  store.assertProject(project)
  if ((kind !== 'asset' && kind !== 'work') || typeof id !== 'string') throw new Error('删除对象无效')
  if (inBin(store, kind, id)?.project_id !== project) throw new Error('仅可永久删除回收站中的项目')
  const item = itemOf(store, kind, id)
  if (item.project_id !== project || busy(kind, id)) throw new Error('文件正在使用，请处理相关任务后再删除')
  const file = fileOf(item)
  if (!file) return { referenceOnly: false, references: [] }
  if (!isAbsolute(file)) throw new Error('文件路径无效')

  const references = othersWith(store, kind, id, file)
  assertUnused(request, file, references)
  return { referenceOnly: references.length > 0, references }
}

function othersWith(store: Store, kind: LibraryKind, id: string, file: string): SharedFile[] {
  const path = canonical(file)
  const assets = store.rawRows<AssetRow>('SELECT * FROM assets').map(row => ({ kind: 'asset' as const, row }))
  const works = store.rawRows<Job>('SELECT * FROM tasks').map(row => ({ kind: 'work' as const, row }))
  return [...assets, ...works]
    .filter(other => other.kind !== kind || other.row.id !== id)
    .filter(({ row }) => fileOf(row) && canonical(fileOf(row)!) === path)
    .filter(other => !isPurged(store, other.kind, other.row.id))
    .map(({ kind, row }) => {
      const { id, project_id: projectId } = row
      if (!store.ownsProject(projectId)) throw new Error('该文件还被其他账号的数据引用，未删除')
      const name = nameOf(row)
      return {
        kind,
        id,
        projectId,
        name,
        projectName: projectName(store, projectId),
        archived: !!inBin(store, kind, id),
      }
    })
}

function assertUnused({ store, project, kind, id }: PurgeRequest, file: string, others: SharedFile[]): void {
  const live = others.filter(({ archived }) => !archived).map(({ projectName, name }) => `${projectName} · ${name}`)
  if (live.length) throw new Error(`该文件还被其他素材或作品引用，请先处理这些引用：${live.slice(0, 5).join('、')}`)
  const path = canonical(file)
  if (store.rawRows<{ path: string }>('SELECT path FROM sounds').some(sound => canonical(sound.path) === path))
    throw new Error('该文件还被配音记录引用，请先处理这些引用')
  const test = matching([id, ...others.map(other => other.id)], [file])
  const isNamed = workingJobs(store).some(job => job.id !== id && contains(parsed(job.config), test))
  if (!isNamed && !namedBy(store, test).length) return
  const names = inspect(store, project, kind, [id]).references.map(({ name }) => name)
  throw new Error(`该文件仍有引用：${names.join('、')}。请先恢复该项目，再重新移入回收站并确认移除引用。`)
}

/** Deletes an item of the bin for good. `fileRemoved` says whether its file went with it. */
export function purgeLibrary({
  confirmReferenceOnly = false,
  ...request
}: PurgeRequest & { confirmReferenceOnly?: boolean }) {
  const { store, project, kind, id, root } = request
  const { referenceOnly } = previewPurge(request)
  if (referenceOnly && !confirmReferenceOnly)
    throw new Error('请确认仅永久移除此回收站记录；文件仍由其他回收站记录保留')
  if (!referenceOnly && confirmReferenceOnly) throw new Error('引用状态已变化，请重新确认删除；本次未删除文件或记录')

  const file = fileOf(itemOf(store, kind, id))
  const entry = journal<PurgeEntry>(join(journalFolder(store), `${entryName(kind, id)}.json`))
  const fileRemoved = !!file && !referenceOnly && removeFile(store, { project, kind, id, file, root }, entry)
  bury(store, { project, kind, id })
  entry.remove()
  return { deleted: true, fileRemoved, referenceOnly }
}

const IN_USE = ['EBUSY', 'EPERM', 'EACCES']

/** Answers false when the file was gone already. */
function removeFile(store: Store, purge: PurgeEntry, entry: Journal<PurgeEntry>): boolean {
  const { kind, id, file } = purge
  if (!isReachable(purge)) throw new Error('文件所在的磁盘未连接，请连接后再删除')
  if (!lstatSync(file, { throwIfNoEntry: false })) return false
  const stamp = fileStamp(file)
  if (!stamp) throw new Error('文件类型发生变化，未删除')
  const isSame = isSameAsArchived(store, kind, id, stamp)
  if (isSame === undefined) throw new Error('该旧回收站记录缺少文件校验信息，请恢复后重新移入回收站再删除')
  if (!isSame) throw new Error('文件已发生变化，未删除。请先恢复并核对文件。')
  entry.write(purge)
  try {
    unlinkSync(file)
    return true
  } catch (error) {
    entry.remove() // nothing happened, and the user may want the item back
    const { code = '' } = error as NodeJS.ErrnoException
    if (code === 'ENOENT') return false
    if (!IN_USE.includes(code)) throw error
    throw new Error('文件被其他程序占用或无删除权限，请关闭正在使用该视频的窗口后重试', { cause: error })
  }
}

/**
 * A file on a disk that isn't there is not gone. An imported work has a folder of its own, which may be gone too, and so may
 * the whole folder of its project.
 */
const isReachable = ({ file, root }: Pick<PurgeEntry, 'file' | 'root'>): boolean =>
  existsSync(dirname(file)) ||
  existsSync(dirname(dirname(file))) ||
  (!!root && isInside(root, file) && existsSync(root))

function bury(store: Store, { project, kind, id }: Omit<PurgeEntry, 'file'>): void {
  store.transaction(() => {
    store.put('library_purged', { kind, item_id: id, project_id: project, deleted_at: now() })
    leaveBin(store, kind, id)
  })
}

/** Finishes what the last run began to delete. */
export function recoverPurges(store: Store): void {
  for (const entry of journalsIn<PurgeEntry>(journalFolder(store))) {
    try {
      const purge = entry.read()!
      const { kind, id, file, project } = purge
      if (entry.name !== entryName(kind, id) || !isAbsolute(file)) continue
      if (!isReachable(purge)) continue // the disk may come back
      const item = itemOf(store, kind, id)
      const isWaiting = inBin(store, kind, id)?.project_id === project && item.project_id === project
      if (isWaiting && fileOf(item) === file && !existsSync(file)) bury(store, purge)
      entry.remove() // what still has its file was not deleted, and what was restored is wanted
    } catch {} // left for another start
  }
}
