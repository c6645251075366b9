/*
 * Plans a copy for each file that the records name, copies them into a staging folder inside the
 * target, and renames the finished project folders into place. After that one database transaction
 * points the records at the copies, and the saved state, preferences and root follow. A journal
 * entry is written ahead of new folders and after each later phase, and recoverMigration is called
 * on both ways out. The plan is the shared thread: its entries gain stamps and hashes while
 * copying, and the rewriting of records looks them up by their old path.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { type FileStamp, fileStamp, stampText } from '../../../desktop/base/file-stamp.ts'
import { renameSync, rmSync } from '../../../desktop/base/files.ts'
import { textsOf, withTexts } from '../../../desktop/base/json-texts.ts'
import { isSameAsArchived, stampJson } from '../../../desktop/works/bin/recycle-bin.ts'
import {
  type AssetRow,
  type Job,
  parsed,
  type TrashRow,
  type WorkConfig,
} from '../../../desktop/works/database/records.ts'
import type { Store } from '../../../desktop/works/database/store.ts'
import {
  type Migration,
  markOwn,
  migrationJournal,
  recoverMigration,
  stagingName,
} from '../../../desktop/works/folders/migration-journal.ts'
import { folderLabel, isInside, writableFolder } from '../../../desktop/works/folders/paths.ts'
import {
  foldersIn,
  type MigrationProgress,
  type OwnedFile,
  type ProjectStorage,
  readRecords,
} from '../../../desktop/works/folders/project-storage.ts'
import { rewritePaths } from '../../../desktop/works/folders/rewrite-paths.ts'
import { assertGoingOn, verifiedCopy } from './verified-copy.ts'

// Moves the folders of all projects to another place: copies every file that anybody knows of, reads it back, lets all
// records point to the copies, and only then switches over. The old files stay.

type Kind = OwnedFile['kind']

/**
 * An entry is made before copying, so `stamp` and `sha256` stay unset until verifiedCopy has
 * returned. `before` is the stamp at planning time, against which the source is compared twice
 * more.
 */
interface PlannedCopy {
  projectId: string
  source: string
  before: FileStamp
  /** Below the project's folder. */
  place: string
  path: string
  stamp?: FileStamp
  sha256?: string
}

interface MigrateOptions {
  signal?: AbortSignal
  onProgress?(progress: MigrationProgress): void
}

