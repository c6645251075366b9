import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { replaceFileSync, rmSync } from '../../base/files.ts'
import { journal } from '../../base/journal.ts'
import { isInside } from './paths.ts'
import { recordsFile, type StorageOptions, type StorageRecords } from './project-storage.ts'

// A move of the whole storage to another folder copies everything first. Until it is committed, the old place counts.

export interface Migration {
  version: 1
  phase: 'copying' | 'database-applied' | 'committed'
  source: string
  target: string
  token: string
  /** The records from before. */
  state: StorageRecords
  /** Copy of the works store from before. */
  database: string
  /** Folders that the move made in the target. */
  created: string[]
}

export const migrationJournal = (directory: string) => journal<Migration>(join(directory, 'storage-migration.json'))

export const stagingName = (token: string): string => `.kesto-migration-${token}`

/** Lies in every folder that a move made. */
const marker = (folder: string) => journal<{ token: string }>(join(folder, '.kesto-migration-owner.json'))

export const markOwn = (folder: string, token: string): void => marker(folder).write({ token })

function isOwn(folder: string, token: string): boolean {
  try {
    return basename(folder) === stagingName(token) || marker(folder).read()?.token === token
  } catch {
    return false
  }
}

/** Takes back a move that was not committed; only folders that it made itself go. */
export function recoverMigration({ store, directory, preferences }: Omit<StorageOptions, 'defaultRoot'>): void {
  const entry = migrationJournal(directory)
  const migration = entry.read()
  if (!migration) return
  const { phase, source, target, token, state, database, created } = migration
  if (phase !== 'committed') {
    if (database && existsSync(database)) store.restore(database)
    if (state) replaceFileSync(recordsFile(directory), JSON.stringify(state))
    preferences.saveStorage({ root: source })
    for (const folder of created)
      if (isInside(target, folder) && isOwn(folder, token)) rmSync(folder, { recursive: true, force: true })
  }
  entry.remove()
  if (database) rmSync(database, { force: true })
}
