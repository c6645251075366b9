import { join } from 'node:path'
import type { DeletionRequest } from '../../shared/contract.ts'
import type { UserVoice } from '../../shared/library/library.ts'
import type { StoredState } from '../../shared/page-state.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { presenterOf, reconcile } from '../library/reconcile.ts'
import { videoVoiceId } from '../library/voices/own-voices.ts'
import type { EngineState } from '../tasks/state.ts'
import { type Draft, mark, type Surroundings } from './cleanup-draft.ts'
import { targets } from './cleanup-targets.ts'
import { planTasks } from './cleanup-tasks.ts'
import { references, referencesOfTasks } from './media-references.ts'

// Works out what the engine and the page hold after a deletion, and which files may be of no more use.

export interface CleanupPlan extends Pick<Draft, 'state' | 'page' | 'garbage'> {
  /** Media of no use, whatever still names them, such as a draft for which they were once chosen. */
  dropped: string[]
  affected: Task[]
  removed: Task[]
}

export function planCleanup(
  before: EngineState,
  page: StoredState,
  request: DeletionRequest,
  around: Surroundings,
): CleanupPlan {
  const removedBefore = before.characters.filter(({ removed }) => removed).map(({ id }) => id)
  const draft: Draft = {
    request,
    around,
    titles: { ...page.creatorDrafts },
    state: { ...before },
    page,
    holders: new Set(),
    resources: new Set(),
    people: new Set(),
    presenters: new Set(removedBefore),
    owned: new Set(),
    garbage: [],
  }
  const { state, holders, resources, people, garbage } = draft
  if (!around.background) state.tasks = state.tasks.map(unshared)
  targets[request.kind](draft)

  mark(state, 'deletedCreationIds', holders)
  reconcile(page, state)
  for (const assets of [page.trash?.assets ?? [], ...Object.values(page.assets ?? {})])
    assets.splice(0, assets.length, ...assets.filter(({ id }) => !resources.has(id)))
  if (request.kind !== 'appearance') mark(state, 'deletedMaterialIds', resources)
  state.materials = state.materials.filter(({ id }) => !resources.has(id))
  for (const id of resources) garbage.push(join('materials', `${id}-frames`))

  const listed = new Set(Object.values(page.projectPeople ?? {}).flat())
  page.people = page.people?.filter(({ id }) => !people.has(id) || listed.has(id))
  const shown = new Set(page.people?.flatMap(({ appearances = [] }) => appearances.map(presenterOf)))
  for (const id of removedBefore) shown.delete(id) // the page may have kept an older list

  const { affected, removed } = planTasks(draft, shown)
  const dropped = [...dropPresenters(draft, shown), ...dropVoices(draft, removed)]
  return { state, page, garbage, dropped, affected, removed }
}

function unshared(task: Task): Task {
  if (!task.detached || !task.detachedShared) return task
  const { detachedShared, ...rest } = task
  return rest
}

/** Who is shown nowhere any more goes with the last task that needs their video. Answers the media that nothing needs. */
function dropPresenters({ state, presenters }: Draft, shown: Set<string>): string[] {
  const used = new Set(state.tasks.filter(task => !task.artifactOnly).map(({ payload }) => payload.characterId))
  const removed = new Set(state.characters.filter(({ id }) => presenters.has(id) && !shown.has(id)))
  const dropped = [...removed].filter(({ id }) => !used.has(id))
  state.characters = state.characters
    .filter(one => !dropped.includes(one))
    .map(one => (removed.has(one) ? { ...one, removed: true } : one))
  return dropped.flatMap(({ videoId, posterId }) => [videoId, posterId])
}

/** So does the voice of a digital person with the last thing that speaks with it. */
function dropVoices({ state, page, around, garbage }: Draft, removed: Task[]): string[] {
  const gone = new Map(removed.filter(task => task.operation === 'avatar-video').map(task => [task.id, task]))
  const mayGo = ({ owner, avatarTaskId, removed }: UserVoice) =>
    (removed || gone.has(avatarTaskId!)) && (!around.account || owner === around.account.userId)
  const voices = new Set(state.userVoices.filter(mayGo))
  const ids = Object.fromEntries([...voices].flatMap(({ id }) => [[id], [`voice-${id}`]]))
  // What the next creation would begin with needs nothing.
  const { voices: _, removedAppearances, creation, ...rest } = page
  const users = voices.size ? [rest, state.characters, state.materials, around.preferences] : []
  const used = references(users, ids)
  referencesOfTasks(state.tasks, ids, around.naming, used)
  const dropped = [...voices].filter(({ id }) => !used.has(id) && !used.has(`voice-${id}`))
  state.userVoices = state.userVoices
    .filter(voice => !dropped.includes(voice))
    .map(voice => (voices.has(voice) ? { ...voice, removed: true } : voice))
  const media = dropped.flatMap(({ id }) => [id, `voice-${id}`])
  const known = Object.entries(state.referenceVoices ?? {}).filter(([id]) => !media.includes(id))
  state.referenceVoices = Object.fromEntries(known)

  for (const { billingOwner, id: task } of gone.values()) {
    const voice = videoVoiceId(billingOwner, task)
    if (!state.userVoices.some(({ id }) => id === voice))
      garbage.push(join('voices', `${voice}.wav`), join('voices', `${voice}.wav.part.wav`))
  }
  return media
}
