import { creationTitle } from '../../shared/creation/title.ts'
import { creationOf, wasUseless, wholeOf } from '../../shared/tasks/links.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { Operation, Task, TaskLinks } from '../../shared/tasks/task.ts'
import type { DetachedReceipt } from '../tasks/state.ts'
import type { Draft } from './cleanup-draft.ts'
import { references } from './media-references.ts'

// Which tasks go with what is deleted. A task whose end is open at a service is never erased, and neither is one that
// something else builds on.

/** `shown` are the presenters that persons still have. Answers the tasks that were looked at, and those that go. */
export function planTasks(draft: Draft, shown: Set<string>): { affected: Task[]; removed: Task[] } {
  const { state, page, owned } = draft
  addDependents(draft, shown)
  const affected = state.tasks.filter(({ id }) => owned.has(id))
  assertFree(draft, affected)
  const detached = new Map(affected.flatMap(task => detach(draft, task)))
  const kept = withSources(state.tasks, [
    ...state.tasks.filter(({ id }) => !owned.has(id) || detached.has(id)).map(({ id }) => id),
    ...references(page.avatarDrafts, byId(state.tasks)),
    ...state.characters.flatMap(({ id, avatarTaskId }) => (shown.has(id) && avatarTaskId) || []),
  ])
  const works = new Set(page.works.map(({ id }) => id))
  const removed = affected.filter(({ id }) => !kept.has(id))
  state.tasks = state.tasks.flatMap(task => {
    const { id } = task
    if (!kept.has(id)) return works.has(id) ? stub(task) : []
    return detached.get(id) ?? (owned.has(id) && task.detached ? { ...task, detachedShared: true } : task)
  })
  return { affected, removed }
}

const byId = (tasks: Task[]): Record<string, Task> => Object.fromEntries(tasks.map(task => [task.id, task]))

/** Tasks of what is removed, with all that was made only for them. */
function addDependents(draft: Draft, shown: Set<string>): void {
  const { state, page, presenters, owned } = draft
  const gone = (presenter: string | undefined) => presenters.has(presenter!) && !shown.has(presenter!)
  for (const task of state.tasks) {
    const { id, operation, payload } = task
    if (isHeld(draft, task) || (operation === 'character-analysis' && gone(payload.characterId))) owned.add(id)
    if (task.operation !== 'avatar-video') continue
    const { savedCharacterId } = task
    const saved = state.characters.find(one => one.avatarTaskId === id || one.id === savedCharacterId)
    if (!gone(saved?.id)) continue
    owned.add(id)
    if (task.payload.imageTaskId) owned.add(task.payload.imageTaskId)
  }
  for (const [project, draft] of Object.entries(page.avatarDrafts ?? {}))
    if (draft.saved && owned.has(draft.videoTaskId!)) delete page.avatarDrafts![project]

  for (let before = -1; before < owned.size; ) {
    before = owned.size
    for (const task of state.tasks) if (owned.has(wholeOf(task)!)) owned.add(task.id)
  }
}

/** What a creation is made of. */
const MAKING = new Set<Operation>(['write', 'speech', 'talk', 'align', 'render', 'autopilot'])

/**
 * Creations from when a project was one have its id, and their tasks name the project alone. So do music and digital
 * people, which belong to the project and stay with it.
 */
const isHeld = ({ request, holders }: Draft, { operation, payload, detached }: Task): boolean =>
  holders.has(creationOf(payload)) &&
  (request.kind !== 'creation' || !!payload.creationId || !!detached || MAKING.has(operation))

const canWait = ({ request, around }: Draft, { id, status }: Task): boolean =>
  request.kind === 'creation' &&
  !!request.archivePending &&
  (status === 'unknown' || status === 'interrupted') &&
  !around.isRunning(id)

