import { withTexts } from '../../base/json-texts.ts'
import { followed, rebased } from '../../base/moved-folder.ts'
import { followArchived } from '../bin/recycle-bin.ts'
import { readRecords, type StorageOptions } from './project-storage.ts'
import { rewritePaths } from './rewrite-paths.ts'

/**
 * The application's data came here from another computer or user, and the folders of all projects with them: what is
 * stored by its old place follows. The root is stored last, so that an interrupted start does it again.
 */
export function followRoot({ store, directory, preferences }: Omit<StorageOptions, 'defaultRoot'>): void {
  const before = preferences.get().storage.root
  const root = before && followed(directory, before)
  if (!root || root === before) return
  const moved = (path: string) => rebased(path, before, root)
  store.transaction(() => {
    for (const { id } of store.rawRows<{ id: string }>('SELECT id FROM projects'))
      rewritePaths(store, id, { path: moved, config: value => withTexts(value, moved) })
    followArchived(store)
  })
  readRecords(directory).change(({ owned, legacy }) => {
    for (const row of [...owned, ...legacy]) row.path = moved(row.path)
  })
  preferences.saveStorage({ root })
}
