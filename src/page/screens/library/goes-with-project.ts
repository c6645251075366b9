/*
 * Gathers the lines that tell what a project's deletion would take along and which work still
 * prevents it. Both functions only read the stores; an empty list means that nothing is lost, or
 * that nothing stands in the way.
 */
import { wasUseless } from '../../../shared/tasks/links.ts'
import type { TaskView } from '../../../shared/tasks/task.ts'
import { vocaretLive } from '../../host/live.ts'
import { listed } from '../../kit/format.ts'
import { vocaretLocal } from '../../state/store.ts'
import { unsavedVideos } from '../creator/list/list.ts'
import { isUnderWay, ownerOf, vocaretCreations } from '../creator/making/records.ts'
import { nameOf, pendingResults } from './digital-person/tasks.ts'
import { titleOf } from './project-assets.ts'
import { nameOf as nameOfNarration, narrations } from './voices/narrations.ts'

/** What the user has made or paid for, and loses with a project, line by line. */
export function goesWithProject(id: string): string[] {
  const { people, projectPeople, assets, exampleSampleCharacterIds = [] } = vocaretLocal.state
  // People who are also in another project are not lost: somebody in projects A and B is left out
  // when A goes. Example people are left out as well.
  const elsewhere = Object.entries(projectPeople).flatMap(([project, list]) => (project === id ? [] : list))
  const stay = new Set([...elsewhere, ...exampleSampleCharacterIds])
  // Counts appearances, not people, so one person with three of them adds three lines.
  const own = people
    .filter(person => projectPeople[id]?.includes(person.id) && !stay.has(person.id))
    .flatMap(({ appearances }) => appearances)
  const music = (assets[id] ?? []).filter(({ category }) => category === 'AI 配乐')
  const isDone = ({ status }: TaskView) => status === 'succeeded'
  const groups: [what: string, names: string[], unit: string][] = [
    ['还没有保存到我的作品的视频', unsavedVideos(id), '条视频'],
    ['其他工程没有的出镜形象（数字人连同其音色）', own.map(({ name }) => name), '个形象'],
    ['还没有保存的数字人', pendingResults(id).filter(isDone).map(nameOf), '个数字人'],
    ['生成的音乐和配音', [...music.map(titleOf), ...narrations(id).filter(isDone).map(nameOfNarration)], '条'],
  ]
  // A group without names leaves out its heading too.
  return groups.flatMap(([what, names, unit]) => (names.length ? [`${what}会一并删除：`, ...listed(names, unit)] : []))
}

/** What keeps a project from being deleted: paid work that is under way, or may be. */
export function workInProject(id: string): string[] {
  const { creatorDrafts, avatarNames } = vocaretLocal.state
  const called = (task: TaskView) => {
    const draft = creatorDrafts[ownerOf(task)]
    // A `name` on the task itself goes before the one in its payload, as it is spread last.
    const { name = '其他任务' } = { ...task.payload, ...task } as { name?: string }
    // The title of the draft that owns the task comes first, then the name the user gave the
    // digital person, then the task's own.
    return draft ? vocaretCreations.title(draft) : (avatarNames[task.id] ?? name)
  }
  // Detached tasks and those that `wasUseless` picks out don't hold the project back.
  const open = vocaretLive.resources.tasks.filter(
    task => task.payload.projectId === id && !task.detached && isUnderWay(task) && !wasUseless(task),
  )
  // Several tasks of one draft share its title and become a single line, so the count is of names,
  // not of tasks.
  const names = [...new Set(open.map(called))]
  return names.length ? ['还在生成或等待核对，完成或移除后才能删除工程：', ...listed(names, '项')] : []
}
