import { isUsersOwn } from '../../../../shared/creation/autopilot.ts'
import { creationTitle } from '../../../../shared/creation/title.ts'
import type { WritingPayload } from '../../../../shared/creation/writing-request.ts'
import type { SpeechInput } from '../../../../shared/narration/speech-request.ts'
import type { TalkCapabilities } from '../../../../shared/narration/talk-capabilities.ts'
import type { TalkInput } from '../../../../shared/narration/talk-request.ts'
import { creationOf, isRepeated, isReplanned, wasUseless, wholeOf } from '../../../../shared/tasks/links.ts'
import { taskRule } from '../../../../shared/tasks/status.ts'
import type { Operation, TaskLinks, TaskView } from '../../../../shared/tasks/task.ts'
import { mayRemakeArtwork } from '../../../../shared/video/generated-artwork.ts'
import type { RenderInput } from '../../../../shared/video/render-config.ts'
import { vocaretTaskState } from '../../../state/task-state.ts'
import type { Creation, CreatorDraft, FrontendState } from '../../../state/types.ts'

// What has become of a creation is told by the tasks that worked on it, never by the page: these are the rules.

type Draft = Partial<CreatorDraft>
type State = Pick<FrontendState, 'creations' | 'creatorDrafts' | 'deletedCreationIds' | 'projects' | 'works'>

/** What the work on a creation may say of its own input. */
export type Input = TaskLinks & Partial<SpeechInput & TalkInput & RenderInput & WritingPayload>
export const inputOf = ({ payload }: TaskView): Input => payload as Input

export type CreationStatusId = 'draft' | 'running' | 'packaging' | 'rendering' | 'completed' | 'failed'

export interface CreationStatus {
  id: CreationStatusId
  label: string
  /** The task that decided it. */
  task?: TaskView
}

const MAKING: Operation[] = ['write', 'speech', 'talk', 'render', 'autopilot']
const CAPTURING = ['capture', 'encoding', 'assemble', 'checking', 'rendering']

/** Tasks from when a project was one creation name only the project. */
export const ownerOf = ({ payload }: TaskView) => creationOf(payload)

export const isSegment = (task: TaskView) => !!wholeOf(task)

/** Work that the user asked for in a creation, no part of it and nothing left over from what was deleted. */
export const counts = (task: TaskView) =>
  MAKING.includes(task.operation) && !task.detached && !task.internal && !isSegment(task) && !inputOf(task).alone

/** Has it begun, or is it being prepared for its service? */
export const isUnderWay = (task: TaskView) => !!taskRule(task).begun || (task.status === 'new' && task.executing)

/** Has a newer one taken its place? */
export const isReplaced = (task: TaskView, tasks: TaskView[]) => isReplanned(task, tasks) || isRepeated(task, tasks)

/** The attempt whose answer was of no use, when the same is wanted again: a press on its button then begins a new one. */
export const uselessAttempt = (tasks: TaskView[], fits: (task: TaskView) => boolean): TaskView | undefined =>
  tasks.find(task => wasUseless(task) && !isReplaced(task, tasks) && fits(task))

/** Has the user written the text that was asked for in vain? Then nobody misses it any more. */
export const isWrittenAnyway = (task: TaskView, { script }: Draft): boolean =>
  task.operation === 'autopilot'
    ? task.status === 'failed' && isUsersOwn(script, task)
    : task.operation === 'write' && wasUseless(task) && !!script?.trim()

/** Was its plan asked for, and never came? */
export const lacksPlan = (task: TaskView) => task.operation === 'render' && !task.plan && !!task.planningAttempt

/** May the user have something new made in its place? Only where the first call can't come to an end of its own. */
export const mayCallAnew = (task: TaskView) =>
  (task.status === 'failed' && !!task.remoteId) ||
  (task.operation === 'render' && mayRemakeArtwork(task)) ||
  (lacksPlan(task) && (task as TaskView<'render'>).localPlanningExhausted) ||
  ((lacksPlan(task) || task.operation === 'write' || task.operation === 'speech') && wasUseless(task))

interface RenderOf {
  creationId: string
  projectId: string
  mainId?: string
}

/** The composition of a creation that has not come to its end. */
const pendingRender = (tasks: TaskView[], { creationId, projectId, mainId }: RenderOf): TaskView | undefined =>
  tasks.find(
    task =>
      task.operation === 'render' &&
      task.renderIntent === 'render' &&
      task.payload.creationId === creationId &&
      task.payload.projectId === projectId &&
      (!mainId || task.payload.mainId === mainId) &&
      taskRule(task).open &&
      !task.detached &&
      !task.internal &&
      !inputOf(task).previewSeconds &&
      !isReplanned(task, tasks),
  )

