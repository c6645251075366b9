/*
 * Stores rows that stand for media files on disk, and reports each one with a fresh check of its
 * file. Size and mtime tie it together: import copies them from the file into the asset row, and
 * measured metadata and analyses carry the pair they were made from. On reading, the file is
 * compared with the row first and the stored findings with the row second, so stale findings drop
 * out without being deleted. Labels and job states are not stamped and are shown whatever became
 * of the file.
 */
import { randomUUID } from 'node:crypto'
import { accessSync, constants, realpathSync } from 'node:fs'
import { basename, extname } from 'node:path'
import { fileStamp } from '../../../desktop/base/file-stamp.ts'
import { canRestoreArchived, isArchived, leaveBin } from '../../../desktop/works/bin/recycle-bin.ts'
import { restore } from '../../../desktop/works/bin/references.ts'
import { type AssetRow, now, parsed } from '../../../desktop/works/database/records.ts'
import type { Store } from '../../../desktop/works/database/store.ts'
import type { MediaMetadata } from '../../../shared/library/media.ts'

// The user's own files in a project: found, described, and known again when their file has moved.

export interface AssetAnalysis {
  /**
   * Size and mtime as they were when the file was analysed; setAnalysis refuses an analysis whose
   * pair differs from the asset row.
   */
  size: number
  mtime: number
  category?: string
  tags?: string[]
  description?: string
  [field: string]: unknown
}

export interface AssetDetails extends AssetRow {
  state: '可用' | '已变更' | '失联'
  /**
   * The finer form of state: both 'missing' and 'unreadable' appear there as 失联.
   */
  fileIssue: null | 'changed' | 'missing' | 'unreadable'
  /** What was found in the file, while it is still the same. */
  metadata: MediaMetadata | null
  analysis: AssetAnalysis | null
  analysisStatus: string
  analysisError: string
  category: string
  tags: string[]
  description: string
}

const VIDEO = ['.mp4', '.mov', '.mkv', '.webm', '.avi', '.m4v']
const AUDIO = ['.mp3', '.wav', '.m4a', '.aac', '.flac', '.ogg']
const IMAGE = ['.jpg', '.jpeg', '.png', '.webp', '.gif']

/**
 * Looks at the extension alone, in any case. Without audioOnly only video passes, so a .mp3 or
 * .png is turned away.
 */
export const isAccepted = (file: string, audioOnly: boolean): boolean =>
  (audioOnly ? AUDIO : VIDEO).includes(extname(file).toLowerCase())

const kindOf = (file: string): AssetRow['kind'] => {
  const extension = extname(file).toLowerCase()
  // Video is the fallback: an unknown or absent extension ends up there too, so this does not test
  // whether a file is acceptable.
  return IMAGE.includes(extension) ? '图片' : AUDIO.includes(extension) ? '音频' : '视频'
}

function issueOf({ path, size, mtime }: AssetRow): AssetDetails['fileIssue'] {
  try {
    // Access is tried before the stamp because its error code tells a file that is gone (ENOENT,
    // ENOTDIR) from one that is there but cannot be read.
    accessSync(path, constants.R_OK)
  } catch (error) {
    return ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code!) ? 'missing' : 'unreadable'
  }
  const file = fileStamp(path)
  if (!file) return 'unreadable'
  // Both values must match exactly; a file saved again at the same length still counts as changed
  // through its mtime.
  return file.size === size && file.mtime === mtime ? null : 'changed'
}

/**
 * One joined row. The aliases keep the metadata's size and mtime apart from the asset's own, and
 * everything from a left join is null when its table has no row for the asset.
 */
type Found = AssetRow &
  Record<'meta' | 'tagText' | 'analysisText' | 'job' | 'jobError' | 'label' | 'told', string | null> & {
    metaSize: number
    metaTime: number
  }

const SELECT = `
  SELECT assets.*, metadata AS meta, media_metadata.size AS metaSize, media_metadata.mtime AS metaTime,
    tags AS tagText, analysis AS analysisText, category AS label, description AS told, status AS job, error AS jobError
  FROM assets LEFT JOIN media_metadata ON media_metadata.asset_id = assets.id
    LEFT JOIN asset_labels ON asset_labels.asset_id = assets.id
    LEFT JOIN analysis_jobs ON analysis_jobs.asset_id = assets.id`

