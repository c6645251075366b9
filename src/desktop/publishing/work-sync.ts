import { constants } from 'node:fs'
import { copyFile, link } from 'node:fs/promises'
import { join } from 'node:path'
import { beginningOf } from '../../shared/creation/title.ts'
import type { Project, Work } from '../../shared/page-state.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { hash } from '../base/digest.ts'
import { flushFiles, isThere, rename, rm } from '../base/files.ts'
import { JsonFile } from '../base/json-file.ts'
import { safeName } from '../base/safe-name.ts'
import { pageStateStamp, readPageState } from '../library/page-state.ts'
import type { Engine } from '../tasks/engine.ts'
import { inBin, isPurged, restoreItem } from '../works/bin/recycle-bin.ts'
import { type Job, now, parsed, type WorkConfig } from '../works/database/records.ts'
import type { Store } from '../works/database/store.ts'
import { filesStamp } from '../works/files-stamp.ts'
import type { ProjectStorage } from '../works/folders/project-storage.ts'
import type { Publishing } from './records/publishing.ts'
import { saveDraft } from './records/save-draft.ts'

/** Which page works lie in the works store, made from which video, and the page's own names of its projects. */
export interface SourceMap {
  works: Record<string, { owner: string; sourceOutputId: string }>
  projects: Record<string, string>
}

type FinishedTask = Task<'render' | 'talk'>

/** A page project has one project in the works store for each person who signs in. */
export const projectKey = (owner: string, projectId: string): string =>
  hash(`${owner}\0${projectId}`)
    .slice(0, 32)
    .replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')

export interface WorkSyncOptions {
  /** Keeps the source map. */
  folder: string
  engine: Engine
  store: Store
  storage: ProjectStorage
  publishing: Publishing
  owner(): string | undefined
  isBusy(workId: string): boolean
  /** Removes the page's copy of a work that was deleted for good. */
  clearSource(workId: string): Promise<unknown>
}

/** Brings the finished videos of the page into the works store, from which they are published. */
export class WorkSync {
  readonly map: JsonFile<SourceMap>
  readonly #options: WorkSyncOptions
  #pass?: Promise<void>
  #next?: Promise<void>
  /** What the page's state was when all of it had been brought. */
  #brought?: string
  /** Which copies in the projects' folders are there, and which should be. */
  #copies = { stamp: '', here: new Set<string>(), missing: [] as string[] }

  constructor(options: WorkSyncOptions) {
    this.#options = options
    const file = join(options.folder, 'source-map.json')
    this.map = new JsonFile<SourceMap>(file, {
      fresh: () => ({ works: {}, projects: {} }),
      damaged: '作品来源记录损坏，请保留数据并联系支持',
    })
  }

