import { statSync } from 'node:fs'
import { parsed, type WorkConfig } from '../../works/records.ts'
import type { Store } from '../../works/store.ts'
import type { FileStamp } from './generation-request.ts'

/** A finished video that can be published. */
export interface Work {
  id: string
  projectId: string
  type: string
  config: WorkConfig
  file: string
  width: number
  height: number
  stamp: FileStamp
}

/** The signed-in person's work, with its file as it is now. */
export function findWork(works: Store, owner: string | undefined, id: string): Work {
  if (isInBin(works, id)) throw new Error('作品已删除，请先从回收站恢复')
  const { project_id: projectId, type, status, output_path: file, config: text } = works.task(id)
  const isVideo = status === 'success' && type !== 'preview'
  const info = isVideo && file ? statSync(file, { throwIfNoEntry: false }) : undefined
  if (!file || !info?.isFile()) throw new Error('请选择已经导出且仍在本机的作品')
  const config = parsed<WorkConfig>(text) ?? {}
  if (config.owner && config.owner !== owner) throw new Error('作品属于其他岚音口播账号')
  const { width = 0, height = 0 } = config.media ?? {}
  const stamp = { path: file, size: info.size, mtime: info.mtimeMs, device: info.dev, inode: info.ino }
  return { id, projectId, type, config, file, width, height, stamp }
}

const isInBin = (works: Store, id: string): boolean =>
  ['library_trash', 'library_purged'].some(
    table => works.rawRows(`SELECT 1 FROM ${table} WHERE kind = 'work' AND item_id = ?`, id).length > 0,
  )

/** The project of a work, whoever is signed in: its deliveries keep the name when the project is gone. */
export function projectOf(works: Store, workId: string): { projectId: string; projectName: string } {
  const sql = 'SELECT projects.id, name FROM tasks JOIN projects ON projects.id = project_id WHERE tasks.id = ?'
  const [project] = works.rawRows<{ id: string; name: string }>(sql, workId)
  return { projectId: project?.id ?? '', projectName: project?.name || '已删除工程' }
}