export async function migrate(storage: ProjectStorage, folder: string, { signal, onProgress }: MigrateOptions = {}) {
  const { store, directory, preferences, root: source } = storage
  // From here to the first copy nothing is awaited, so no other work can start between these
  // checks and the moment the store becomes read-only.
  storage.assertIdle()
  assertQuiet(storage)
  const target = writableFolder(folder)
  if (target === source) return storage.snapshot()
  // Both directions are refused: with /data as the source, neither /data/inner nor / can be the
  // target.
  if (isInside(source, target) || isInside(target, source)) throw new Error('新目录不能是当前存储目录的上层或下层')

  const token = randomUUID()
  const staging = join(target, stagingName(token))
  const entry = migrationJournal(directory)
  // The state is cloned because the live records are changed further down, while the journal and
  // ownedCopy need them as they were. `created` starts with the staging folder and grows in
  // putInPlace.
  const migration: Migration = {
    version: 1,
    phase: 'copying',
    source,
    target,
    token,
    created: [staging],
    state: structuredClone(storage.records.value),
    database: join(directory, `storage-migration-${token}.sqlite`),
  }
  const tell = (progress: MigrationProgress) => {
    storage.progress = progress
    try {
      onProgress?.(progress)
    } catch {} // whoever listens is no part of it
  }
  storage.migrating = true
  storage.error = ''
  store.readOnly = '存储目录正在迁移，请稍候' // going back would lose what is written meanwhile
  try {
    tell({ phase: 'copying', completed: 0, total: 0 })
    // The store is read-only by now, so no later write is absent from this copy. It comes before
    // the journal entry, which therefore never names a database copy that failed.
    store.copyTo(migration.database)
    // Written before the folder is made, so a stop in between cannot leave a staging folder that
    // the journal does not name.
    entry.write(migration)
    mkdirSync(staging, { mode: 0o700 })

    const places = projectPlaces(storage, target, token)
    const plan = planCopies(storage, target, places)
    const trash = trashedFiles(store, plan)
    const bytes = plan.reduce((sum, { before }) => sum + before.size, 0)
    // The reserve is 16 MiB or 5 percent, whichever is larger. The percentage takes over above 320
    // MiB: files of 1 GiB need about 51 MiB on top.
    if (storage.space(target) < bytes + Math.max(16 << 20, bytes * 0.05))
      throw new Error('新目录的可用空间不足，请选择更大的存储位置')
    for (const [at, copy] of plan.entries()) {
      // The part below the staging folder equals the part of `copy.path` below the target, so
      // renaming the project folder brings each copy to its planned path.
      const staged = join(staging, places.get(copy.projectId)!, copy.place)
      Object.assign(copy, await verifiedCopy(copy.source, staged, { signal, expected: copy.before }))
      tell({ phase: 'copying', completed: at + 1, total: plan.length, bytes })
    }
    // A file copied early may change while later ones are being copied, so the sources are stamped
    // again once the last copy is done.
    if (!plan.every(({ source, before }) => stampText(fileStamp(source) ?? before) === stampText(before)))
      throw new Error('迁移期间原文件发生变化，迁移已撤销')
    // The last point at which a cancellation counts. What follows runs without an await, so
    // nothing can interleave with the switch.
    assertGoingOn(signal)
    putInPlace(migration, places, () => entry.write(migration))

    // A read-only store refuses transactions, ours included, so the lock has to go first. No other
    // writer gets a turn before the transaction ends.
    store.readOnly = undefined
    // One transaction for all projects: an error in the last one also takes back the paths of the
    // first.
    store.transaction(() => applyCopies(store, plan, places, target, trash))
    entry.write({ ...migration, phase: 'database-applied' })
    // The list of owned files is rebuilt from the plan, so files in the old folder are no longer
    // counted as owned.
    storage.records.change(state => {
      state.owned = plan.map(copy => ownedCopy(copy, migration.state.owned))
      state.projects = Object.fromEntries(places)
      state.legacy = []
    })
    preferences.saveStorage({ root: target })
    storage.root = target
    // Reached once records, preferences and root name the target. An error before this line leaves
    // an earlier phase in the journal for recoverMigration.
    entry.write({ ...migration, phase: 'committed' })
    tell({ phase: 'complete', completed: plan.length, total: plan.length, bytes })
    removeLeftovers(staging)
    recoverMigration({ store, directory, preferences })
    // The snapshot is taken before the finally block runs, while the storage still counts as
    // migrating, hence the explicit false.
    return { ...storage.snapshot(), migrating: false, movedFiles: plan.length, bytes, sourcePreserved: true }
  } catch (error) {
    storage.error = (error as Error).message
    store.readOnly = undefined
    recoverMigration({ store, directory, preferences })
    // The failure may have come after the state or root was changed in memory, so both are taken
    // again from what is saved.
    storage.records = readRecords(directory)
    storage.root = preferences.get().storage.root
    throw error
  } finally {
    store.readOnly = undefined
    storage.migrating = false
  }
}

/** The move stands, whatever becomes of its empty folders. */
function removeLeftovers(staging: string): void {
  // An error let out here would reach the catch block of migrate and report a committed move as
  // failed.
  try {
    rmSync(staging, { recursive: true, force: true })
  } catch {}
}

