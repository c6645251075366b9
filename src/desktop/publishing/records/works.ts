import { fileStamp } from '../../base/file-stamp.ts'
import { isArchived } from '../../works/bin/recycle-bin.ts'
import { parsed, type WorkConfig } from '../../works/database/records.ts'
import type { Store } from '../../works/database/store.ts'
import type { WorkFile } from './generation-request.ts'

/** A finished video that can be published. */
export interface Work {
  id: string
  projectId: string
  type: string
  config: WorkConfig
  file: string
  width: number
  height: number
  stamp: WorkFile
}

/** The signed-in person's work, with its file as it is now. */
export function findWork(works: Store, owner: string | undefined, id: string): Work {
  if (isArchived(works, 'work', id)) throw new Error('作品已删除，请先从回收站恢复')
  const { project_id: projectId, type, status, output_path: file, config: text } = works.task(id)
  const found = status === 'success' && type !== 'preview' && file ? fileStamp(file) : undefined
  if (!file || !found) throw new Error('请选择已经导出且仍在本机的作品')
  const config = parsed<WorkConfig>(text) ?? {}
  if (config.owner && config.owner !== owner) throw new Error('作品属于其他岚音口播账号')
  const { width = 0, height = 0 } = config.media ?? {}
  const { size, mtime, device, inode } = found
  return { id, projectId, type, config, file, width, height, stamp: { path: file, size, mtime, device, inode } }
}

/** The project of a work, whoever is signed in: its deliveries keep the name when the project is gone. */
export function projectOf(works: Store, workId: string): { projectId: string; projectName: string } {
  const sql = 'SELECT projects.id, name FROM tasks JOIN projects ON projects.id = project_id WHERE tasks.id = ?'
  const [project] = works.rawRows<{ id: string; name: string }>(sql, workId)
  return { projectId: project?.id ?? '', projectName: project?.name || '已删除工程' }
}
