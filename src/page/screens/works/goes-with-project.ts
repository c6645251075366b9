import { readPublishing, worksOfProject } from '../../host/publishing.ts'
import { listed } from '../../kit/format.ts'
import { shell } from '../../state/shell-state.ts'
import { workDisplayName } from './work-facts.ts'

/** The works that no list shows any more without their project, and where their videos stay. */
export async function worksWithProject(id: string): Promise<string[]> {
  const works = await worksOfProject(id)
  if (!works.length) return []
  Object.assign(shell.data, await readPublishing(shell.projectId)) // it knows the titles, and may not have been asked yet
  const folders = new Set(works.map(({ output_path = '' }) => output_path.replace(/[\\/][^\\/]*$/, '')))
  return [
    `我的作品中的 ${works.length} 部作品会从列表中移除，标题和描述不再保留：`,
    ...listed(works.map(workDisplayName), '部作品'),
    '它们的视频文件会保留在：',
    ...folders,
  ]
}