/** Nobody may be working with the files. */
function assertQuiet({ store, active, busy }: ProjectStorage): void {
  const open = [
    "SELECT 1 FROM tasks WHERE status IN ('queued', 'running', 'canceling', 'waiting_balance')",
    "SELECT 1 FROM capability_calls WHERE status = 'running'",
    "SELECT 1 FROM analysis_jobs WHERE status IN ('queued', 'running')",
  ]
  if (active.size || busy() || open.some(sql => store.rawRows(sql).length))
    throw new Error('请等待创作、分析、导入和发布任务完成，再迁移存储目录')
  // Edits are read one by one because the status sits inside their JSON. An unreadable one stops
  // the move, as its paths could be neither found nor rewritten.
  for (const { config } of store.rawRows<{ config: string }>('SELECT config FROM creation_task_edits')) {
    const edit = parsed<{ rewrite?: { status?: string } }>(config)
    if (!edit) throw new Error('工程编辑记录无法读取')
    // A failed rewrite blocks the move just as a running one does. An edit without a rewrite
    // yields an empty status and passes.
    if (['running', 'failed'].includes(edit.rewrite?.status ?? ''))
      throw new Error('请先核对未完成的分镜重写结果，再迁移存储目录')
  }
}

/** Where each project's folder will be. A name that is taken there gets the mark of this move. */
function projectPlaces(storage: ProjectStorage, target: string, token: string): Map<string, string> {
  const projects = storage.store.rawRows<{ id: string; name: string }>('SELECT id, name FROM projects')
  return new Map(
    projects.map(({ id, name }) => {
      const place = storage.placeOf(id)
      // The check is made before copying, and putInPlace repeats it. The eight characters added to
      // a taken name are the first group of the token.
      const isTaken = existsSync(join(target, place))
      return [id, isTaken ? `${folderLabel(name)}--${id}--${token.slice(0, 8)}` : place]
    }),
  )
}

/**
 * Keys whose text in a JSON config is a file path. Both the search in planCopies and the rewriting
 * in applyCopies use this table, so a key added here is copied and redirected alike.
 */
const PATH_KEYS: Record<string, Kind> = { path: 'asset', output_path: 'work', outputPath: 'work' }

/** Every file that the records name, once for each project. */
function planCopies({ store, records }: ProjectStorage, target: string, places: Map<string, string>): PlannedCopy[] {
  // The first mention of a file decides its kind and folder, so the order of the calls below
  // matters: assets, tasks, sounds, other configs, then owned files. A file used by two projects
  // gets a copy in each.
  const plan = new Map<string, PlannedCopy>()
  // Relative paths and unknown projects are passed over. A missing file is an error only for
  // callers that give an expected stamp, which are the asset rows; other records may name files
  // that are gone.
  const add = (projectId: string, file: unknown, kind: Kind, expected?: { size: number; mtime: number }) => {
    if (typeof file !== 'string' || !isAbsolute(file) || !places.has(projectId)) return
    const source = resolve(file)
    // A path cannot contain a zero character, so project and path cannot run together into the key
    // of another pair.
    const key = `${projectId}\0${source}`
    if (plan.has(key)) return
    const before = fileStamp(source)
    if (!before && expected) throw new Error('工程素材不存在，请先恢复原文件')
    if (!before) return
    if (!before.size) throw new Error('工程文件为空，请先检查素材')
    if (expected && (before.size !== expected.size || before.mtime !== expected.mtime))
      throw new Error('工程素材已变更，请先恢复或重新导入')
    const { assets, works, audio } = foldersIn('.')
    // The random prefix keeps files of the same name apart, such as two called clip.mp4 from
    // different folders.
    const place = join({ work: works, audio, asset: assets }[kind], `${randomUUID()}-${basename(source)}`)
    plan.set(key, { projectId, source, before, place, path: join(target, places.get(projectId)!, place) })
  }
  const scan = (projectId: string, config: string) => {
    for (const [text, key] of textsOf(parsed(config))) if (PATH_KEYS[key]) add(projectId, text, PATH_KEYS[key])
  }

  for (const asset of store.rawRows<AssetRow>('SELECT * FROM assets'))
    add(asset.project_id, asset.path, asset.kind === '音频' ? 'audio' : 'asset', asset)
  for (const { project_id, output_path, config } of store.rawRows<Job>('SELECT * FROM tasks')) {
    add(project_id, output_path, 'work')
    scan(project_id, config)
  }
  for (const { project_id, path } of store.rawRows<AssetRow>('SELECT * FROM sounds')) add(project_id, path, 'audio')
  for (const table of ['batches', 'creation_plans', 'splice_drafts', 'templates'])
    for (const { project_id, config } of store.rawRows<Job>(`SELECT project_id, config FROM ${table}`))
      scan(project_id, config)
  // The edits hold no project of their own, so it comes from their task. Both tables have a
  // `config`, which is why that column is qualified.
  const edits = 'SELECT project_id, creation_task_edits.config FROM creation_task_edits JOIN tasks ON id = task_id'
  for (const { project_id, config } of store.rawRows<Job>(edits)) scan(project_id, config)
  // Last, so that owned files which no record mentions are copied too, while those already planned
  // keep their kind.
  for (const { projectId, path, kind } of records.value.owned) add(projectId, path, kind)
  return [...plan.values()]
}

