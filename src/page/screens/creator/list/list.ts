import { html, nothing } from 'lit-html'
import { grouped } from '../../../../shared/grouped.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { render } from '../../../frame/render.ts'
import { deleteLocal } from '../../../host/deletion.ts'
import { vocaretLive } from '../../../host/live.ts'
import { kestoConfirm } from '../../../kit/confirm.ts'
import { shortTime } from '../../../kit/format.ts'
import { growingList } from '../../../kit/growing-list.ts'
import { $ } from '../../../kit/html.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { kestoUI, searchBox, tabs } from '../../../kit/ui-components.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Creation, CreatorDraft, FrontendState } from '../../../state/types.ts'
import { thumbnail } from '../../works/thumbnail.ts'
import {
  type CreationStatus,
  type CreationStatusId,
  inputOf,
  isSegment,
  ownerOf,
  vocaretCreations,
} from '../making/records.ts'
import { creator, isSaved, liveTasks, messageOf } from '../state.ts'
import { showSavedWork } from '../works.ts'
import { batchActions, batchCards } from './batch.ts'
import { openAutopilot } from './batch-dialog.ts'
import { newCreation, openCreation, showList } from './opening.ts'

export interface CreationItem {
  record: Creation
  draft: Partial<CreatorDraft>
  status: CreationStatus
  tasks: TaskView[]
}

/** The creations of a project, each as far as its tasks have got with it. */
export function creationItems(state: FrontendState, tasks: TaskView[], projectId: string): CreationItem[] {
  const made = grouped(tasks, ownerOf)
  return vocaretCreations
    .migrate(state, tasks)
    .filter(record => record.projectId === projectId)
    .map(record => {
      const own = made.get(record.id) ?? []
      const status = vocaretCreations.status(record, state, own)
      return { record, draft: state.creatorDrafts[record.id] ?? {}, status, tasks: own }
    })
}

/** Has it a video that the user has not kept as a work yet? */
const isUnsaved = ({ status: { id, task } }: CreationItem) =>
  (id === 'completed' || id === 'packaging') && !isSaved(task?.id)

/** The titles of such videos in a project; those of one presenter, if that is asked. */
export const unsavedVideos = (projectId: string, appearance?: string): string[] =>
  creationItems(vocaretLocal.state, liveTasks(), projectId)
    .filter(item => isUnsaved(item) && (!appearance || item.draft.appearance === appearance))
    .map(({ draft }) => vocaretCreations.title(draft))

type Filter = CreationStatusId | 'all'

const FILTERS: [Filter, string][] = [
  ['all', '全部'],
  ['draft', '草稿'],
  ['running', '生成中'],
  ['packaging', '待风格设定'],
  ['rendering', '合成中'],
  ['completed', '已完成'],
  ['failed', '需处理'],
]

interface Search {
  filter: Filter
  text: string
}

/** Those that a search finds, the one that changed last first. */
function found(items: CreationItem[], { filter, text }: Search): CreationItem[] {
  const wanted = text.trim().toLocaleLowerCase()
  const isWanted = ({ draft }: CreationItem) =>
    !wanted || `${vocaretCreations.title(draft)} ${draft.script ?? ''}`.toLocaleLowerCase().includes(wanted)
  return items
    .filter(item => (filter === 'all' || item.status.id === filter) && isWanted(item))
    .sort((one, other) => other.record.updatedAt - one.record.updatedAt)
}

let placed: string[] = []

/** Rows keep their places while the pointer or the keyboard is among them: what is about to be pressed must not move. */
function steady(items: CreationItem[]): CreationItem[] {
  const isHeld = $('.creations:is(:hover, :focus-within)')
  const places = new Map(isHeld && placed.map((id, place) => [id, place]))
  const placeOf = ({ record }: CreationItem) => places.get(record.id) ?? -1 // new ones stand above
  const rows = isHeld ? items.toSorted((one, other) => placeOf(one) - placeOf(other)) : items
  placed = rows.map(({ record }) => record.id)
  return rows
}

const search: Search = { filter: 'all', text: '' }

const find = (text: string) => {
  search.text = text
  render()
}

export function creationList() {
  const items = creationItems(vocaretLocal.state, liveTasks(), shell.projectId)
  const countOf = (filter: Filter) => items.filter(({ status }) => filter === 'all' || status.id === filter).length
  const count = (filter: Filter) => (vocaretLive.ready ? countOf(filter) : undefined)
  const rows = steady(found(items, search))
  return html`<header class="head"><h1>AI 创作</h1><div class="tools">${searchBox({
    name: '搜索创作',
    placeholder: '搜索创作',
    text: search.text,
    search: find,
  })}</div></header>
    <div class="list-page">
      ${tabs({
        name: '创作状态',
        items: FILTERS.map(([id, name]) => ({ id, name, count: count(id) })),
        chosen: search.filter,
        data: filter => ({ creator: 'creation-filter', filter }),
      })}
      <div class="scroll"><div data-batch-status>${batchCards()}</div>${
        rows.length ? html`<ul class="creations">${growingList(rows, ({ record }) => record.id, row)}</ul>` : empty()
      }</div>
    </div>
    <footer class="dock"><div class="end">
      <button type="button" class="kx-ai-action" data-creator="autopilot-new">${icon('sparkles')}一键批量创作</button>
      <button type="button" class="primary" data-creator="creation-new">${icon('plus')}新建创作</button></div></footer>`
}

