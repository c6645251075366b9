/*
 * Copies chosen local videos into a project's work folder and registers each as a work. `import`
 * checks the account, project and list, acquires the storage and passes the files to `importAll`,
 * which decides whether a failure skips one file or ends the run. `importOne` copies into an
 * unfinished folder, looks for a duplicate by digest, probes the copy, then renames the folder and
 * registers the work. `check` and `admit` are repeated around the slow steps, since the account,
 * project or credits can change during an await.
 */
import { createHash, randomUUID } from 'node:crypto'
import { createWriteStream, lstatSync, mkdirSync, readdirSync, realpathSync, statSync } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { basename, extname, isAbsolute, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { MediaMetadata } from '../../../shared/library/media.ts'
import type { ImportedWork, ImportedWorks } from '../../../shared/publishing/operations.ts'
import { type FileStamp, fileStamp, stampOf, stampText } from '../../base/file-stamp.ts'
import { renameSync, rmSync } from '../../base/files.ts'
import { canRestoreArchived, isArchived, restoreItem } from '../bin/recycle-bin.ts'
import { now, type WorkConfig } from '../database/records.ts'
import type { Store } from '../database/store.ts'
import type { ProjectStorage } from '../folders/project-storage.ts'
import { describe, findDuplicate, registerImportedWork, unreadable, workMetadata } from './imported-work.ts'

/**
 * Lower case with the dot, because `importOne` compares them with the lowercased extension:
 * "first.MP4" passes.
 */
export const videoExtensions = ['.mp4', '.mov', '.m4v', '.mkv', '.webm', '.avi']

interface WorkImportOptions {
  store: Store
  storage: Pick<ProjectStorage, 'assertIdle' | 'acquire' | 'workDirectory'>
  owner(): string | null | undefined
  probe(file: string, signal?: AbortSignal): Promise<MediaMetadata>
}

interface ImportOptions {
  signal?: AbortSignal
  /** Fails when nothing more may be imported. */
  admit?(): Promise<void>
}

interface ImportError extends Error {
  code?: string
  importAdmission?: boolean
  balance?: number
  required?: number
}

/**
 * Errors with these codes end the whole run instead of skipping one file.
 */
const ADMISSION = ['INSUFFICIENT_BALANCE', 'BALANCE_UNAVAILABLE', 'IMPORT_CONTEXT_CHANGED']
/**
 * Codes given here start with `WORK_IMPORT_`, by which `importAll` knows that it must rethrow.
 */
const stopped = (message: string, code: string): ImportError => Object.assign(new Error(message), { code })

/** What one import holds on to from its beginning to its end. */
interface Run extends ImportOptions {
  projectId: string
  owner: string
  /** Fails once the user, the account or the project is no longer behind the import. */
  check(): void
}

/** Folders of copies that aren't finished; those of an import that was killed go with the next one. */
const UNFINISHED = '.kesto-import-'

/** Brings the user's own videos into a project, as works like any other. */
export class WorkImport {
  /** The imports that run, by account and project. */
  readonly active = new Set<string>()
  private readonly options: WorkImportOptions

  constructor(options: WorkImportOptions) {
    this.options = options
  }

  /**
   * There is no await before the key is added to `active`, so two calls for the same account and
   * project can't both pass the test.
   */
  async import(projectId: string, files: string[], options: ImportOptions = {}): Promise<ImportedWorks> {
    const { store, storage } = this.options
    const owner = this.options.owner()
    if (!owner?.trim()) throw new Error('请先登录星鹿账号')
    store.assertProject(projectId)
    storage.assertIdle()
    // Accepts 1 to 100 absolute paths; a relative one would depend on the working directory of the
    // process.
    const isList = Array.isArray(files) && files.length > 0 && files.length <= 100
    if (!isList || !files.every(file => typeof file === 'string' && isAbsolute(file)))
      throw new Error('请选择 1–100 个本地视频')
    // The separator keeps pairs apart: without it "a" with "bc" and "ab" with "c" would give one
    // key.
    const key = `${owner}\0${projectId}`
    if (this.active.has(key)) throw new Error('当前项目正在导入作品，请等待完成')

    // Comes before the key is added: if it throws, `finally` isn't reached and a key added earlier
    // would block the project for good.
    const release = storage.acquire('作品导入')
    this.active.add(key)
    try {
      // Has to run before `importAll`, whose own folders bear the same prefix and would be deleted
      // too.
      removeUnfinished(storage.workDirectory(projectId))
      // The await keeps `finally` from releasing the storage while files are still being copied.
      return await this.importAll(files, {
        ...options,
        projectId,
        owner,
        check: () => this.check(projectId, owner, options),
      })
    } finally {
      this.active.delete(key)
      release()
    }
  }

  private check(projectId: string, owner: string, { signal }: ImportOptions): void {
    if (signal?.aborted) throw stopped('作品导入已取消', 'WORK_IMPORT_CANCELED')
    if (this.options.owner() !== owner) throw stopped('账号已退出或变化，导入已停止', 'WORK_IMPORT_OWNER_CHANGED')
    this.options.store.assertProject(projectId)
  }

  private async importAll(files: string[], run: Run): Promise<ImportedWorks> {
    const result: ImportedWorks = { imported: [], skipped: [] }
    for (const file of files) {
      // Stands outside the `try`, so a failure here ends the run and isn't counted as a skipped
      // file.
      run.check()
      const name = basename(file)
      // Lies in the work directory itself, so that finishing it takes a rename and no second copy.
      const folder = join(this.options.storage.workDirectory(run.projectId), `${UNFINISHED}${randomUUID()}`)
      try {
        const work = await this.importOne(file, folder, run)
        if (work) result.imported.push(work)
        else result.skipped.push({ name, reason: '这个视频已在我的作品中', code: 'duplicate' })
      } catch (cause) {
        const error = cause as ImportError
        const { code = '', message, balance, required } = error
        if (error.importAdmission || ADMISSION.includes(code)) {
          // Skipped files don't count here: if nothing was imported the caller gets the error
          // itself, otherwise the works so far together with `admissionError`.
          if (!result.imported.length) throw error
          return { ...result, admissionError: { code, message, balance, required } }
        }
        // A canceled copy or probe fails with an error of its own; `check` throws the one with
        // `WORK_IMPORT_CANCELED` in its place.
        if (run.signal?.aborted) run.check()
        if (code.startsWith('WORK_IMPORT_')) throw error
        result.skipped.push({ name, reason: reasonOf(error, file, folder), code: 'invalid' })
      } finally {
        // After a success the folder has been renamed and there is nothing to remove; after a
        // duplicate, a restored work or a failure this drops the copy.
        rmSync(folder, { recursive: true, force: true })
      }
    }
    return result
  }

  /** Answers nothing for a video that is among the works already. */
  private async importOne(file: string, folder: string, run: Run): Promise<ImportedWork | undefined> {
    const { store, probe } = this.options
    const { projectId, owner, admit = async () => {}, check, signal } = run
    // Asked up to three times per file: before the copy, after it and right before registering. A
    // wrong extension ends after one call, a duplicate after two.
    await admit()
    if (!videoExtensions.includes(extname(file).toLowerCase()))
      throw new Error('请选择 MP4、MOV、M4V、MKV、WebM 或 AVI 视频')
    const { copy, stamp, sha256 } = await copyOnce(file, folder, run)
    await admit()
    check()

    const duplicate = findDuplicate(store, projectId, owner, sha256)
    if (duplicate) {
      // Only a duplicate in the bin is brought back. The work keeps its earlier file, and
      // `importAll` deletes the new copy.
      if (!isArchived(store, 'work', duplicate.id)) return undefined
      if (!canRestoreArchived(store, projectId, 'work', duplicate.id)) throw new Error('回收站作品已变化，请重新导入')
      restoreItem(store, projectId, 'work', duplicate.id)
      return describe(duplicate)
    }

    // Probes the copy and not the source, so the metadata belongs to the bytes that were hashed.
    const { ratio, resolution, ...media } = workMetadata(await probe(copy, signal).catch(unreadable))
    check()
    // Probing takes time; an equal stamp shows that the copy is still the file the digest was
    // taken from.
    const checked = fileStamp(copy)
    if (!checked || stampText(checked) !== stampText(stamp)) throw new Error('导入副本发生变化，请重新导入')
    await admit()
    check()
    const name = basename(file)
    // Size and time are those of the copy, not of the user's file.
    const imported = { name, sha256, size: stamp.size, mtime: stamp.mtime, importedAt: now() }
    const config: WorkConfig = { owner, ratio, resolution, media, imported, clips: [], cues: [] }
    const kept = folder.replace(UNFINISHED, '')
    // Comes before registering, so the recorded path is the final one and the next import doesn't
    // clear the folder away as unfinished.
    renameSync(folder, kept)
    try {
      const id = registerImportedWork(store, projectId, config, join(kept, name))
      return { id, name, ratio, resolution, ...media }
    } catch (error) {
      // `importAll` knows only the old folder name, so the renamed one has to be removed here.
      rmSync(kept, { recursive: true, force: true })
      throw error
    }
  }
}

/** Copies a file and takes its digest on the way: it may be large, and is read once. */
async function copyOnce(file: string, folder: string, { check, signal }: Run) {
  const path = realpathSync(file)
  check()
  const source = await open(path, 'r')
  try {
    const before = await stampOfOpen(source)
    // An empty file and anything that isn't a regular file end here, before a folder is made.
    if (!before?.size) throw new Error('视频文件为空或无法读取')
    check()
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const copy = join(folder, basename(file))
    const digest = createHash('sha256')
    // The handle must stay open for the second stamp below; `finally` closes it. Chunks are up to
    // 1 MiB.
    const reading = source.createReadStream({ autoClose: false, highWaterMark: 1 << 20 })
    const digesting = async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        digest.update(chunk)
        yield chunk
      }
    }
    // `wx` fails rather than overwrite a file, and `flush` has the data written to disk before the
    // stream closes.
    await pipeline(reading, digesting, createWriteStream(copy, { flags: 'wx', mode: 0o600, flush: true }), { signal })
    check()
    // The open handle shows whether the file was written to meanwhile, the path whether another
    // file has taken its place.
    const [opened, named] = [await stampOfOpen(source), stampOf(statSync(path, { bigint: true }))]
    if (!opened || [opened, named].some(now => stampText(now) !== stampText(before)))
      throw new Error('导入时原视频发生变化，请重新选择')
    const stamp = fileStamp(copy)
    if (stamp?.size !== before.size) throw new Error('视频复制不完整，请重新导入')
    return { copy, stamp, sha256: digest.digest('hex') }
  } finally {
    await source.close()
  }
}

async function stampOfOpen(file: FileHandle): Promise<FileStamp | undefined> {
  const info = await file.stat({ bigint: true })
  return info.isFile() ? stampOf(info) : undefined
}

/**
 * `lstatSync` doesn't follow links, so a link with this prefix is left alone.
 */
function removeUnfinished(folder: string): void {
  for (const name of readdirSync(folder))
    if (name.startsWith(UNFINISHED) && lstatSync(join(folder, name)).isDirectory())
      rmSync(join(folder, name), { recursive: true, force: true })
}

/** Tells the user why, without the paths of this machine. */
function reasonOf({ code = '', message }: ImportError, file: string, folder: string): string {
  // System errors such as ENOENT usually quote a path, so their message is replaced as a whole.
  if (/^E[A-Z]/.test(code)) return '视频无法读取或保存，请检查文件和存储空间'
  return (message || '导入失败').replaceAll(file, basename(file)).replaceAll(folder, '作品').slice(0, 1000)
}
