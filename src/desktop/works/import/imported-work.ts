/*
 * Stores videos made elsewhere as finished rows of the `tasks` table, finds earlier imports of the
 * same video, and turns probe results or stored rows into the details an import reports. What
 * links these steps is the row's JSON config: its owner and the hash, size and time under
 * `imported` identify a video, and `media` holds what is told of it later.
 */
import { randomUUID } from 'node:crypto'
import { realpathSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import type { MediaMetadata } from '../../../shared/library/media.ts'
import { shapeOf } from '../../../shared/narration/talk-format.ts'
import type { ImportedWork } from '../../../shared/publishing/operations.ts'
import { fileStamp } from '../../base/file-stamp.ts'
import { canRestoreArchived, isArchived } from '../bin/recycle-bin.ts'
import { type Job, now, parsed, type WorkConfig } from '../database/records.ts'
import type { Store } from '../database/store.ts'
import { isReadable } from '../visible-works.ts'

/** Takes a video that was made elsewhere as a finished work. */
export function registerImportedWork(store: Store, projectId: string, config: WorkConfig, output: string): string {
  store.assertProject(projectId)
  if (!config?.owner || !isAbsolute(output)) throw new Error('导入作品配置无效')
  // Links are resolved before the lookup and the insert, so one file reached by two routes is
  // still compared and stored under a single path.
  const path = realpathSync(output)
  if (!isReadable(path)) throw new Error('作品文件不可用')
  const same = store.rows<Job>('SELECT * FROM tasks WHERE project_id = ? AND output_path = ?', projectId, path)
  // The same file may be registered again in this project for another owner; only a row with an
  // equal owner stops it.
  if (same.some(work => parsed<WorkConfig>(work.config)?.owner === config.owner)) throw new Error('该作品已导入')
  const id = randomUUID()
  const time = now()
  store.transaction(() => {
    store.put('tasks', {
      id,
      project_id: projectId,
      type: 'imported',
      status: 'success',
      config: JSON.stringify(config),
      created_at: time,
      progress: 1,
      phase: '已导入',
      output_path: path,
      finished_at: time,
    })
  })
  return id
}

/** The same video, imported before and unchanged since: one in sight, else one that the bin can give back. */
export function findDuplicate(store: Store, projectId: string, owner: string, sha256: string): Job | undefined {
  // Newest first, so each `find` below settles on the latest import that fits.
  const imported = "status = 'success' AND type = 'imported' ORDER BY created_at DESC"
  const same = store.rows<Job>(`SELECT * FROM tasks WHERE project_id = ? AND ${imported}`, projectId).filter(work => {
    const { imported, owner: by } = parsed<WorkConfig>(work.config) ?? {}
    if (by !== owner || imported?.sha256 !== sha256) return false
    const file = work.output_path ? fileStamp(work.output_path) : undefined
    // The recorded hash dates from the import. Comparing size and modification time tells whether
    // the file changed since, without hashing it again.
    return file?.size === imported.size && file.mtime === imported.mtime
  })
  // A visible work wins even when it is older: with one archived today and one in sight from
  // yesterday, yesterday's is returned.
  return (
    same.find(({ id }) => !isArchived(store, 'work', id)) ??
    same.find(({ id }) => canRestoreArchived(store, projectId, 'work', id))
  )
}

/**
 * Typed as `never`, so that callers can `return` it whatever their own result type is.
 */
export const unreadable = (cause?: unknown): never => {
  throw new Error('视频无法读取，请选择含有完整画面和时长的视频', { cause })
}

/** What a probe has to say of a work. */
export function workMetadata(info: MediaMetadata): Omit<ImportedWork, 'id' | 'name'> {
  const { duration, width, height, codec, audio, audioCodec, video } = info
  const isWhole = [width, height].every(side => Number.isInteger(side) && side > 0)
  // The duration test is written as a negated range because NaN fails both comparisons and is
  // thereby refused, along with zero and infinity.
  if (!video || !isWhole || !codec || !(duration > 0 && duration < Number.POSITIVE_INFINITY)) return unreadable()
  // The shorter side names the resolution, so 1920×1080 and 1080×1920 are both 1080p.
  const shape = { ratio: shapeOf(width, height), resolution: `${Math.min(width, height)}p` }
  return { ...shape, duration, width, height, codec, audio, audioCodec, video }
}

/** A work that is there already, as the import tells of it. */
export function describe({ id, config }: Job): ImportedWork {
  // Needs a row whose config parses and has `imported`, as every match of `findDuplicate` does.
  // `media` is spread last, so its fields win over those of the same name.
  const { imported, ratio = '', resolution = '', media } = parsed<WorkConfig>(config)!
  return { id, name: imported!.name, ratio, resolution, ...media } as ImportedWork
}