/** Does a video still show what the draft asks for: its quality, and a presenter chosen before it was made? */
function currentVisualTask(task: TaskView, { quality = 'standard', retainedMainId, appearanceChangedAt }: Draft) {
  if (task.operation === 'talk' && (inputOf(task).quality ?? 'standard') !== quality && task.id !== retainedMainId)
    return false
  if (task.operation !== 'talk' && task.operation !== 'render') return true
  return !appearanceChangedAt || task.createdAt >= appearanceChangedAt
}

const isStandard = (task: TaskView) => (inputOf(task).quality ?? 'standard') === 'standard'

/** A video of standard quality whose making has begun; it must be gone on with, whatever is chosen by now. */
const pendingStandardTalk = (tasks: TaskView[], owner: string): TaskView | undefined =>
  tasks.find(
    task =>
      task.operation === 'talk' &&
      counts(task) &&
      ownerOf(task) === owner &&
      isStandard(task) &&
      (taskRule(task).open || task.status === 'download-lost') &&
      (task.status !== 'new' || hasBegun(task, tasks)),
  )

const wasSent = ({ submitted, remoteId }: TaskView) => !!(submitted || remoteId)

const hasBegun = (task: TaskView, tasks: TaskView[]) =>
  wasSent(task) ||
  !!task.billingContext ||
  !!task.localBilling?.request ||
  tasks.some(part => wholeOf(part) === task.id && wasSent(part))

type Qualities = TalkCapabilities['qualities']

/** This device makes no videos of standard quality, and nobody makes them for it. */
const standardIsImpossible = (able: Qualities) =>
  !able.cloud_standard &&
  ((able.hardware_state === 'unsupported' && !able.hardware_supported) ||
    (able.hardware_state === 'supported' && !able.resources_ready))

/** Moves a draft to high quality where the standard one can't be made; a finished video stays in use. */
function reconcileTalkQuality(
  draft: Draft,
  owner: string,
  tasks: TaskView[],
  able: Qualities | undefined,
  characterId = draft.appearance,
): boolean {
  if (!able || !standardIsImpossible(able) || (draft.quality ?? 'standard') !== 'standard') return false
  if (pendingStandardTalk(tasks, owner)) return false
  const finished = tasks.find(task => {
    const { operation, status, createdAt } = task
    const { characterId: presenter, speechId, resolution, aspectRatio = 'source' } = inputOf(task)
    if (operation !== 'talk' || status !== 'succeeded' || task.internal || ownerOf(task) !== owner) return false
    const speech = tasks.find(({ id }) => id === speechId)
    const { text, voiceId } = speech ? inputOf(speech) : {}
    const sameFormat = resolution
      ? resolution === draft.resolution && aspectRatio === (draft.aspectRatio ?? 'source')
      : !draft.formatChosen
    return (
      isStandard(task) &&
      (!characterId || presenter === characterId) &&
      createdAt >= (draft.appearanceChangedAt ?? 0) &&
      sameFormat &&
      text === (draft.script ?? '').trim() &&
      (!draft.voice || voiceId === draft.voice)
    )
  })
  if (finished) draft.retainedMainId = finished.id
  Object.assign(draft, { quality: 'high', resolution: '768p', formatChosen: true })
  return true
}

/** One-click creation begins before all that it has made, and ends after it. */
const timeOf = ({ operation, createdAt, updatedAt = createdAt }: TaskView) =>
  operation === 'autopilot' ? updatedAt : createdAt

/** The work that came last. */
export const latestOf = (tasks: TaskView[]): TaskView | undefined => tasks.toSorted((a, b) => timeOf(b) - timeOf(a))[0]

/** Takes a creation out of the page's records; its id is never used again. */
function remove(state: State, id: string, tasks: TaskView[] = []): boolean {
  const record = state.creations.find(creation => creation.id === id)
  if (!record) return false
  if (['running', 'rendering'].includes(status(record, state, tasks).id)) throw new Error('请等待生成任务结束后再删除')
  if (!state.deletedCreationIds.includes(id)) state.deletedCreationIds.push(id)
  state.creations = state.creations.filter(creation => creation !== record)
  delete state.creatorDrafts[id]
  return true
}

/** Adds what the tasks know of and the page does not: creations, their dates, and the drafts behind them. */
function migrate(state: State, tasks: TaskView[] = []): Creation[] {
  state.creations ??= []
  state.creatorDrafts ??= {}
  const deleted = new Set(state.deletedCreationIds)
  const records = new Map(state.creations.map(record => [record.id, record]))
  const recordOf = (id: string, projectId: string, createdAt = Date.now()) => {
    let record = records.get(id)
    if (!record) {
      record = { id, projectId, createdAt, updatedAt: createdAt }
      records.set(id, record)
      state.creations.push(record)
    }
    return record
  }
  for (const { id, created_at } of state.projects)
    if (state.creatorDrafts[id] && !deleted.has(id)) recordOf(id, id, created_at)

  const byId = new Map(tasks.map(task => [task.id, task]))
  for (const task of tasks) {
    const owner = ownerOf(task)
    if (!counts(task) || !owner || deleted.has(owner)) continue
    const record = recordOf(owner, task.payload.projectId ?? owner, task.createdAt)
    record.updatedAt = Math.max(record.updatedAt, task.updatedAt ?? task.createdAt)
    state.creatorDrafts[owner] ??= draftFrom(task, owner, byId)
  }
  return state.creations
}