type Trashed = TrashRow & { copy: PlannedCopy }

/** What lies in the bin moves as the very file that went in, so that it can still come back. */
function trashedFiles(store: Store, plan: PlannedCopy[]): Trashed[] {
  const sql = 'SELECT library_trash.* FROM library_trash JOIN library_trash_files USING (kind, item_id)'
  return store.rawRows<TrashRow>(sql).flatMap(row => {
    const table = row.kind === 'asset' ? 'SELECT path FROM assets' : 'SELECT output_path AS path FROM tasks'
    const [item] = store.rawRows<{ path: string | null }>(`${table} WHERE id = ?`, row.item_id)
    // An item whose file is not in the plan is left out, and its stamp in the bin stays as it is.
    const copy = plan.find(({ projectId, source }) => projectId === row.project_id && source === item?.path)
    if (!copy) return []
    // The bin gets the stamp of the copy later on. Without this check, a file altered since it was
    // archived would then pass for the archived one.
    if (!isSameAsArchived(store, row.kind, row.item_id, copy.before))
      throw new Error('回收站文件已发生变化，迁移已撤销。请先恢复并核对文件。')
    return { ...row, copy }
  })
}

function putInPlace(migration: Migration, places: Map<string, string>, save: () => void): void {
  const { target, token, created } = migration
  for (const place of places.values()) {
    const [staged, final] = [join(target, stagingName(token), place), join(target, place)]
    // Copying may have taken long, so a folder of this name can have appeared since the places
    // were chosen.
    if (existsSync(final)) throw new Error('迁移目标已存在同名工程目录')
    // A project without files has no staged folder yet; for the others this changes nothing.
    mkdirSync(staged, { recursive: true, mode: 0o700 })
    markOwn(staged, token)
    // The folder is noted and saved before the rename. The other way round, a crash in between
    // would leave a folder in the target that the journal does not name.
    created.push(final)
    save()
    mkdirSync(dirname(final), { recursive: true, mode: 0o700 })
    renameSync(staged, final)
  }
}

