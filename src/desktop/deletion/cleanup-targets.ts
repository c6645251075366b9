import { randomUUID } from 'node:crypto'
import type { DeletionRequest } from '../../shared/contract.ts'
import type { Person, StoredState } from '../../shared/page-state.ts'
import { creationOf } from '../../shared/tasks/links.ts'
import { presenterOf } from '../library/reconcile.ts'
import { type Draft, mark } from './cleanup-draft.ts'
import { references } from './media-references.ts'

/** What each kind of deletion takes away by itself; what follows from that is the same for all. */
export const targets: Record<DeletionRequest['kind'], (draft: Draft) => void> = {
  creation: ({ request, holders }) => holders.add(request.id),

  project(draft) {
    const { request, state, page } = draft
    emptyProject(draft)
    mark(state, 'deletedProjectIds', [request.id])
    page.projects = page.projects.filter(({ id }) => id !== request.id)
  },

  'example-reset'(draft) {
    const { request, page } = draft
    if (page.exampleProjectId !== request.id || !page.projects.some(({ id }) => id === request.id))
      throw new Error('示例工程身份不匹配')
    emptyProject(draft)
  },

  work({ request: { id }, state, page, owned }) {
    page.works = page.works.filter(work => work.id !== id)
    mark(state, 'deletedWorkIds', [id])
    if (state.tasks.some(task => task.id === id && task.artifactOnly)) owned.add(id)
  },

  material({ request: { id }, around, state, resources, owned }) {
    if (/^(sfx|bgm)-/.test(id) || around.builtInVoices.includes(id)) throw new Error('内置素材不可删除')
    resources.add(id)
    // Music that came to nothing goes by its task, and so does a narration that stands alone.
    for (const task of state.tasks) {
      if (task.operation === 'music' && [task.assetId, task.id].includes(id)) owned.add(task.id)
      if (task.operation === 'speech' && task.payload.alone && task.id === id) owned.add(id)
    }
  },

  appearance(draft) {
    const { request, state, page, resources, presenters } = draft
    const { id, projectId } = request
    const members = page.projectPeople?.[projectId ?? '']
    if (!projectId || !members) throw new Error('请选择形象所属工程')
    const person = page.people?.find(({ appearances }) => appearances?.some(own => own.id === id))
    if (!person) return
    const presenter = presenterOf(person.appearances!.find(own => own.id === id)!)
    const removed = [...new Set([...(state.removedAppearances?.[projectId] ?? []), presenter])]
    state.removedAppearances = { ...state.removedAppearances, [projectId]: removed }
    resources.add(presenter)
    presenters.add(presenter)
    removeAppearance(page, projectId, person, id)
  },

  'avatar-task'(draft) {
    const { request, page, owned } = draft
    assertUnsaved(draft)
    forget(page.avatarDrafts?.[request.projectId!], request.id)
    delete page.avatarNames?.[request.id]
    owned.add(request.id)
  },
}

/** Takes everything out of a project, but not the project itself. */
function emptyProject({ request: { id, kind }, state, page, holders, people, presenters, resources }: Draft): void {
  // Who comes with the application is there for the next project.
  const shipped = kind === 'project' ? page.exampleSampleCharacterIds : []
  for (const person of page.projectPeople?.[id] ?? []) if (!shipped?.includes(person)) people.add(person)
  for (const { id: person, appearances = [] } of page.people ?? [])
    if (people.has(person)) for (const appearance of appearances) presenters.add(presenterOf(appearance))
  holders.add(id)
  for (const creation of page.creations ?? []) if (creation.projectId === id) holders.add(creation.id)
  for (const task of state.tasks) if (task.payload.projectId === id) holders.add(creationOf(task.payload))
  for (const material of state.materials) if (material.projectId === id) resources.add(material.id)
  for (const map of [page.projectPeople, page.assets, page.drafts, page.creation, page.avatarDrafts]) delete map?.[id]
  for (const [creation, draft] of Object.entries(page.creatorDrafts ?? {}))
    if (holders.has(creation) || draft.projectId === id) delete page.creatorDrafts![creation]
}

/** A person whom other projects show too stays whole there; this project goes on with a copy. */
function removeAppearance(page: StoredState, projectId: string, person: Person, id: string): void {
  const rest = person.appearances!.filter(own => own.id !== id)
  const lists = page.projectPeople!
  const replace = (next: string[]) => {
    lists[projectId] = lists[projectId]!.flatMap(member => (member === person.id ? next : member))
  }
  const elsewhere = Object.entries(lists).some(([project, list]) => project !== projectId && list.includes(person.id))
  if (!elsewhere) {
    person.appearances = rest
    if (rest.length) return
    page.people = page.people!.filter(other => other !== person)
    replace([])
  } else if (rest.length) {
    const copy = { ...structuredClone(person), id: `person-${randomUUID()}`, appearances: structuredClone(rest) }
    page.people!.push(copy)
    replace([copy.id])
  } else replace([])
}

/** Only the result of a digital person that is finished, unsaved and used by nothing else can be deleted. */
function assertUnsaved({ request: { id, projectId }, around, state, page }: Draft): void {
  const user = around.account?.userId
  const task = state.tasks.find(one => one.id === id && /^avatar-(image|video)$/.test(one.operation))
  if (!task || !user || task.billingOwner !== user || !projectId || task.payload.projectId !== projectId)
    throw new Error('这条形象不属于当前账号或工程')
  if (!['succeeded', 'failed'].includes(task.status) || around.isRunning(id) || task.billing?.pending)
    throw new Error('形象仍在处理或结果待核对，请结束后再删除')
  if (
    ('savedCharacterId' in task && task.savedCharacterId) ||
    state.characters.some(({ avatarTaskId }) => avatarTaskId === id)
  )
    throw new Error('该形象已保存，请到出镜形象中移除')
  if (state.tasks.some(({ payload }) => payload.imageTaskId === id))
    throw new Error('这张图片已用于形象视频，请先删除对应未保存视频')
  const others = Object.entries(page.avatarDrafts ?? {}).filter(([project]) => project !== projectId)
  if (others.some(([, draft]) => references(draft, { [id]: true }).size)) throw new Error('该形象仍被其他工程使用')
}

/** Sends whatever part of a draft was made with this task back to the choice of a portrait. */
function forget(draft: unknown, task: string): void {
  if (!draft || typeof draft !== 'object') return
  const part = draft as Record<string, unknown>
  const used = ['imageTaskId', 'videoTaskId'].filter(link => part[link] === task)
  if (used.length) {
    for (const link of used) part[link] = ''
    Object.assign(part, { stage: 'portrait', portraitDirty: false })
    delete part.detection
  }
  for (const member of Object.values(part)) forget(member, task)
}
