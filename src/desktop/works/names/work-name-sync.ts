/*
 * Moves a work's video to a file name made from an adopted title and carries the new path into the
 * work's row, the aliases and the folder registrations. `sync` starts an operation, `rename`
 * checks and prepares it, `apply` switches the records and `cleanUp` takes the old names away. One
 * journal entry object travels through these steps and is changed in place; its phase goes from
 * deferred over prepared and file-ready to committed and complete. After an interruption the phase
 * decides: `resolve` finishes a committed entry and rolls an earlier one back, or marks it
 * recovery_required.
 */
import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { RenameReceipt } from '../../../shared/publishing/operations.ts'
import { hash } from '../../base/digest.ts'
import { rmSync } from '../../base/files.ts'
import { type Job, now, parsed, type WorkConfig } from '../database/records.ts'
import type { Store } from '../database/store.ts'
import { isInside } from '../folders/paths.ts'
import type { ProjectStorage } from '../folders/project-storage.ts'
import { withRevision } from '../folders/rewrite-paths.ts'
import {
  type Alias,
  isApplied,
  isPrepared,
  type NameCapture,
  type NameEntry,
  NameJournal,
  type Phase,
  type PreparedEntry,
  receipt,
  type WorkFile,
} from './name-journal.ts'
import { rollBack } from './roll-back.ts'
import { addName, digest, freeName, isFile, isSameEntry, removeFile, workFile } from './work-files.ts'
import {
  changeRegistrations,
  changeWork,
  isRewritten,
  type Registrations,
  registrations,
  type WorkState,
  workState,
} from './work-state.ts'

/** What a renaming needs of those who publish. */
export interface NameRecords {
  /** The signed-in person's key; fails when nobody is. */
  owner(): string
  /** Answers a check that fails with the message once another session is signed in. */
  guard(message: string): () => void
  /** Fails unless the work can be published. */
  assertWork(workId: string): void
  /** The fingerprint of a finished request for words. */
  writtenFor(workId: string, requestId: string): string | undefined
  /** The words that the user saved for a work. */
  draft(workId: string): { title: string; generationRequestId?: string } | undefined
  /** Is the work on its way to a platform, or being written for? */
  isPublishing(workId: string): boolean
  // What was written for a file stays with it when it gets another name.
  capture(workId: string): NameCapture
  /**
   * `apply` passes the file under its new name as `source`, and a capture from which this
   * operation's own aliases were taken out.
   */
  plan(capture: NameCapture, source: WorkFile, operationId: string): Alias[]
  aliases(workId: string): Alias[]
  changeAliases(workId: string, expected: Alias[], next: Alias[]): void
  contextHash(workId: string): string
}

/**
 * A `NameEntry` carries both fields too, which is why `retry` can hand the entry itself to `sync`.
 */
export interface AdoptedTitle {
  generationRequestId: string
  title: string
}

export interface NameServices {
  store: Store
  storage: ProjectStorage
  records: NameRecords
}

/**
 * A deferred entry has nothing half done on disk or in the records, so it can be started anew
 * without a roll-back.
 */
const isDeferred = ({ phase }: NameEntry): boolean => phase === 'deferred'

const IN_USE = ['EPERM', 'EACCES', 'EBUSY']
const isInUse = (error: unknown) => IN_USE.includes((error as NodeJS.ErrnoException).code ?? '')
const friendly = (error: unknown) =>
  isInUse(error) ? '视频正在使用，请关闭预览后重试同步名称' : '名称暂未同步，原文件和已生成文案已保留，可重试同步名称'

/**
 * Gives a work and its file the title that the user took over. Four stores change one after the other: each step is
 * written down first, and what doesn't come to its end is undone.
 */
export class WorkNameSync {
  private readonly services: NameServices
  private readonly journal: NameJournal
  /**
   * Ids of the works that this instance is changing right now. It lives in memory only; after a
   * restart the phases in the journal tell what was under way.
   */
  private readonly busy = new Set<string>()

  constructor(directory: string, services: NameServices) {
    this.services = services
    this.journal = new NameJournal(directory)
  }