const empty = () =>
  search.text || search.filter !== 'all'
    ? kestoUI.empty({ icon: 'clapperboard', title: '没有匹配的创作', description: '调整筛选或搜索内容' })
    : kestoUI.empty({
        icon: 'clapperboard',
        title: '开始第一条口播创作',
        description: '选择形象、准备文案，再生成口播视频。',
      })

/** How the mark of a status looks; what is done needs none of its own. */
const MARKS: Partial<Record<CreationStatusId, string>> = {
  draft: 'draft',
  running: 'running',
  rendering: 'running',
  packaging: 'waiting',
  failed: 'failed',
}

/** Its presenter, or the video that was made with them when they are gone. */
function pictureOf({ draft, tasks }: CreationItem) {
  const presenters = vocaretLocal.state.people.flatMap(({ appearances }) => appearances)
  const poster = presenters.find(({ id }) => id === draft.appearance)?.poster
  const video = tasks.find(({ operation, url }) => (operation === 'talk' || operation === 'render') && url)
  if (!poster && !video) return html`<span class="thumb">${icon('video')}</span>`
  return thumbnail({ poster: poster || video?.artifactURLs.cover, url: video?.url })
}

function row(item: CreationItem) {
  const { draft, status, tasks } = item
  const { id, updatedAt } = item.record
  const title = vocaretCreations.title(draft)
  const isWorking = status.id === 'running' || status.id === 'rendering'
  const { progress } = status.task ?? {}
  const percent = isWorking && Number.isFinite(progress) ? ` ${Math.round(progress!)}%` : ''
  const spoken = () => tasks.find(task => task.operation === 'speech' && !task.internal && !isSegment(task))
  const script = draft.script || (spoken() && inputOf(spoken()!).text) || '选择出镜形象，填写口播文案'
  const reason = status.id === 'failed' && messageOf(status.task)
  const about = reason || (isWorking ? status.label : script.slice(0, 68))
  const isWaiting = status.task?.status === 'new' && !status.task.executing
  return html`<li><button type="button" class="plain" data-creator="creation-open" data-id=${id}>${pictureOf(item)}<span><b>${title}</b><small title=${about}>${about}</small></span>
    <span class="status" data-status=${MARKS[status.id] ?? nothing}>${status.label}${percent}</span><time>${shortTime(updatedAt)}</time>${icon('chevron-right')}</button>
    ${savedWorkOf(id) ? html`<button type="button" class="plain" data-creator="creation-work" data-id=${id}>查看作品</button>` : nothing}
    <button type="button" class="plain icon-only" data-creator="creation-delete" data-id=${id} aria-label="删除${title}"
      title=${isWorking && !isWaiting ? '生成完成后可删除' : '删除'} ?disabled=${isWorking && !isWaiting}>${icon('trash-2')}</button></li>`
}

const savedWorkOf = (creation: string) =>
  vocaretLocal.state.works.find(({ creationId, saveState }) => creationId === creation && saveState !== 'pending')

const openWork = (creation: string): Promise<void> => showSavedWork(savedWorkOf(creation)!.id)

async function deleteCreation(id: string): Promise<void> {
  const item = creationItems(vocaretLocal.state, liveTasks(), shell.projectId).find(({ record }) => record.id === id)
  if (!item) return
  const title = vocaretCreations.title(item.draft)
  const { response } = await kestoConfirm({
    title: '删除创作记录？',
    message: [
      `将删除“${title}”及其草稿、配音、口播和合成临时文件，已保存作品与共享资源保留。还没有确认结果的任务会在后台继续核对，不会重新提交。`,
      ...(isUnsaved(item) ? ['它的视频还没有保存到我的作品，会一并删除。'] : []),
    ].join('\n'),
    buttons: ['取消', '删除'],
    cancelId: 0,
    type: 'warning',
  })
  if (response !== 1) return
  await deleteLocal('creation', id, { archivePending: true })
  creator.sessions.delete(id)
  if (creator.creationId === id) creator.creationId = ''
  render()
}

const idOf = (button: HTMLElement) => button.dataset.id!

export const listActions = {
  ...batchActions,
  'autopilot-new': openAutopilot,
  'creation-new': newCreation,
  'creation-list': showList,
  'creation-open': (button: HTMLElement) => openCreation(idOf(button)),
  'creation-work': (button: HTMLElement) => openWork(idOf(button)),
  'creation-delete': (button: HTMLElement) => deleteCreation(idOf(button)),
  'creation-filter'({ dataset }: HTMLElement) {
    search.filter = dataset.filter as Filter
    render()
  },
}
