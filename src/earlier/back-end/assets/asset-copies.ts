import { randomUUID } from 'node:crypto'
import { lstatSync, realpathSync } from 'node:fs'
import { basename, extname, isAbsolute, join } from 'node:path'
import { hashFile } from '../../../desktop/base/digest.ts'
import { fileStamp } from '../../../desktop/base/file-stamp.ts'
import { rmSync } from '../../../desktop/base/files.ts'
import { textsOf } from '../../../desktop/base/json-texts.ts'
import { canRestoreArchived, isArchived } from '../../../desktop/works/bin/recycle-bin.ts'
import { inspect } from '../../../desktop/works/bin/references.ts'
import { type AssetRow, type Job, parsed } from '../../../desktop/works/database/records.ts'
import { isInside } from '../../../desktop/works/folders/paths.ts'
import type { OwnedFile, ProjectStorage } from '../../../desktop/works/folders/project-storage.ts'
import { assertGoingOn, verifiedCopy } from '../storage/verified-copy.ts'
import { addAssets, isAccepted, pointTo, removeAsset } from './assets.ts'

// Materials are copied into their project's folder; the user's own files are only read.

type CreatedAsset = Pick<AssetRow, 'id' | 'path' | 'size' | 'mtime'>

interface AdmissionError extends Error {
  code?: string
  importAdmission?: boolean
  balance?: number
  required?: number
}

export interface ImportResult {
  imported: number
  skipped: number
  created: CreatedAsset[]
  admissionError?: Pick<AdmissionError, 'code' | 'message' | 'balance' | 'required'>
}

interface ImportOptions {
  audioOnly?: boolean
  signal?: AbortSignal
  /** Fails when nothing more may be imported. */
  admit?(): Promise<void>
}

const ADMISSION = ['INSUFFICIENT_BALANCE', 'BALANCE_UNAVAILABLE', 'IMPORT_CONTEXT_CHANGED']

export async function importAssets(
  storage: ProjectStorage,
  projectId: string,
  files: string[],
  options: ImportOptions = {},
): Promise<ImportResult> {
  storage.store.assertProject(projectId)
  const isList = Array.isArray(files) && files.length <= 500
  if (!isList || !files.every(file => typeof file === 'string' && isAbsolute(file)))
    throw new Error('请选择本地视频素材')
  const release = storage.acquire('素材导入')
  const result: ImportResult = { imported: 0, skipped: 0, created: [] }
  try {
    for (const file of files) {
      assertGoingOn(options.signal)
      try {
        const created = isAccepted(file, !!options.audioOnly) && (await importOne(storage, projectId, file, options))
        if (created) result.imported++
        else result.skipped++
        if (typeof created === 'object') result.created.push(created)
      } catch (cause) {
        const error = cause as AdmissionError
        const { code = '', message, balance, required } = error
        const isOver = options.signal?.aborted || error.importAdmission || ADMISSION.includes(code)
        if (isOver && !result.created.length) throw error
        if (isOver) return { ...result, admissionError: { code, message, balance, required } }
        result.skipped++
      }
    }
    return result
  } finally {
    release()
  }
}

/** Answers the new asset, true for one that came back from the bin, and false for one that is there. */
async function importOne(storage: ProjectStorage, projectId: string, file: string, options: ImportOptions) {
  const { store } = storage
  const { audioOnly = false, signal, admit = async () => {} } = options
  await admit()
  const source = realpathSync(file)
  const stamp = fileStamp(source)
  if (!stamp?.size) throw new Error('素材文件不可用')
  const known = copyOf(storage, projectId, source, stamp)
  if (known && !isArchived(store, 'asset', known.id)) return false
  if (known) {
    if (addAssets(store, projectId, [known.path], { audioOnly }).imported !== 1) throw new Error('素材恢复失败')
    return true
  }

  const folders = storage.projectFiles(projectId)
  const path = join(audioOnly ? folders.audio : folders.assets, `${randomUUID()}-${basename(file)}`)
  const { sha256 } = await verifiedCopy(source, path, { signal, expected: stamp })
  const details = { source, sourceSize: stamp.size, sourceMtime: stamp.mtime, sha256 }
  return keepCopy(storage, { projectId, path, kind: 'asset', ...details }, async () => {
    await admit()
    store.assertProject(projectId)
    const names = { [path]: basename(file) }
    if (addAssets(store, projectId, [path], { audioOnly, names }).imported !== 1) throw new Error('素材登记失败')
    const [row] = store.rows<AssetRow>('SELECT * FROM assets WHERE project_id = ? AND path = ?', projectId, path)
    const { id, size, mtime } = row!
    return { id, path, size, mtime }
  })
}

/** The asset that an earlier import of the same file made, while its copy is whole. */
function copyOf(
  { store, records }: ProjectStorage,
  projectId: string,
  source: string,
  file: { size: number; mtime: number },
) {
  for (const row of records.value.owned) {
    const isSame = row.source === source && row.sourceSize === file.size && row.sourceMtime === file.mtime
    if (row.projectId !== projectId || !isSame) continue
    const [asset] = store.rows<AssetRow>('SELECT * FROM assets WHERE project_id = ? AND path = ?', projectId, row.path)
    const copy = fileStamp(row.path)
    const isWhole = asset && copy?.size === asset.size && copy.mtime === asset.mtime
    const isThere =
      asset && (!isArchived(store, 'asset', asset.id) || canRestoreArchived(store, projectId, 'asset', asset.id))
    if (isWhole && isThere) return asset
  }
  return undefined
}