  /**
   * Wrong input, a missing sign-in or a busy work is thrown to the caller; what fails in the
   * renaming itself comes back as a receipt through `giveUp`.
   */
  async sync(workId: string, adopted: AdoptedTitle): Promise<RenameReceipt> {
    const { records, storage, store } = this.services
    const owner = records.owner()
    this.assertAdopted(workId, adopted)
    const { generationRequestId, title } = adopted
    // Equal inputs give an equal id, so a repeated call finds the record of the first try, while
    // another title, request or account gets a record of its own.
    const operationId = hash(JSON.stringify([owner, workId, generationRequestId, title]))
    const known = this.journal.read(operationId)
    // An applied operation counts only while the work still carries its id. If a work went from
    // title A to B and on to C, adopting B again finds the old record, but goes through a whole
    // new renaming.
    if (known && isApplied(known) && this.isCurrent(known)) return this.retry(operationId)
    if (this.busy.has(workId)) throw new Error('作品名称正在同步，请稍候')
    const release = storage.acquire('作品名称同步')
    this.busy.add(workId)
    const { project_id: projectId } = store.task(workId)
    const entry: NameEntry = {
      version: 1,
      operationId,
      workId,
      projectId,
      owner,
      generationRequestId,
      title,
      phase: 'deferred',
      createdAt: now(),
    }
    try {
      // A try that stopped midway is settled first: the new entry has the same operation id and
      // would take the place of the record that says what to undo. If settling doesn't end in
      // deferred, that outcome is the answer.
      if (known && !isApplied(known) && !isDeferred(known)) {
        await this.resolve(known)
        if (!isDeferred(known)) return receipt(known)
      }
      // The `await` keeps the renaming inside the `try`. Without it a failure would pass `giveUp`
      // by, and the `finally` would release the locks while files are still changing.
      return await this.rename(entry, adopted)
    } catch (error) {
      return await this.giveUp(entry, error)
    } finally {
      this.busy.delete(workId)
      release()
    }
  }

  /** The signed-in person's renamings that have something left to do. */
  public(): RenameReceipt[] {
    return this.own()
      .filter(({ phase }) => phase !== 'complete')
      .map(entry => receipt(entry))
  }

  private own(): NameEntry[] {
    const owner = this.services.store.ownerProvider?.()
    // Nobody signed in gives an empty list here, where `records.owner()` would fail, so `public`
    // and `recover` can be called at any time.
    return owner ? this.journal.all().filter(entry => entry.owner === owner) : []
  }

  async retry(operationId: string): Promise<RenameReceipt> {
    const entry = this.journal.read(operationId)
    if (!entry) throw new Error('名称同步记录无效')
    if (entry.owner !== this.services.records.owner()) throw new Error('名称同步记录不属于当前账号')
    if (isApplied(entry) && isPrepared(entry)) {
      try {
        return receipt(await this.cleanUp(entry), { alreadyApplied: true })
      } catch {
        // Only the message changes. A committed entry stays committed, so `public` goes on listing
        // it and the next retry comes back to the clean-up.
        this.note(entry, { message: '名称已同步，旧文件正在使用，关闭预览后可重试清理' })
        return receipt(entry, { alreadyApplied: true, cleanupPending: true })
      }
    }
    if (!isDeferred(entry)) {
      await this.undo(entry) // whatever title the work has by now
      if (!isDeferred(entry)) return receipt(entry)
    }
    // `undo` has let go of its mark and the storage lock by now, which `sync` takes again. The
    // same owner, request and title lead to the same operation id; if the saved draft has another
    // title since, `assertAdopted` throws.
    return this.sync(entry.workId, entry)
  }

  private async undo(entry: NameEntry): Promise<void> {
    if (this.busy.has(entry.workId)) throw new Error('作品名称正在同步，请稍候')
    const release = this.services.storage.acquire('作品名称同步')
    this.busy.add(entry.workId)
    try {
      await this.resolve(entry)
    } finally {
      this.busy.delete(entry.workId)
      release()
    }
  }

  /** Finishes or undoes what was interrupted. */
  async recover(): Promise<RenameReceipt[]> {
    const open = this.own().filter(
      ({ phase, workId }) => !['deferred', 'complete'].includes(phase) && !this.busy.has(workId),
    )
    const receipts: RenameReceipt[] = []
    // One after the other. `resolve` catches a failed clean-up or roll-back itself, so one broken
    // entry doesn't keep the next from its turn.
    for (const entry of open) {
      this.busy.add(entry.workId)
      try {
        receipts.push(await this.resolve(entry))
      } finally {
        this.busy.delete(entry.workId)
      }
    }
    return receipts
  }

