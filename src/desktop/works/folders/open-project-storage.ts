import { ensureAccountFolders, recoverAccountFolders } from './account-folders.ts'
import { recoverMigration } from './migration-journal.ts'
import { followRoot } from './moved-root.ts'
import { ProjectStorage, type StorageOptions } from './project-storage.ts'

/** Opens the folders of all projects, once whatever was interrupted has been put right. */
export function openProjectStorage(options: StorageOptions): ProjectStorage {
  const { store, directory, preferences } = options
  recoverMigration(options)
  recoverAccountFolders(store, directory)
  followRoot(options)
  const storage = new ProjectStorage(options)
  ensureAccountFolders(storage)
  if (!preferences.get().storage.root) preferences.saveStorage({ root: storage.root })
  return storage
}
