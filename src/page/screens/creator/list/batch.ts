import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { type AutopilotRecord, isRejected, isUsersOwn } from '../../../../shared/creation/autopilot.ts'
import { beginningOf } from '../../../../shared/creation/title.ts'
import { wasUseless } from '../../../../shared/tasks/links.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import type { Presenter } from '../../../frame/product.ts'
import { render } from '../../../frame/render.ts'
import { host } from '../../../host/bridge.ts'
import { vocaretLive } from '../../../host/live.ts'
import { status } from '../../../kit/notice.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { CreatorDraft } from '../../../state/types.ts'
import { defaults } from '../draft.ts'
import { cost, creditsAgain, totalFrom } from '../fees.ts'
import { counts, inputOf, latestOf, ownerOf } from '../making/records.ts'
import { liveTasks, messageOf } from '../state.ts'
import { effectiveMaterialIds, effectiveSubtitle } from '../style/packaging.ts'
import { addCreation, showList } from './opening.ts'

// One-click creation: a subject becomes as many finished videos as the user wants, without further questions.

const LIST = 5

/** What becomes of a batch next, for each way it may stand. */
function wayOn({ status, pauseRequested }: TaskView<'autopilot-batch'>) {
  if (status === 'paused') return { action: 'creation-batch-resume', label: '继续' }
  if (status === 'failed' || status === 'unknown') return { action: 'creation-batch-resume', label: '重试未完成' }
  return { action: 'creation-batch-pause', label: pauseRequested ? '暂停中' : '暂停', disabled: pauseRequested }
}

const MARKS: Partial<Record<TaskView['status'], string>> = { paused: 'waiting', failed: 'failed', unknown: 'failed' }

/** The credits of what is made a second time when a batch goes on: after a script that didn't fit, or an answer of no use. */
export const creditsAnew = ({ payload: { batchId } }: TaskView<'autopilot-batch'>): (number | null)[] =>
  liveTasks().flatMap((item: TaskView & AutopilotRecord) => {
    const { operation, payload, durationValidation, status } = item
    if (operation !== 'autopilot' || payload.batchId !== batchId || status === 'succeeded') return []
    if (isUsersOwn(vocaretLocal.state.creatorDrafts[payload.creationId!]?.script, item)) return []
    if (durationValidation && isRejected(durationValidation)) return [creditsAgain('write')]
    const steps = liveTasks().filter(task => task !== item && ownerOf(task) === payload.creationId && counts(task))
    const last = latestOf(steps)
    return last && wasUseless(last) ? [creditsAgain(last.operation, inputOf(last))] : []
  })

/** The batches of the open project that are not done. */
export function batchCards() {
  const open = liveTasks()
    .filter(task => task.operation === 'autopilot-batch')
    .filter(({ status, payload }) => status !== 'succeeded' && payload.projectId === shell.projectId)
  return repeat(open.slice(0, LIST), ({ id }) => id, card)
}

function card(batch: TaskView<'autopilot-batch'>) {
  const { action, label, disabled } = wayOn(batch)
  const { count = batch.jobs?.length ?? 0 } = batch.payload
  const anew = action === 'creation-batch-resume' ? creditsAnew(batch) : []
  return html`<div class="batch"><span class="status" data-status=${MARKS[batch.status] ?? 'running'}>批量创作 ${count} 条</span>
    <small class="cut">${batch.message || '等待开始'}</small><button type="button" class="plain end" data-creator=${action} data-id=${batch.id}
      ?disabled=${disabled}>${label}${anew.some(credits => credits !== 0) ? cost(totalFrom(anew)) : nothing}</button></div>`
}

async function control(id: string, action: 'pause' | 'resume'): Promise<void> {
  await vocaretLocal.persist() // what the user has written by hand is left to them
  await host.autopilotBatchControl({ id, action })
  await vocaretLive.refreshTasks()
  render()
}

/** What the user wants of a batch. */
export interface Wish {
  topic: string
  appearance: string
  duration: number
  count: number
  quality?: CreatorDraft['quality']
  resolution: string
}

export interface Quote {
  /** Credits for the script of one video; every later step tells its own price. */
  fee: number
  /** The terms of high quality that the user agrees to. */
  terms: { configVersion?: number; priceVersion?: number }
}

/** Adds the creations as drafts, so that they are seen at once, and hands them to the back end. */
export async function beginBatch(
  wish: Wish,
  { person, appearance }: Presenter,
  voiceId: string,
  { terms }: Quote,
): Promise<void> {
  const { topic: direction, duration, count, quality, resolution } = wish
  const batchId = `batch-${crypto.randomUUID()}`
  const choices: CreatorDraft = {
    ...defaults(),
    direction,
    quality: quality!,
    resolution,
    person: person.id,
    appearance: appearance.id,
    voice: voiceId,
    formatChosen: true,
  }
  const now = Date.now()
  const creationIds = Array.from({ length: count }, (_, place) => {
    const subject = `${beginningOf(direction, 24)}${count > 1 ? ` · ${place + 1}` : ''}`
    const about = { batchId, batchIndex: place + 1, batchCount: count, createdAt: now, updatedAt: now }
    return addCreation({ ...structuredClone(choices), subject }, about)
  })
  vocaretLocal.persist()
  showList()
  try {
    await host.autopilotBatch({
      batchId,
      projectId: shell.projectId,
      creationIds,
      characterId: appearance.sourceCharacterId ?? appearance.id,
      voiceId,
      direction,
      duration,
      quality,
      resolution,
      ...terms,
      aspectRatio: choices.aspectRatio,
      subtitlePreset: effectiveSubtitle(choices),
      visualElements: choices.visualElements,
      materials: effectiveMaterialIds(choices),
    })
    status(`已加入 ${count} 条批量创作`, 'done')
  } catch (error) {
    status(messageOf(error))
  }
  await vocaretLive.refreshTasks().catch(() => {})
  render()
}

export const batchActions = {
  'creation-batch-pause': ({ dataset }: HTMLElement) => control(dataset.id!, 'pause'),
  'creation-batch-resume': ({ dataset }: HTMLElement) => control(dataset.id!, 'resume'),
}
