import type { TaskView } from '../../../shared/tasks/task.ts'
import { listed } from '../../kit/format.ts'
import { vocaretLocal } from '../../state/store.ts'
import { unsavedVideos } from '../creator/list/list.ts'
import { nameOf, pendingResults } from './digital-person/tasks.ts'
import { titleOf } from './project-assets.ts'
import { nameOf as nameOfNarration, narrations } from './voices/narrations.ts'

/** What the user has made or paid for, and loses with a project, line by line. */
export function goesWithProject(id: string): string[] {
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
  return groups.flatMap(([what, names, unit]) => (names.length ? [`${what}会一并删除：`, ...listed(names, unit)] : []))
}