function describe(row: Found): AssetDetails {
  // The joined columns are taken out here so that the spread below passes on the asset's own
  // columns and not the raw JSON texts.
  const { meta, metaSize, metaTime, tagText, analysisText, job, jobError, label, told, ...asset } = row
  const { size, mtime } = asset
  const fileIssue = issueOf(asset)
  const analysis = parsed<AssetAnalysis>(analysisText)
  // Findings need two matches: the file with the row (no fileIssue), and the finding's stamp with
  // the row. An analysis made at mtime 100 is hidden once the row says 200, even if the file
  // itself is fine.
  const isSame = (one: { size: number; mtime: number }) => !fileIssue && one.size === size && one.mtime === mtime
  return {
    ...asset,
    state: fileIssue === null ? '可用' : fileIssue === 'changed' ? '已变更' : '失联',
    fileIssue,
    metadata: meta && isSame({ size: metaSize, mtime: metaTime }) ? JSON.parse(meta) : null,
    analysis: analysis && isSame(analysis) ? analysis : null,
    analysisStatus: job ?? 'pending',
    analysisError: jobError ?? '',
    category: label ?? '未分类',
    tags: parsed<string[]>(tagText) ?? [],
    description: told ?? '',
  }
}

/** What a project holds, newest first, without what lies in the bin. */
export const assets = (store: Store, projectId: string): AssetDetails[] =>
  store
    .rows<Found>(`${SELECT} WHERE project_id = ? ORDER BY created_at DESC`, projectId)
    .filter(({ id }) => !isArchived(store, 'asset', id))
    .map(describe)

export function assetDetails(store: Store, id: string): AssetDetails {
  const [row] = store.rows<Found>(`${SELECT} WHERE assets.id = ?`, id)
  if (!row || isArchived(store, 'asset', id)) throw new Error('素材不存在或已移出项目')
  return describe(row)
}

interface ImportOptions {
  audioOnly?: boolean
  /** What files are called, by their path. */
  names?: Record<string, string>
}

/** Takes files into a project where they are. One that lies in the bin comes back, when it is still the same. */
export function addAssets(store: Store, projectId: string, files: string[], options: ImportOptions = {}) {
  // The keys of names are paths exactly as given in files, before links are resolved.
  const { audioOnly = false, names = {} } = options
  store.assertProject(projectId)
  // One transaction covers the whole batch. The filter below does the importing as it counts:
  // three files of which one is a .txt give imported 2 and skipped 1, and a restored asset counts
  // as imported.
  return store.transaction(() => {
    const imported = files.filter(
      file => isAccepted(file, audioOnly) && importAsset(store, projectId, file, names[file]),
    )
    store.run('UPDATE projects SET updated_at = ? WHERE id = ?', now(), projectId)
    return { imported: imported.length, skipped: files.length - imported.length }
  })
}

function importAsset(store: Store, projectId: string, file: string, name?: string): boolean {
  let path = file
  try {
    // Links are resolved first, so a link and its target lead to the same path and the lookup
    // below finds the same asset.
    path = realpathSync(file)
  } catch {
    // An unresolvable path only counts as skipped; letting the error through would abort the whole
    // batch.
    return false
  }
  const stamp = fileStamp(path)
  if (!stamp) return false
  const [known] = store.rawRows<AssetRow>('SELECT * FROM assets WHERE project_id = ? AND path = ?', projectId, path)
  // A path already known in the project does not get a second row: its asset is either brought
  // back with its old id or skipped.
  if (known) {
    if (!canRestoreArchived(store, projectId, 'asset', known.id)) return false
    restore(store, 'asset', known.id)
    leaveBin(store, 'asset', known.id)
    return true
  }
  const { size, mtime } = stamp
  const row = { id: randomUUID(), project_id: projectId, path, name: basename(name ?? path), size, mtime }
  store.put('assets', { ...row, kind: kindOf(path), created_at: now() })
  return true
}