  private async resolve(entry: NameEntry): Promise<RenameReceipt> {
    try {
      if (!isPrepared(entry)) throw new Error('名称同步记录无效')
      // Once committed, the records name the new file, so the only way is forward. Anything
      // earlier is rolled back below.
      if (entry.phase === 'committed') return receipt(await this.cleanUp(entry))
      this.assertPaths(entry)
      await rollBack(this.services, entry, () => this.journal.write(entry))
      this.note(entry, { phase: 'deferred', reason: 'INTERRUPTED', message: '名称同步已安全恢复，可重试同步名称' })
    } catch {
      const message = '名称同步待恢复，文件已保留，请先核对后重试'
      this.note(entry, { phase: 'recovery_required', reason: 'RECOVERY_REQUIRED', message })
    }
    return receipt(entry)
  }

  /**
   * Changes the shared entry and writes it at once, so that memory and journal agree. Keys left
   * out keep their value; a key given as undefined clears it, as `cleanUp` does with the reason.
   */
  private note(entry: NameEntry, changes: { phase?: Phase; reason?: string; message?: string }): NameEntry {
    Object.assign(entry, changes)
    this.journal.write(entry)
    return entry
  }

  private assertAdopted(workId: string, { generationRequestId, title }: AdoptedTitle): void {
    const { records } = this.services
    // The types are checked at run time as well. The length counts UTF-16 units: 80 pass, 81 fail,
    // and most emoji count as two.
    const isTitle = typeof generationRequestId === 'string' && typeof title === 'string' && title.length <= 80
    if (!isTitle) throw new Error('请先采用并保存有效的AI主标题')
    records.assertWork(workId)
    if (!records.writtenFor(workId, generationRequestId)) throw new Error('AI生成记录尚未完成，请先核对原结果')
    const draft = records.draft(workId)
    if (draft?.generationRequestId !== generationRequestId || draft.title !== title)
      throw new Error('请先采用并保存这份AI主标题')
  }

  private async rename(entry: NameEntry, adopted: AdoptedTitle): Promise<RenameReceipt> {
    const { records, store, storage } = this.services
    const { workId, projectId, operationId, title } = entry
    const pending = '作品正在发布或结果待核对，文案已保留，暂不修改文件名'
    // Nothing has been touched yet, so this needs no roll-back. The entry stays deferred and can
    // be retried once the publishing is over.
    if (records.isPublishing(workId)) return receipt(this.note(entry, { reason: 'PUBLISH_PENDING', message: pending }))

    const beforeStore = workState(store, workId)
    const source = this.managed(projectId, beforeStore.output_path)
    const beforeSource = workFile(source)
    if (isRewritten(beforeStore)) throw new Error('作品正在重新编辑')
    if (this.isShared(workId, beforeStore.output_path)) {
      const message = '该视频仍被其他素材记录引用，文案已保留，暂不修改文件名'
      return receipt(this.note(entry, { reason: 'SHARED_REFERENCE', message }))
    }
    const capture = records.capture(workId)
    if (!capture.fingerprints.includes(records.writtenFor(workId, adopted.generationRequestId)!))
      throw new Error('文案不是为当前视频生成的')
    // Taken before the long reads and asked after both hashes, because another account may sign in
    // while a video is being read.
    const checkAccount = records.guard('账号已变化')
    const sha256 = await digest(source)
    checkAccount()
    if (!sha256 || !(await isFile(beforeSource, sha256))) throw new Error('作品文件已变化')

    const target = freeName(source, title)
    // `Object.assign` returns `entry` itself, so `prepared` is the same object under a narrower
    // type. That is how `giveUp`, which only gets `entry`, sees the paths and the state to
    // restore.
    const prepared: PreparedEntry = Object.assign(entry, {
      sha256,
      source,
      target,
      beforeSource,
      beforeStore,
      ownedFiles: {},
      sourceAssociation: capture,
      backup: backupOf(source, operationId),
      beforeAliases: capture.aliases,
      beforeStorage: registrations(storage, { projectId, source, target }),
    })
    // Written before the first new name appears on disk, so that a crash from here on leaves a
    // record of what to undo.
    this.note(prepared, { phase: 'prepared' })
    // When the file already has the wanted name, no backup or second name is made and only the
    // records change.
    if (source !== target) this.addNames(prepared)
    if ((await digest(target)) !== sha256) throw new Error('新文件与原文件不一致')
    checkAccount()
    // Draft and publishing may have changed during the awaits above, so both are asked again. From
    // here to the end of `apply` nothing is awaited, so no other task of this process can come
    // between check and change.
    this.assertAdopted(workId, adopted)
    if (records.isPublishing(workId)) throw new Error(pending)
    this.apply(prepared)
    try {
      return receipt(await this.cleanUp(prepared))
    } catch {
      this.note(prepared, { message: '作品名称已同步，旧文件正在使用，关闭预览后可重试清理' })
      return receipt(prepared, { cleanupPending: true })
    }
  }

