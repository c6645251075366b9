import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, readdirSync, readFileSync, rmdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { DeletionResult } from '../../shared/contract.ts'
import type { StoredState } from '../../shared/page-state.ts'
import { replaceFileSync } from '../base/files.ts'
import { pageStateFile, writePageState } from '../library/page-state.ts'
import type { Engine } from '../tasks/engine.ts'
import { type FileRecord, recordOf } from './cleanup-files.ts'
import { isRemovable } from './media-folders.ts'
import { apply, type StateChange } from './state-change.ts'

// A deletion is on disk as a whole before any part of it happens. Whatever interrupts it, the next start finishes it.

interface Journal {
  /** Stands in the engine's state once that has the change. */
  id: string
  change: StateChange
  frontendState: StoredState
  /** The page's state on disk before the deletion: a newer one has been saved without what was deleted. */
  pageFile?: FileRecord
  files: FileRecord[]
  directories: string[]
}

const journalFile = ({ root }: Pick<Engine, 'root'>) => join(root, 'cleanup-pending.json')

export const isCleanupPending = (engine: Engine): boolean => existsSync(journalFile(engine))

/** Carries out a deletion. Nothing else runs between its plan and the moment when the engine's state has it. */
export async function commit(engine: Engine, deletion: Omit<Journal, 'id' | 'pageFile'>): Promise<DeletionResult> {
  const journal: Journal = { id: randomUUID(), pageFile: look(pageStateFile(engine)), ...deletion }
  replaceFileSync(journalFile(engine), JSON.stringify(journal, null, 2))
  await saveStates(engine, journal)
  const { files, frontendState } = journal
  for (const file of files) remove(engine.root, file)
  finish(engine, journal)
  return { frontendState, removedBytes: files.reduce((sum, { size }) => sum + size, 0), removedFiles: files.length }
}

/**
 * Finishes what the last process left, before any other work. A file that can't be removed now, or is no longer the one
 * that was meant, stays where it is: it must not keep the user out of the application.
 */
export async function resumeCleanup(engine: Engine): Promise<void> {
  if (!isCleanupPending(engine)) return
  const journal = JSON.parse(readFileSync(journalFile(engine), 'utf8')) as Journal
  await saveStates(engine, journal)
  for (const file of journal.files)
    try {
      remove(engine.root, file)
    } catch {}
  finish(engine, journal)
}

async function saveStates(engine: Engine, { id, change, frontendState, pageFile }: Journal): Promise<void> {
  const { state } = engine
  if (state.lastCleanup !== id) apply(state, change)
  state.lastCleanup = id
  await engine.save()
  if (isDeepStrictEqual(look(pageStateFile(engine)), pageFile)) await writePageState(engine, frontendState)
}

function look(path: string): FileRecord | undefined {
  const now = lstatSync(path, { throwIfNoEntry: false })
  return now && recordOf(path, now)
}

function remove(library: string, file: FileRecord): void {
  if (!isRemovable(library, file.path)) throw new Error('清理文件不属于岚音素材目录')
  const now = look(file.path)
  if (!now) return
  if (!isDeepStrictEqual(now, file)) throw new Error('待清理文件已发生变化，请重新检查')
  rmSync(file.path)
}

function finish(engine: Engine, { directories }: Journal): void {
  for (const folder of directories) tidy(engine.root, folder)
  rmSync(journalFile(engine))
}

/** Removes a folder that holds nothing but empty folders. */
function tidy(library: string, folder: string): void {
  if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() || !isRemovable(library, folder)) return
  for (const name of readdirSync(folder)) tidy(library, join(folder, name))
  if (!readdirSync(folder).length) rmdirSync(folder)
}
