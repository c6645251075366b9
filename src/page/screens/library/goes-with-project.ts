import type { Work } from '../../../shared/page-state.ts'
import type { TaskView } from '../../../shared/tasks/task.ts'
import { worksOfProject } from '../../host/publishing.ts'
import { listed } from '../../kit/format.ts'
import { vocaretLocal } from '../../state/store.ts'
import { unsavedVideos } from '../creator/list/list.ts'
import { workDisplayName } from '../works/work-facts.ts'
import { nameOf, pendingResults } from './digital-person/tasks.ts'
import { titleOf } from './project-assets.ts'
import { nameOf as nameOfNarration, narrations } from './voices/narrations.ts'

/** What the user has made or paid for, and loses with a project, line by line. */
export async function goesWithProject(id: string): Promise<string[]> {
  const works = await worksOfProject(id)
  const { people, projectPeople, assets } = vocaretLocal.state
  const elsewhere = new Set(Object.entries(projectPeople).flatMap(([project, list]) => (project === id ? [] : list)))
  const own = people.filter(person => projectPeople[id]?.includes(person.id) && !elsewhere.has(person.id))
  const music = (assets[id] ?? []).filter(({ category }) => category === 'AI 配乐')
  const isDone = ({ status }: TaskView) => status === 'succeeded'
  const groups: [what: string, names: string[], unit: string][] = [
    ['还没有保存到我的作品的视频', unsavedVideos(id), '条视频'],
    ['其他工程没有的出镜形象（数字人连同其音色）', own.map(({ name }) => name), '个形象'],
    ['还没有保存的数字人', pendingResults(id).filter(isDone).map(nameOf), '个数字人'],
    ['生成的音乐和配音', [...music.map(titleOf), ...narrations(id).filter(isDone).map(nameOfNarration)], '条'],
  ]
  return [
    ...goneFromList(works),
    ...groups.flatMap(([what, names, unit]) => (names.length ? [`${what}会一并删除：`, ...listed(names, unit)] : [])),
  ]
}

/** Their videos stay, but no list shows them any more. */
function goneFromList(works: Work[]): string[] {
  if (!works.length) return []
  const folders = new Set(works.map(({ output_path = '' }) => output_path.replace(/[\\/][^\\/]*$/, '')))
  return [
    `我的作品中的 ${works.length} 部作品会从列表中移除，标题和描述不再保留：`,
    ...listed(works.map(workDisplayName), '部作品'),
    '它们的视频文件会保留在：',
    ...folders,
  ]
}
