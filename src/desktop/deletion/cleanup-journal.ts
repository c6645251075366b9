import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync as rmAtOnceSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { DeletionResult } from '../../shared/contract.ts'
import type { StoredState } from '../../shared/page-state.ts'
import { replaceFileSync, rmSync } from '../base/files.ts'
import { pageStateStamp, takePageState, writePageState } from '../library/page-state.ts'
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
  pageStamp: string
  files: FileRecord[]
  directories: string[]
  /** Both states have it: only files that were in use are left. */
  isSaved?: true
}

export const journalFile = ({ root }: Pick<Engine, 'root'>) => join(root, 'cleanup-pending.json')

export function isJournal(value: unknown): boolean {
  const { change, files, directories, frontendState } = Object(value) as Partial<Journal>
  return !!change && !!frontendState && Array.isArray(files) && Array.isArray(directories)
}

const pending = (engine: Engine): Journal | undefined =>
  existsSync(journalFile(engine)) ? JSON.parse(readFileSync(journalFile(engine), 'utf8')) : undefined

/** A deletion that the states don't have yet; only a new start can finish it. */
export function isInterrupted(engine: Engine): boolean {
  const journal = pending(engine)
  return !!journal && !journal.isSaved
}

/**
 * Carries out a deletion. Nothing else runs between its plan and the moment when the engine's state has it; then it is
 * done, though a file may still be in use: that one goes with the next deletion or start.
 */
export async function commit(engine: Engine, deletion: Omit<Journal, 'id' | 'pageStamp'>): Promise<DeletionResult> {
  const { files, frontendState } = deletion
  const waiting = pending(engine)?.files ?? []
  const whole = { ...deletion, files: [...files, ...waiting] }
  const journal: Journal = { id: randomUUID(), pageStamp: pageStateStamp(engine), ...whole }
  replaceFileSync(journalFile(engine), JSON.stringify(journal))
  await carryOut(engine, journal)
  const gone = files.filter(({ path }) => !existsSync(path))
  return { frontendState, removedBytes: gone.reduce((sum, { size }) => sum + size, 0), removedFiles: gone.length }
}

/** Finishes what was left, before any other work. */
export async function resumeCleanup(engine: Engine): Promise<void> {
  const journal = pending(engine)
  if (journal) await carryOut(engine, journal)
}

/**
 * Both states have it from the first moment on, and a full disk gets room from its files. Where they still can't be saved, it
 * counts as done all the same: who heard of a failure would go on working in what the next start deletes.
 */
async function carryOut(engine: Engine, journal: Journal): Promise<void> {
  if (!journal.isSaved) changeStates(engine, journal)
  const save = async () => journal.isSaved || saveStates(engine, journal)
  try {
    await save().catch(() => {
      for (const file of journal.files) remove(engine.root, file)
      return save()
    })
    finish(engine, journal)
  } catch {}
}

function changeStates(engine: Engine, { id, change, frontendState, pageStamp }: Journal): void {
  const { state } = engine
  if (state.lastCleanup !== id) apply(state, change)
  state.lastCleanup = id
  if (pageStateStamp(engine) === pageStamp) takePageState(engine, frontendState)
}

async function saveStates(engine: Engine, { frontendState, pageStamp }: Journal): Promise<void> {
  await engine.save()
  if (pageStateStamp(engine) === pageStamp) await writePageState(engine, frontendState)
}

function look(path: string): FileRecord | undefined {
  const now = lstatSync(path, { throwIfNoEntry: false })
  return now && recordOf(path, now)
}

/** A folder that leads elsewhere by now is left alone; it must not stop the application from starting. */
function mayRemove(library: string, path: string): boolean {
  try {
    return isRemovable(library, path)
  } catch {
    return false
  }
}

/** Answers false for a file that is in use. One that is no longer the file that was meant stays for good. */
function remove(library: string, file: FileRecord): boolean {
  if (!mayRemove(library, file.path) || !isDeepStrictEqual(look(file.path), recordOf(file.path, file))) return true
  try {
    rmAtOnceSync(file.path)
    return true
  } catch {
    return false
  }
}

function finish(engine: Engine, journal: Journal): void {
  const files = journal.files.filter(file => !remove(engine.root, file))
  for (const folder of journal.directories) tidy(engine.root, folder)
  if (files.length) replaceFileSync(journalFile(engine), JSON.stringify({ ...journal, files, isSaved: true }))
  else rmSync(journalFile(engine))
}

/** Removes a folder that holds nothing but empty folders. One that somebody uses, a terminal for one, simply stays. */
function tidy(library: string, folder: string): void {
  if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() || !mayRemove(library, folder)) return
  try {
    for (const entry of readdirSync(folder, { withFileTypes: true }))
      if (entry.isDirectory()) tidy(library, join(folder, entry.name))
    rmdirSync(folder) // fails when it still holds anything
  } catch {}
}