  /** All that was saved before this call is there afterwards. Who comes during a pass shares the next one. */
  sync(): Promise<void> {
    if (!this.#pass) return this.#start()
    this.#next ??= this.#pass
      .catch(() => {})
      .then(() => {
        this.#next = undefined
        return this.#start()
      })
    return this.#next
  }

  #start(): Promise<void> {
    this.#pass = this.#bring().finally(() => {
      this.#pass = undefined
    })
    return this.#pass
  }

  async #bring(): Promise<void> {
    const { engine, owner } = this.#options
    const whose = owner()
    if (!whose) return
    const state = `${whose} ${pageStateStamp(engine)} ${engine.state.deletedWorkIds?.length} ${this.#lost(whose)}`
    if (state === this.#brought) return
    this.#brought = undefined
    const { projects = [], works = [] } = (await readPageState(engine)) ?? {}
    const keys = new Map(projects.map(({ id }) => [id, projectKey(whose, id)]))
    this.#bringProjects(whose, projects, keys)
    const isAll = [await this.#forget(whose, new Set(works.map(({ id }) => id)))]
    const tasks = new Map(engine.state.tasks.map(task => [task.id, task]))
    const brought: SourceMap['works'] = {}
    for (const work of works) {
      const { id, projectId, outputId = '' } = work
      if (this.#isUnchanged(work, whose)) continue
      const project = keys.get(projectId)
      const task = tasks.get(id)
      if (!project || !isFinished(task, work, engine.account?.user?.id)) continue
      try {
        if (await this.#isHere(work, whose, project)) continue
        await this.#bringWork(work, task, whose, project)
        brought[id] = { owner: whose, sourceOutputId: outputId }
      } catch {
        isAll.push(false) // its video is gone or in use: the others are brought, and the next pass tries it again
      }
      if (owner() !== whose) break
    }
    this.map.change(map => Object.assign(map.works, brought))
    if (isAll.every(Boolean)) this.#brought = state
  }

  /**
   * Works whose copy in the project's folder was deleted or emptied there: they are brought again, if need be once their
   * video has been made again.
   */
  #lost(owner: string): string[] {
    const { engine, store } = this.#options
    const stamp = `${owner} ${filesStamp(store)}`
    if (stamp !== this.#copies.stamp) {
      const { works } = this.map.value
      const rows = store.rawRows<Pick<Job, 'id' | 'output_path'>>('SELECT id, output_path FROM tasks')
      const own = rows.filter(({ id }) => works[id]?.owner === owner)
      const here = new Set(own.filter(({ output_path }) => isThere(output_path)).map(({ id }) => id))
      this.#copies = { stamp, here, missing: own.flatMap(({ id }) => (here.has(id) ? [] : id)) }
    }
    return this.#copies.missing.map(id => `${id} ${engine.state.tasks.find(task => task.id === id)?.status}`)
  }

  /** Of thousands only a few have anything to be asked about. */
  #isUnchanged({ id, outputId, saveState }: Work, owner: string): boolean {
    const known = this.map.value.works[id]
    return (
      saveState !== 'pending' &&
      known?.owner === owner &&
      known.sourceOutputId === outputId &&
      this.#copies.here.has(id)
    )
  }

  /** What the user has deleted from the page's works is gone from here too, once nobody publishes it any more. */
  async #forget(owner: string, shown: Set<string>): Promise<boolean> {
    const { engine, store, storage, isBusy } = this.#options
    let isAll = true
    for (const id of engine.state.deletedWorkIds ?? []) {
      if (this.map.value.works[id]?.owner !== owner || shown.has(id)) continue
      if (isBusy(id)) {
        isAll = false
        continue
      }
      if (isPurged(store, 'work', id) || inBin(store, 'work', id)) continue
      const [row] = store.rawRows<Job>('SELECT * FROM tasks WHERE id = ?', id)
      if (row?.output_path) await rm(row.output_path, { force: true })
      store.transaction(() => store.run('DELETE FROM tasks WHERE id = ?', id))
      storage.records.change(records => {
        records.owned = records.owned.filter(({ path }) => path !== row?.output_path)
      })
      this.map.change(({ works }) => delete works[id])
    }
    return isAll
  }

  #bringProjects(owner: string, projects: Project[], keys: Map<string, string>): void {
    const { store } = this.#options
    const known = new Map(
      store.rawRows<{ id: string; name: string }>('SELECT id, name FROM projects').map(row => [row.id, row.name]),
    )
    const rows = projects.map(({ id, name }) => ({ id: keys.get(id)!, name: (name || '工程').slice(0, 80) }))
    const others = rows.filter(({ id, name }) => known.get(id) !== name)
    if (others.length)
      store.transaction(() => {
        for (const { id, name } of others)
          if (known.has(id)) store.run('UPDATE projects SET name = ? WHERE id = ?', name, id)
          else {
            store.put('projects', { id, name, created_at: now(), updated_at: now() })
            store.run('INSERT OR IGNORE INTO project_owners (project_id, owner) VALUES (?, ?)', id, owner)
          }
      })
    this.map.change(map => {
      for (const [id, key] of keys) map.projects[key] = id
    })
  }

  /** Nothing is to be done for it: it is there, or thrown away, or somebody else's. Fails while it is in use. */
  async #isHere({ id, outputId, saveState }: Work, owner: string, project: string): Promise<boolean> {
    const { store, isBusy, clearSource } = this.#options
    const known = this.map.value.works[id]
    if (known && known.owner !== owner) return true
    if (saveState === 'pending') wantAgain(store, project, id)
    if (isPurged(store, 'work', id)) {
      if (known) await clearSource(id)
      return true
    }
    if (inBin(store, 'work', id)) return true
    const [row] = store.rawRows<Job>('SELECT * FROM tasks WHERE id = ?', id)
    if (!row) return false
    if (known?.sourceOutputId === outputId && isThere(row.output_path)) return true
    const theirs = parsed<WorkConfig>(row.config)?.owner
    if (row.project_id !== project || (theirs && theirs !== owner)) return true
    if (isBusy(id)) throw new Error('请先处理此作品的发布任务')
    return false
  }

  async #bringWork(work: Work, task: FinishedTask, owner: string, project: string): Promise<void> {
    const { engine, store, storage, publishing } = this.#options
    const { id, outputId = '', title = '' } = work
    const [row] = store.rawRows<Job>('SELECT * FROM tasks WHERE id = ?', id)
    const folder = storage.workDirectory(project)
    const file = row?.output_path ?? newFile(folder, id, title)
    const known = this.map.value.works[id]
    if (!isThere(file) || (known && known.sourceOutputId !== outputId)) await put(engine.file(outputId), file)
    storage.register(project, file, 'work')

    const isTalk = task.operation === 'talk'
    const made = now()
    const finished = work.created_at ? new Date(work.created_at).toISOString() : made
    store.transaction(() =>
      store.put('tasks', {
        ...row,
        created_at: row?.created_at ?? finished,
        id,
        project_id: project,
        type: work.type || 'vocaret',
        status: 'success',
        config: JSON.stringify(configOf(work, task, owner, row)),
        progress: 1,
        phase: isTalk ? '口播视频已保存' : '成片已保存',
        output_path: file,
        finished_at: finished,
      }),
    )
    startDraft(publishing, id, title)
  }
}