/** Lets every record point to the copies, with their size and time. */
function applyCopies(store: Store, plan: PlannedCopy[], places: Map<string, string>, target: string, trash: Trashed[]) {
  for (const [projectId, place] of places) {
    // Narrowed to one project, because the same source may have a different copy in another.
    const copies = new Map(plan.filter(copy => copy.projectId === projectId).map(copy => [copy.source, copy]))
    const copyOf = (path: unknown) =>
      typeof path === 'string' && isAbsolute(path) ? copies.get(resolve(path)) : undefined
    const moved = (text: string) => copyOf(text)?.path ?? text
    const works = foldersIn(join(target, place)).works
    const rewrite = (text: string, key: string) => {
      if (key === 'directory' && isAbsolute(text)) return works
      return PATH_KEYS[key] ? moved(text) : text
    }
    // The lookup uses the path from `before`, since the copies are keyed by old paths. Only fields
    // already present are replaced: an object with `path` and `size` gets a new size but no
    // `sourceMtime`.
    const restamp = (object: Record<string, unknown>, before: Record<string, unknown>) => {
      const stamp = copyOf(before.path)?.stamp
      if (!stamp) return object
      const stamps = { size: stamp.size, mtime: stamp.mtime, sourceSize: stamp.size, sourceMtime: stamp.mtime }
      const known = Object.entries(stamps).filter(([key]) => key in object)
      return { ...object, ...Object.fromEntries(known) }
    }
    // Must come before rewritePaths, because the assets are matched to their copies by the old
    // path in their rows.
    restampAssets(store, projectId, copyOf)
    const config = (value: unknown, work?: Job) =>
      withImport(withTexts(value, rewrite, restamp), copyOf(work?.output_path)?.stamp)
    rewritePaths(store, projectId, { path: moved, config })
  }
  // By now the folders have been renamed, so the stamp is read from each copy at its final path.
  for (const { kind, item_id, copy } of trash)
    store.put('library_trash_files', { kind, item_id, stamp: stampJson(fileStamp(copy.path)!) })
}

type CopyOf = (path: unknown) => PlannedCopy | undefined

function restampAssets(store: Store, projectId: string, copyOf: CopyOf): void {
  const sizes = new Map<string, { size: number; mtime: number }>()
  for (const { id, path } of store.rawRows<AssetRow>('SELECT * FROM assets WHERE project_id = ?', projectId)) {
    const stamp = copyOf(path)?.stamp
    if (!stamp) continue
    const { size, mtime } = stamp
    sizes.set(id, { size, mtime })
    store.run('UPDATE assets SET size = ?, mtime = ? WHERE id = ?', size, mtime, id)
    store.run('UPDATE media_metadata SET size = ?, mtime = ? WHERE asset_id = ?', size, mtime, id)
    // SQLite raises an error when json_set meets malformed JSON, which would undo the whole
    // transaction; json_valid passes such rows by.
    const labels = "UPDATE asset_labels SET analysis = json_set(analysis, '$.size', ?, '$.mtime', ?)"
    store.run(`${labels} WHERE asset_id = ? AND json_valid(analysis)`, size, mtime, id)
  }
  const sql = 'SELECT config FROM creation_plans WHERE project_id = ?'
  const plan = parsed<{ references?: { id: string }[] }>(store.rawRows<Job>(sql, projectId)[0]?.config)
  if (!plan?.references) return
  // Spreading a missing entry adds nothing, so a reference whose asset has no copy keeps its old
  // size and time.
  const references = plan.references.map(reference => ({ ...reference, ...sizes.get(reference.id) }))
  const config = JSON.stringify({ ...plan, references })
  store.run('UPDATE creation_plans SET config = ? WHERE project_id = ?', config, projectId)
}

/** An imported work is known again by the size and time of its copy. */
function withImport(config: unknown, stamp: FileStamp | undefined): unknown {
  // A null config becomes an empty object just for this reading; without an import or a stamp the
  // value goes back unchanged.
  const { imported } = (config ?? {}) as WorkConfig
  if (!imported || !stamp) return config
  return { ...(config as WorkConfig), imported: { ...imported, size: stamp.size, mtime: stamp.mtime } }
}

/**
 * Other fields of an earlier row with the same project and path are kept. Audio is recorded as an
 * asset, since only the works folder is told apart here.
 */
function ownedCopy({ projectId, source, path, place, sha256 }: PlannedCopy, before: OwnedFile[]): OwnedFile {
  const known = before.find(row => row.projectId === projectId && row.path === source)
  const kind = place.startsWith(foldersIn('.').works) ? 'work' : 'asset'
  return { ...known, projectId, path, kind, sha256 }
}