/** Points an asset at another copy of its file. */
export function pointTo(store: Store, id: string, file: string, name = basename(file)): void {
  const { size, path } = store.asset(id)
  // Throws when the file does not exist, before anything is written.
  const target = realpathSync(file)
  const stamp = fileStamp(target)
  // A missing stamp fails here as well, since undefined differs from the stored size; that is why
  // stamp can be used without a check below. Equal size and extension are the whole test, the
  // content is not compared.
  if (stamp?.size !== size || extname(file).toLowerCase() !== extname(path).toLowerCase())
    throw new Error('请选择同格式、同大小的原素材')
  store.transaction(() => {
    const sql = 'UPDATE assets SET path = ?, name = ?, mtime = ? WHERE id = ?'
    store.run(sql, target, basename(name), stamp.mtime, id)
    // Metadata has to be measured anew even if the copy has the same mtime. The analysis stays
    // stored, but describe shows it only if its mtime equals the new one.
    store.run('DELETE FROM media_metadata WHERE asset_id = ?', id)
  })
}

/**
 * Deletes the row; the user's file on disk is not touched.
 */
export const removeAsset = (store: Store, id: string): void =>
  void store.transaction(() => store.run('DELETE FROM assets WHERE id = ?', id))

/**
 * Stamped with the size and mtime of the row passed in, which should be the one the file was
 * measured under; describe compares them with the current row.
 */
export const setMetadata = (store: Store, { id, size, mtime }: AssetRow, metadata: MediaMetadata): void =>
  store.transaction(() =>
    store.put('media_metadata', { asset_id: id, size, mtime, metadata: JSON.stringify(metadata) }),
  )

const LABELS = 'INSERT INTO asset_labels (asset_id, category, tags, description, manual) VALUES (?, ?, ?, ?, ?)'

/** Keeps what a person says of an asset; no analysis overwrites it. */
export function labelAsset(
  store: Store,
  id: string,
  { category = '未分类', tags, description = '' }: { category?: string; tags?: unknown; description?: string },
): void {
  store.asset(id)
  const short = (text: unknown) => String(text).trim().slice(0, 40)
  // Blank tags go before the limit of 30 is applied, so they use up no places: [' 手 ', '', '咖啡']
  // is kept as ['手', '咖啡'].
  const list = Array.isArray(tags) ? tags.map(short).filter(Boolean).slice(0, 30) : []
  const values = [short(category), JSON.stringify(list), String(description).slice(0, 4000)] as const
  const update = 'category = excluded.category, tags = excluded.tags, description = excluded.description, manual = 1'
  // An existing row keeps its analysis column, as the update does not name it. Setting manual to 1
  // is what makes setAnalysis leave these labels alone.
  store.transaction(() => store.run(`${LABELS} ON CONFLICT(asset_id) DO UPDATE SET ${update}`, id, ...values, 1))
}

export function setAnalysis(store: Store, id: string, analysis: AssetAnalysis): void {
  const { size, mtime } = store.asset(id)
  // The asset may have been pointed at another file while the analysis ran; results for the
  // earlier stamp are refused.
  if (analysis.size !== size || analysis.mtime !== mtime) throw new Error('素材已变更，请重新分析')
  const { category = '生活记录', tags = [], description = '' } = analysis
  store.transaction(() => {
    // Makes sure there is a row, because the two updates below would otherwise change nothing. An
    // existing row is left as it is, with its manual mark.
    store.run(`${LABELS} ON CONFLICT(asset_id) DO NOTHING`, id, '未分类', '[]', '', 0)
    store.run('UPDATE asset_labels SET analysis = ? WHERE asset_id = ?', JSON.stringify(analysis), id)
    // The analysis itself is stored either way; only the visible labels depend on manual being 0.
    const found = 'UPDATE asset_labels SET category = ?, tags = ?, description = ? WHERE asset_id = ? AND manual = 0'
    store.run(found, category, JSON.stringify(tags), description, id)
    store.put('analysis_jobs', { asset_id: id, status: 'success', error: '', updated_at: now() })
  })
}

export function analysisJob(store: Store, id: string, status: string, error = ''): void {
  store.asset(id)
  // Error texts are cut to 1000 characters.
  const row = { asset_id: id, status, error: String(error).slice(0, 1000), updated_at: now() }
  store.transaction(() => store.put('analysis_jobs', row))
}