/** Registers a copy for as long as what needs it succeeds; otherwise nothing of it stays. */
async function keepCopy<T>(storage: ProjectStorage, file: OwnedFile, use: () => Promise<T>): Promise<T> {
  const { records } = storage
  try {
    records.change(({ owned }) => owned.push(file))
    return await use()
  } catch (error) {
    records.change(state => {
      state.owned = state.owned.filter(({ path }) => path !== file.path)
    })
    rmSync(file.path, { force: true })
    throw error
  }
}

/** Takes back imports that nobody has used, looked at or changed. Answers the ids of those that went. */
export async function discardUnanalyzedImports(storage: ProjectStorage, projectId: string, created: CreatedAsset[]) {
  storage.assertIdle()
  storage.store.assertProject(projectId)
  const removed: string[] = []
  for (const asset of created) {
    if (!(await isUntouched(storage, projectId, asset).catch(() => false))) continue
    removeAsset(storage.store, asset.id)
    rmSync(asset.path, { force: true })
    storage.records.change(state => {
      state.owned = state.owned.filter(({ path }) => path !== asset.path)
    })
    removed.push(asset.id)
  }
  return removed
}

async function isUntouched({ store, records, root }: ProjectStorage, projectId: string, asset: CreatedAsset) {
  const { id, path, size, mtime } = asset
  const row = store.asset(id)
  const owned = records.value.owned.find(
    one => one.projectId === projectId && one.path === path && one.kind === 'asset',
  )
  if (row.project_id !== projectId || row.path !== path || !owned) return false
  const isUsed =
    store.rawRows('SELECT 1 FROM analysis_jobs WHERE asset_id = ?', id).length ||
    store.rawRows('SELECT 1 FROM asset_labels WHERE asset_id = ? AND manual = 1', id).length ||
    inspect(store, projectId, 'asset', [id]).references.length
  const file = fileStamp(path)
  const isSame = file?.size === size && file.mtime === mtime && isInside(root, realpathSync(path))
  return !isUsed && isSame && (!owned.sha256 || (await hashFile(path)) === owned.sha256)
}

/** Gives an asset whose file is gone another copy of it. */
export async function relinkAsset(
  storage: ProjectStorage,
  id: string,
  file: string,
  { signal }: { signal?: AbortSignal } = {},
) {
  const { store } = storage
  const before = store.asset(id)
  if (typeof file !== 'string' || !isAbsolute(file)) throw new Error('请选择原素材文件')
  const release = storage.acquire('重新关联素材')
  try {
    const source = realpathSync(file)
    const stamp = fileStamp(source)
    if (stamp?.size !== before.size || extname(source).toLowerCase() !== extname(before.path).toLowerCase())
      throw new Error('请选择同格式、同大小的原素材')
    const folders = storage.projectFiles(before.project_id)
    const path = join(before.kind === '音频' ? folders.audio : folders.assets, `${randomUUID()}-${basename(file)}`)
    const { sha256 } = await verifiedCopy(source, path, { signal, expected: stamp })
    const details = { source, sourceSize: stamp.size, sourceMtime: stamp.mtime, sha256 }
    return await keepCopy(storage, { projectId: before.project_id, path, kind: 'asset', ...details }, async () => {
      assertGoingOn(signal)
      const now = store.asset(id)
      const isSame = (['project_id', 'path', 'size', 'mtime'] as const).every(key => now[key] === before[key])
      if (!isSame) throw new Error('素材记录已变化，请重新关联')
      pointTo(store, id, path, basename(file))
      return store.asset(id)
    })
  } finally {
    release()
  }
}

/** Deletes what this application made for a project, except its finished works, and forgets the project's folder. */
export function removeProjectFiles(storage: ProjectStorage, projectId: string): void {
  const { store, records } = storage
  const folder = storage.projectDirectory(projectId)
  const { owned, legacy } = records.value
  const works = store.rawRows<Job>('SELECT * FROM tasks WHERE project_id = ?', projectId)
  const pathsOf = (table: string) =>
    store.rawRows<{ path: string }>(`SELECT path FROM ${table} WHERE project_id = ?`, projectId).map(({ path }) => path)
  const kept = new Set([
    ...works.filter(({ status }) => status === 'success').map(({ output_path }) => output_path),
    ...legacy.map(({ path }) => path),
  ])
  const named = works.flatMap(({ config }) =>
    [...textsOf(parsed(config))].flatMap(([text, key]) => (key === 'path' ? text : [])),
  )
  const previews = works.filter(({ type }) => type === 'preview').map(({ output_path }) => output_path ?? '')
  const made = owned.filter(row => row.projectId === projectId).map(({ path }) => path)
  for (const path of new Set([...made, ...pathsOf('assets'), ...pathsOf('sounds'), ...previews, ...named])) {
    if (!isInside(folder, path) || kept.has(path)) continue
    const isOwn = lstatSync(path, { throwIfNoEntry: false })?.isFile() && isInside(folder, realpathSync(path))
    if (isOwn) rmSync(path)
  }
  records.change(state => {
    const isOther = (row: { projectId: string }) => row.projectId !== projectId
    state.owned = state.owned.filter(isOther)
    state.legacy = state.legacy.filter(isOther)
    delete state.projects[projectId]
  })
}
