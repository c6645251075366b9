import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join, posix, sep } from 'node:path'
import { renameSync, replaceFileSync, rmSync } from '../../base/files.ts'
import { journal } from '../../base/journal.ts'
import { withTexts } from '../../base/json-texts.ts'
import type { Store } from '../database/store.ts'
import { accountSegment, isInside, ownFolder } from './paths.ts'
import { type ProjectStorage, readRecords, recordsFile, type StorageRecords } from './project-storage.ts'
import { rewritePaths } from './rewrite-paths.ts'

// A project's folder belongs into its account's. One that was made before its project had an owner is moved there,
// and with it every path that is stored anywhere. A move that was interrupted is undone at the next start.

interface Move {
  source: string
  target: string
  /** Copy of the works store from before. */
  database: string
  state: StorageRecords
  committed: boolean
}

const journalIn = (directory: string) => journal<Move>(join(directory, 'account-folder-migration.json'))

/** A folder that can't be moved stays where it is and is no hindrance to anybody. */
export function ensureAccountFolders(storage: ProjectStorage): void {
  const { store, records, problems } = storage
  if (!store.ownerProvider) return
  for (const [projectId, place] of Object.entries(records.value.projects)) {
    const owner = store.projectOwner(projectId)
    const account = accountSegment(owner)
    if (!owner || place.split(/[\\/]/)[0] === account) continue
    try {
      moveProject(storage, projectId, posix.join(account, place.split(/[\\/]/).at(-1)!))
    } catch (error) {
      const { message } = error as Error
      problems.push({ projectId, message })
      process.emitWarning(`工程 ${projectId} 的目录留在原处：${message}`)
    }
  }
}

function moveProject(storage: ProjectStorage, projectId: string, place: string): void {
  const { store, directory, root, records } = storage
  const [source, target] = [join(root, records.value.projects[projectId]!), join(root, place)]
  if (!isInside(root, source) || !isInside(root, target)) throw new Error('账号工程路径无效')
  if (existsSync(target)) throw new Error('账号工程迁移目标已存在，请保留目录并检查')

  const moved = (path: string) =>
    path === source || path.startsWith(source + sep) ? target + path.slice(source.length) : path
  const entry = journalIn(directory)
  const move: Move = {
    source,
    target,
    committed: false,
    state: records.value,
    database: join(directory, 'account-folder-migration.sqlite'),
  }
  store.copyTo(move.database)
  entry.write(move)
  try {
    if (existsSync(source)) {
      ownFolder(root, source, '工程目录发生变化')
      ownFolder(root, dirname(target), '账号目录发生变化，请恢复原目录')
      renameSync(source, target)
    }
    store.transaction(() => {
      rewritePaths(store, projectId, { path: moved, config: value => withTexts(value, moved) })
    })
    records.change(state => {
      state.projects[projectId] = place
      for (const row of [...state.owned, ...state.legacy]) row.path = moved(row.path)
    })
    entry.write({ ...move, committed: true })
  } catch (error) {
    recoverAccountFolders(store, directory)
    storage.records = readRecords(directory)
    throw error
  }
  rmSync(move.database, { force: true })
  entry.remove()
}

/** Undoes a move that did not come to its end. */
export function recoverAccountFolders(store: Store, directory: string): void {
  const entry = journalIn(directory)
  const move = entry.read()
  if (!move) return
  const { committed, database, state, source, target } = move
  if (!committed) {
    if (existsSync(database)) store.restore(database)
    replaceFileSync(recordsFile(directory), JSON.stringify(state))
    if (existsSync(target) && !existsSync(source)) {
      mkdirSync(dirname(source), { recursive: true, mode: 0o700 })
      renameSync(target, source)
    }
  }
  entry.remove()
  rmSync(database, { force: true })
}