  /** The work's file, when it lies in its project's folder. */
  private managed(projectId: string, file: string): string {
    const folder = this.services.storage.workDirectory(projectId)
    // The resolved path is compared, so a link in the folder that leads outside of it fails. The
    // path is returned as stored, because the records are matched against it as text.
    if (!isInside(folder, realpathSync(file))) throw new Error('作品不在工程目录中')
    return file
  }

  private isShared(workId: string, file: string): boolean {
    const { store } = this.services
    // Another row with the same path would point to nothing once the old name is gone.
    const works = store.rawRows('SELECT 1 FROM tasks WHERE output_path = ? AND id <> ?', file, workId)
    return works.length > 0 || store.rawRows('SELECT 1 FROM assets WHERE path = ?', file).length > 0
  }

  private addNames(entry: PreparedEntry): void {
    const { source, target, backup, ownedFiles } = entry
    // The journal gets each name as `addName` reports it, so that a later clean-up can tell files
    // made here from others.
    const note = (made: WorkFile) => {
      ownedFiles[made.path] = made
      this.journal.write(entry)
    }
    // The backup comes first because the source may go in the next step. When "Clip.mp4" becomes
    // "clip.mp4" on a disk that ignores case, both names are one entry, and the target can only be
    // made from the backup.
    addName(source, backup, note)
    if (isSameEntry(source, target)) rmSync(source) // only the spelling changes
    addName(backup, target, note)
  }

  private apply(entry: PreparedEntry): void {
    const { store, storage, records } = this.services
    const { workId, operationId, target, beforeStore, beforeAliases, beforeStorage, sourceAssociation } = entry
    const file = workFile(target)
    // Leaves out what an earlier try of this same operation planned, so that a repeat doesn't
    // build on its own aliases.
    const aliases = sourceAssociation.aliases.filter(alias => alias.operationId !== operationId)
    const after = {
      afterStore: renamed(entry, store.task(workId), file),
      afterAliases: records.plan({ ...sourceAssociation, aliases }, file, operationId),
      afterStorage: moved(beforeStorage, entry),
    }
    Object.assign(entry, after)
    // The states before and after are both in the journal before the first store changes. If one
    // of the three changes below throws, the phase is still file-ready and the operation gets
    // rolled back.
    this.note(entry, { phase: 'file-ready' })
    changeWork(store, workId, beforeStore, after.afterStore)
    records.changeAliases(workId, beforeAliases, after.afterAliases)
    changeRegistrations(storage, entry, beforeStorage, after.afterStorage)
    this.note(entry, { phase: 'committed' })
  }

  /** Does the work still have this name? */
  private isCurrent({ workId, operationId }: NameEntry): boolean {
    const { workNameSync } = parsed<WorkConfig>(this.services.store.task(workId).config) ?? {}
    return (workNameSync as { operationId?: string } | undefined)?.operationId === operationId
  }

