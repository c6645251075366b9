import { randomUUID } from 'node:crypto'
import { existsSync, realpathSync, statfsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { PreferencesStore } from '../../../shared/library/preferences.ts'
import { JsonFile } from '../../base/json-file.ts'
import type { AssetRow } from '../database/records.ts'
import type { Store } from '../database/store.ts'
import { accountSegment, folderLabel, isInside, ownFolder, writableFolder } from './paths.ts'

/** A file that this application made in a project's folder. */
export interface OwnedFile {
  projectId: string
  path: string
  kind: 'asset' | 'work' | 'audio'
  source?: string
  sourceSize?: number
  sourceMtime?: number
  sha256?: string
}

/** `project-storage.json`. */
export interface StorageRecords {
  version: 1
  /** A project's folder, seen from the root. Its name stays when the project gets another one. */
  projects: Record<string, string>
  owned: OwnedFile[]
  /** Files of the user's from before projects had folders: they are never deleted. */
  legacy: { projectId: string; path: string; assetId: string }[]
}

export interface StorageOptions {
  store: Store
  preferences: PreferencesStore
  /** Keeps the records and the journals. */
  directory: string
  defaultRoot: string
  /** Does anything run that works with these folders? */
  busy?(): boolean
  /** Free bytes of the disk that holds a folder. */
  space?(folder: string): number
}

export interface MigrationProgress {
  phase: 'copying' | 'complete'
  completed: number
  total: number
  bytes?: number
}

interface ProjectFolders {
  directory: string
  assets: string
  works: string
  audio: string
}

const MIGRATING = '存储目录正在迁移，请稍候'
export const recordsFile = (directory: string): string => join(directory, 'project-storage.json')
export const readRecords = (directory: string): JsonFile<StorageRecords> =>
  new JsonFile<StorageRecords>(recordsFile(directory), {
    fresh: () => ({ version: 1, projects: {}, owned: [], legacy: [] }),
    damaged: '工程存储记录无法读取，请保留文件检查',
  })

const freeSpace = (folder: string): number => {
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize
}

/** The folders of all projects under one root, made when they are first needed. `openProjectStorage` makes it. */
export class ProjectStorage {
  readonly store: Store
  readonly preferences: PreferencesStore
  readonly directory: string
  readonly busy: () => boolean
  readonly space: (folder: string) => number
  records: JsonFile<StorageRecords>
  root: string
  /** Who works with files at the moment. */
  readonly active = new Set<symbol>()
  migrating = false
  progress: MigrationProgress | null = null
  /** Why the last migration failed. */
  error = ''
  /** Projects whose folder could not be brought to its place, and why. */
  readonly problems: { projectId: string; message: string }[] = []

  constructor({ store, preferences, directory, defaultRoot, busy = () => false, space = freeSpace }: StorageOptions) {
    this.store = store
    this.preferences = preferences
    this.directory = directory
    this.busy = busy
    this.space = space
    const isFirst = !existsSync(recordsFile(directory))
    this.records = readRecords(directory)
    this.root = writableFolder(preferences.get().storage.root || defaultRoot)
    if (isFirst) this.records.change(records => (records.legacy = this.knownFiles()))
  }

  private knownFiles(): StorageRecords['legacy'] {
    const assets = this.store.rawRows<AssetRow>('SELECT * FROM assets')
    return assets.map(({ id, path, project_id }) => ({ projectId: project_id, path, assetId: id }))
  }

  assertIdle(): void {
    if (this.migrating) throw new Error(MIGRATING)
  }

  /** Keeps the folders where they are until the answer is called. */
  acquire(label = '操作'): () => void {
    this.assertIdle()
    const lease = Symbol(label)
    this.active.add(lease)
    return () => void this.active.delete(lease)
  }

  /** The signed-in account's folder. */
  accountRoot(): string {
    const owner = this.store.ownerProvider?.()
    return owner ? ownFolder(this.root, join(this.root, accountSegment(owner)), '账号存储位置发生变化') : this.root
  }

  projectDirectory(projectId: string): string {
    this.assertIdle()
    this.store.assertProject(projectId)
    const place = this.placeOf(projectId)
    if (!this.records.value.projects[projectId])
      this.records.change(({ projects }) => {
        projects[projectId] = place
      })
    const path = join(this.root, place)
    if (!isInside(this.root, path)) throw new Error('工程存储路径无效')
    return ownFolder(this.root, path, '工程存储位置发生变化，请恢复原目录')
  }

  /** Where a project's folder is, or will be. */
  placeOf(projectId: string): string {
    const known = this.records.value.projects[projectId]
    if (known) return known
    const [project] = this.store.rawRows<{ name: string }>('SELECT name FROM projects WHERE id = ?', projectId)
    const folder = `${folderLabel(project?.name ?? '')}--${projectId}`
    const owner = this.store.projectOwner(projectId)
    return owner ? `${accountSegment(owner)}/${folder}` : folder
  }

  projectFiles(projectId: string): ProjectFolders {
    const directory = this.projectDirectory(projectId)
    const folders = foldersIn(directory)
    const made = (path: string) => ownFolder(directory, path, '工程存储位置发生变化，请恢复原目录')
    return { directory, assets: made(folders.assets), works: made(folders.works), audio: made(folders.audio) }
  }

  workDirectory(projectId: string): string {
    return this.projectFiles(projectId).works
  }

  newWorkPath(projectId: string, prefix = '星鹿作品'): string {
    return join(this.workDirectory(projectId), `${folderLabel(prefix)}-${randomUUID()}.mp4`)
  }

  /** Takes a file in a project's folder as this application's own. */
  register(projectId: string, file: string, kind: OwnedFile['kind'] = 'asset'): string {
    this.assertIdle()
    const path = realpathSync(file)
    if (!isInside(this.projectDirectory(projectId), path)) throw new Error('只能登记星鹿工程内的文件')
    if (!statSync(path).isFile()) throw new Error('工程文件不可用')
    const isKnown = (row: OwnedFile) => row.projectId === projectId && row.path === path
    if (!this.records.value.owned.some(isKnown))
      this.records.change(({ owned }) => owned.push({ projectId, path, kind }))
    return path
  }

  snapshot(projectId?: string) {
    const projects = this.store.projects().map(({ id, name }) => {
      return { id, name, ...foldersIn(join(this.root, this.placeOf(id))) }
    })
    const { migrating, progress, error } = this
    const project = projects.find(({ id }) => id === projectId) ?? null
    return { root: this.accountRoot(), migrating, progress, error, projects, project }
  }
}

export function foldersIn(directory: string): ProjectFolders {
  const assets = join(directory, '导入素材')
  return { directory, assets, works: join(directory, '视频作品'), audio: join(assets, '声音素材') }
}
