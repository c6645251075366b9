import { accessSync, constants, statSync } from 'node:fs'
import { type Job, parsed, type WorkConfig } from './database/records.ts'
import type { Store } from './database/store.ts'

/** Bytes of a regular file, or nothing. */
const sizeOf = (file: string | null): number | null => {
  const info = file ? statSync(file, { throwIfNoEntry: false }) : undefined
  return info?.isFile() ? info.size : null
}

export function isReadable(file: string | null): boolean {
  if (!sizeOf(file)) return false
  try {
    accessSync(file!, constants.R_OK)
    return true
  } catch {
    return false
  }
}

interface Finished {
  version: number
  works: Job[]
  configs: Map<string, WorkConfig | undefined>
}

/** Of each store the project that was asked for last: it is asked for again and again. */
const lastRead = new WeakMap<Store, Finished & { projectId: string }>()

function finishedWorks(store: Store, projectId: string): Finished {
  const known = lastRead.get(store)
  if (known?.version === store.version && known.projectId === projectId) return known
  const finished = "project_id = ? AND status = 'success' AND type <> 'preview' ORDER BY created_at DESC, rowid DESC"
  const works = store.rawRows<Job>(`SELECT * FROM tasks WHERE ${finished}`, projectId)
  const configs = new Map(works.map(({ id, config }) => [id, parsed<WorkConfig>(config)]))
  const read = { projectId, version: store.version, works, configs }
  lastRead.set(store, read)
  return read
}

/** What the user sees of a project and can publish: finished works whose video is there, newest first. */
export function visibleWorks(store: Store, projectId: string, owner: string): Job[] {
  if (!store.ownsProject(projectId)) return []
  const { works, configs } = finishedWorks(store, projectId)
  const isOwn = (config: WorkConfig | undefined) => !!owner && !!config && (config.owner ?? owner) === owner
  const candidates = works.filter(({ id, output_path }) => isOwn(configs.get(id)) && isReadable(output_path))
  const hidden = new Set([...archivedWorks(store), ...replaced(candidates, configs)])
  return candidates.filter(({ id }) => !hidden.has(id))
}

function archivedWorks(store: Store): string[] {
  const gone = ['library_trash', 'library_purged'].map(table => `SELECT item_id FROM ${table} WHERE kind = 'work'`)
  return store.rawRows<{ item_id: string }>(gone.join(' UNION ')).map(({ item_id }) => item_id)
}

/** Earlier versions, and of several new versions of one work all but the newest. */
function* replaced(candidates: Job[], configs: Map<string, WorkConfig | undefined>): Generator<string> {
  const firsts = new Set<string>()
  for (const { id } of candidates) {
    const earlier = earlierVersions(id, configs)
    yield* earlier
    const first = earlier.at(-1)
    if (first && firsts.has(first)) yield id
    else if (first) firsts.add(first)
  }
}

function earlierVersions(id: string, configs: Map<string, WorkConfig | undefined>): string[] {
  const versions = [id]
  for (;;) {
    const config = configs.get(versions.at(-1)!)!
    const earlier = config.replacesWorkId
    const before = earlier && configs.get(earlier)
    if (!before || versions.includes(earlier) || before.owner !== config.owner) return versions.slice(1)
    versions.push(earlier)
  }
}

/** A finished work with the size of its video, or null where there is none any more. */
export const outputInfo = <Row extends Job>(work: Row): Row & { outputBytes?: number | null } =>
  work.status === 'success' && work.output_path ? { ...work, outputBytes: sizeOf(work.output_path) } : work
