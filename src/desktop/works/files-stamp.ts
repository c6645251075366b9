import { statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Store } from './database/store.ts'

/** The folders of all works, as long as the store stays as it is. */
const known = new WeakMap<Store, { version: number; folders: string[] }>()

function foldersOf(store: Store): string[] {
  const found = known.get(store)
  if (found?.version === store.version) return found.folders
  const files = store.rawRows<{ output_path: string }>('SELECT output_path FROM tasks WHERE output_path IS NOT NULL')
  const folders = [...new Set(files.map(({ output_path }) => dirname(output_path)))]
  known.set(store, { version: store.version, folders })
  return folders
}

const STEP = 3000 // milliseconds: some disks tell the time in steps of two seconds

/**
 * Another text whenever a work, or its file, may have come or gone: a folder is younger then. To look at a few folders takes
 * much less than to look for a thousand videos, every other second.
 */
export function filesStamp(store: Store): string {
  const ages = foldersOf(store).map(folder => {
    const changed = statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0
    const isYoung = Date.now() - changed < STEP // the next change may not show
    return isYoung ? performance.now() : changed
  })
  return [store.version, ...ages].join()
}