function assertFree(draft: Draft, affected: Task[]): void {
  const { around, state, resources, titles } = draft
  for (const id of resources) if (around.isRunning(`analyze-${id}`)) throw new Error('素材仍在理解中，请完成后再删除')
  const busy = (task: Task) => around.isRunning(task.id) || (taskRule(task).begun && !wasUseless(task))
  const blocks = (task: Task) => busy(task) && !canWait(draft, task) && !(task.detached && !around.isRunning(task.id))
  const blocking = affected.find(blocks) ?? state.tasks.find(task => !task.detached && busy(task) && uses(draft, task))
  if (!blocking) return
  const named = titles[creationOf(blocking.payload)]
  const title = named ? creationTitle(named) : '相关创作'
  const message = `“${title}”仍在处理或等待核对，请先在AI创作中处理或移除该记录，再移除素材`
  throw Object.assign(new Error(message), { code: 'RESOURCE_IN_USE' })
}

function uses({ request, resources }: Draft, task: Task): boolean {
  const payload: TaskLinks = task.operation === 'autopilot-batch' ? task.payload.common : task.payload
  if (request.kind === 'material') return payload.musicId === request.id || !!payload.materials?.includes(request.id)
  return request.kind === 'appearance' && resources.has(payload.characterId!)
}

/** A task without its creation, kept until its end is known and charged; then only its receipt stays. */
function detach(draft: Draft, task: Task): [string, Task][] {
  const { state, holders } = draft
  const outcome = task.detachedOutcome ?? (taskRule(task).over ? task.status : undefined)
  const isCharging = !!task.billing?.pending || task.localBilling?.phase === 'completing'
  const open = task.detached || canWait(draft, task)
  if (!open && !(isCharging && holders.has(creationOf(task.payload)))) return []
  if (outcome && !isCharging) {
    state.detachedReceipts = { ...state.detachedReceipts, [task.id]: receipt(task, outcome) }
    return []
  }
  const detachedAt = task.detachedAt ?? Date.now()
  return [[task.id, { ...task, detached: true, recoveryPaused: true, recovering: false, detachedAt }]]
}

function receipt(task: Task, outcome: string): DetachedReceipt {
  const { operation, billingOwner, remoteId, detachedAt, localBilling } = task
  const segments = task.operation === 'talk' ? (task.talkSegments ?? []) : []
  return {
    operation,
    creationId: creationOf(task.payload),
    billingOwner,
    remoteId,
    outcome,
    detachedAt,
    operationId: (localBilling?.response as { operation_id?: string } | undefined)?.operation_id,
    deviceId: localBilling?.request?.device_id,
    billingPhase: localBilling?.phase,
    segmentRequests: segments.flatMap(part => (part as { requestId?: string }).requestId || []),
  }
}

/** The given tasks and, through all steps, those whose results they were made from. */
function withSources(tasks: Task[], ids: string[]): Set<string> {
  const known = byId(tasks)
  const found = new Set<string>()
  const follow = (id: string | undefined) => {
    if (!id || found.has(id)) return
    found.add(id)
    const { speechId, mainId, sourceSpeechId, imageTaskId } = known[id]?.payload ?? {}
    for (const source of [speechId, mainId, sourceSpeechId, imageTaskId]) follow(source)
  }
  for (const id of ids) follow(id)
  return found
}

/** What a saved work needs of the task that made it. */
function stub(task: Task): Task {
  const { id, operation, payload, fingerprint, createdAt, updatedAt, outputId, artifacts = {}, media } = task
  const { projectId, subtitleMode, executionMode, billingMode, routingVersion } = payload
  const route = { executionMode, billingMode, routingVersion }
  return {
    id,
    operation,
    payload: { projectId, creationId: creationOf(task.payload), subtitleMode, ...route },
    fingerprint,
    status: 'succeeded',
    createdAt,
    updatedAt,
    outputId,
    artifacts,
    media,
    ...(task.operation === 'render' && { quality: task.quality }),
    artifactOnly: true,
  } as Task
}