/** On Windows the browser, which takes it to the platforms, finds no file whose path is longer. */
const LONGEST_PATH = 259

function newFile(folder: string, id: string, title: string): string {
  const room = LONGEST_PATH - join(folder, `${id}-.mp4`).length
  const name = safeName(title.slice(0, Math.max(1, room)), '.mp4', { budget: 200, otherwise: '口播作品' })
  return join(folder, `${id}-${name}`)
}

/** A work that is being saved is wanted, though it was thrown away before. */
function wantAgain(store: Store, project: string, id: string): void {
  if (isPurged(store, 'work', id))
    store.transaction(() => store.run("DELETE FROM library_purged WHERE kind = 'work' AND item_id = ?", id))
  else if (inBin(store, 'work', id)) restoreItem(store, project, 'work', id)
}

function isFinished(task: Task | undefined, work: Work, user: string | undefined): task is FinishedTask {
  if (task?.status !== 'succeeded' || task.outputId !== work.outputId) return false
  if (task.billingOwner && task.billingOwner !== user) return false
  return task.operation === 'render' || (task.operation === 'talk' && !!task.media?.video && !!task.media.audio)
}

function configOf(work: Work, task: FinishedTask, owner: string, row: Job | undefined): WorkConfig {
  const chosen = parsed<WorkConfig>(work.config)
  const { quality = 'standard' } = task.payload as { quality?: string }
  const plan = task.operation === 'render' ? task.plan : undefined
  return {
    ...parsed<WorkConfig>(row?.config),
    ...chosen,
    owner,
    sourceKind: task.operation === 'talk' ? 'talk' : 'packaged',
    videoQuality: quality,
    cues: plan?.cues ?? [],
    media: task.media ?? {},
    ai: { ...chosen?.ai, brief: work.snapshot?.script ?? '', count: plan?.scenes?.length || 1 },
  }
}

/**
 * Puts a video into the project's folder, as a second name of the same file where the disk allows it: nobody waits, and
 * no space is taken twice. Elsewhere it is copied.
 */
async function put(source: string, file: string): Promise<void> {
  const part = `${file}.sync`
  await rm(part, { force: true })
  try {
    await link(source, part).catch(() => copyFile(source, part, constants.COPYFILE_FICLONE))
    await rename(part, file)
    await flushFiles([file])
  } finally {
    await rm(part, { force: true })
  }
}

/** The words that a work starts with. What the user or the model has written stays. */
function startDraft(publishing: Publishing, workId: string, title: string): void {
  const draft = publishing.draft(workId)
  const isBlank = draft?.title === workId.slice(0, 30) && !draft.description && !draft.tags.length && !draft.shortTitle
  if (draft && !isBlank) return
  const words = { title: beginningOf(title || '口播作品', 30), description: '', tags: [] }
  saveDraft(publishing, workId, { ...draft, accountIds: draft?.accountIds ?? [], ...words })
}