function draftFrom(task: TaskView, owner: string, tasks: Map<string, TaskView>): Draft {
  const { mainId, speechId, characterId = '' } = task.payload
  const newest = () =>
    [...tasks.values()]
      .filter(other => other.operation === 'talk' && ownerOf(other) === owner)
      .sort((a, b) => b.createdAt - a.createdAt)[0]
  const talk = task.operation === 'talk' ? task : (tasks.get(mainId ?? '') ?? newest())
  const speech =
    task.operation === 'speech' ? task : tasks.get(speechId ?? tasks.get(mainId ?? '')?.payload.speechId ?? '')
  const { quality = 'standard', resolution = '1080p', aspectRatio = 'source' } = talk ? inputOf(talk) : {}
  const { text: script = '', voiceId: voice = '' } = speech ? inputOf(speech) : {}
  return { quality, resolution, aspectRatio, script, voice, appearance: characterId, person: characterId, step: 0 }
}

function status(record: Creation, state: State, tasks: TaskView[]): CreationStatus {
  const draft = state.creatorDrafts[record.id] ?? {}
  const isSpoken = (speech: TaskView) => inputOf(speech).text === (draft.script ?? '').trim()
  const isCurrentTalk = (task: TaskView) => {
    const speech = task.operation === 'talk' && tasks.find(({ id }) => id === task.payload.speechId)
    return task.status === 'succeeded' && speech && isSpoken(speech) && currentVisualTask(task, draft)
  }
  const worked = tasks.filter(
    task =>
      ownerOf(task) === record.id &&
      counts(task) &&
      !inputOf(task).previewSeconds &&
      !isReplaced(task, tasks) &&
      !isWrittenAnyway(task, draft),
  )
  const talk = worked.find(isCurrentTalk)
  // What was tried with another text takes nothing from a video that is there.
  const isLeftOver = (task: TaskView) => task.operation === 'speech' && !isSpoken(task)
  const related = talk ? worked.filter(task => !isLeftOver(task)) : worked
  const running = related.find(task => isUnderWay(task) && !wasUseless(task))
  if (running) return statusOfRunning(running)
  const waiting = related.find(task => task.operation === 'autopilot' && task.status === 'new')
  if (waiting) return { id: 'running', label: '排队中', task: waiting }

  const current = related.filter(task => currentVisualTask(task, draft))
  const latest = latestOf(current)
  if (latest && (latest.status === 'failed' || latest.status === 'download-lost' || wasUseless(latest)))
    return { id: 'failed', label: '需处理', task: latest }

  // The draft names it once somebody has opened the creation.
  const final = current.find(
    ({ id, operation, status, payload, aside }) =>
      operation === 'render' &&
      status === 'succeeded' &&
      (id === draft.planId || (!aside && !!talk && payload.mainId === talk.id)),
  )
  if (final) {
    const saved = state.works.some(({ id, saveState }) => id === final.id && saveState !== 'pending')
    return { id: 'completed', label: saved ? '已保存' : '已完成', task: final }
  }

  if (!talk) return { id: 'draft', label: '草稿' }
  const saved = state.works.some(
    ({ id, sourceKind, outputId }) => id === talk.id && sourceKind === 'talk' && outputId === talk.outputId,
  )
  return saved
    ? { id: 'completed', label: '口播已保存', task: talk }
    : { id: 'packaging', label: '待风格设定', task: talk }
}

function statusOfRunning(task: TaskView): CreationStatus {
  const { operation, stage = '', message, recoveryPaused } = task
  const unknown = task.status === 'unknown'
  if (vocaretTaskState.attention(task)) {
    const label = recoveryPaused ? '恢复已暂停' : task.status === 'interrupted' ? '待继续合成' : '结果待核对'
    return { id: 'failed', label, task }
  }
  if (operation === 'autopilot') {
    const id = stage === 'rendering' ? 'rendering' : 'running'
    return { id, label: unknown ? '一键创作待核对' : message || '一键创作中', task }
  }
  if (operation === 'render') {
    const label = unknown ? '成片合成待恢复' : CAPTURING.includes(stage) ? '特效渲染中' : '成片合成中'
    return { id: 'rendering', label, task }
  }
  return { id: 'running', label: unknown ? '正在恢复' : '生成中', task }
}

export const vocaretCreations = {
  renderSuperseded: isReplanned,
  pendingRender,
  currentVisualTask,
  pendingStandardTalk,
  reconcileTalkQuality,
  title: creationTitle,
  remove,
  migrate,
  status,
}