  /** Takes the old name away, once nothing needs it any more. */
  private async cleanUp(entry: PreparedEntry): Promise<NameEntry> {
    this.assertPaths(entry)
    const { source, target, backup, sha256, beforeSource, ownedFiles } = entry
    if (entry.phase === 'complete') return entry
    const made = source === target ? beforeSource : ownedFiles[target]
    // The new file must be unchanged only while the work still carries this operation. After a
    // later renaming it may rightly be gone, and the remains are cleared all the same.
    const isWhole = !this.isCurrent(entry) || (made && (await isFile(made, sha256)))
    if (!isWhole) throw new Error('作品文件已变化')
    // The old file stays when the work points to it, be it because the name never changed or
    // because a later renaming went back to it.
    const isUsed = this.services.store.task(entry.workId).output_path === source
    if (!isUsed && !isSameEntry(source, target)) await removeFile(beforeSource, sha256)
    if (ownedFiles[backup]) await removeFile(ownedFiles[backup], sha256)
    return this.note(entry, { phase: 'complete', message: '作品名称已同步', reason: undefined })
  }

  /** A journal may only touch files of its own project. */
  private assertPaths({ workId, projectId, source, target, backup, operationId }: PreparedEntry): void {
    const { store, storage } = this.services
    if (store.task(workId).project_id !== projectId) throw new Error('作品已变化')
    const folder = storage.workDirectory(projectId)
    const isOwn = (path: string) => {
      // The parent is resolved rather than the file, since a backup or an old name may not exist
      // any more.
      const parent = realpathSync(dirname(path))
      return (parent === folder || isInside(folder, parent)) && isInside(folder, join(parent, basename(path)))
    }
    if (![source, target, backup].every(isOwn) || backup !== backupOf(source, operationId))
      throw new Error('名称同步记录无效')
  }

  /** The user learns what to do; what stopped it decides how it goes on. */
  private async giveUp(entry: NameEntry, error: unknown): Promise<RenameReceipt> {
    const message = friendly(error)
    // The records already name the new file, so nothing is undone; only clearing the old one is
    // left.
    if (isApplied(entry)) return receipt(this.note(entry, { message }), { cleanupPending: true })
    try {
      if (isPrepared(entry)) {
        this.assertPaths(entry)
        await rollBack(this.services, entry, () => this.journal.write(entry))
      }
    } catch {
      const kept = '名称同步待恢复，文件和已生成文案已保留'
      return receipt(this.note(entry, { phase: 'recovery_required', reason: 'RECOVERY_REQUIRED', message: kept }))
    }
    // Reached when nothing was prepared or the roll-back succeeded, so the operation may start
    // over.
    const reason = isInUse(error) ? 'FILE_BUSY' : 'LOCAL_SYNC_FAILED'
    return receipt(this.note(entry, { phase: 'deferred', reason, message }))
  }
}

/**
 * Built from the source and the operation id alone, so `assertPaths` can work it out again and
 * refuse a journal that names another file.
 */
const backupOf = (source: string, operationId: string) =>
  join(dirname(source), `.kx-name-${operationId.slice(0, 16)}.bak`)

/** The work's row with its new name. */
function renamed(entry: PreparedEntry, job: Job, { size, mtime, path }: WorkFile): WorkState {
  const { beforeStore, operationId, generationRequestId, title, target } = entry
  const before = parsed<WorkConfig>(beforeStore.config) ?? {}
  const workNameSync = { operationId, generationRequestId, title, fileName: basename(target) }
  // An imported work keeps the size and time of its file in the config; they must follow the new
  // file. Works without that part get no such key.
  const imported = before.imported && { imported: { ...before.imported, size, mtime } }
  const config = JSON.stringify({ ...before, workName: title, workNameSync, ...imported })
  const after = { ...job, config, output_path: path }
  const { edit } = beforeStore
  // The edit's config is worked out from the row before and after the renaming. If that yields
  // nothing, its old text stays.
  const editConfig = edit && JSON.stringify(withRevision(parsed(edit.config), job, after))
  return { ...beforeStore, config, output_path: path, edit: edit && { ...edit, config: editConfig ?? edit.config } }
}

function moved({ owned, legacy }: Registrations, { source, target }: PreparedEntry): Registrations {
  // Rows that already stand under the target name pass through unchanged.
  const renamedRow = <Row extends { path: string }>(row: Row): Row =>
    row.path === source ? { ...row, path: target } : row
  return { owned: owned.map(renamedRow), legacy: legacy.map(renamedRow) }
}
