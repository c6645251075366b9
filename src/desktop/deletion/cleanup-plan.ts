import { join } from 'node:path'
import type { DeletionRequest } from '../../shared/contract.ts'
import type { StoredState } from '../../shared/page-state.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { presenterOf, reconcile } from '../library/reconcile.ts'
import { videoVoiceId } from '../library/voices/own-voices.ts'
import type { EngineState } from '../tasks/state.ts'
import { type Draft, mark, type Surroundings } from './cleanup-draft.ts'
import { targets } from './cleanup-targets.ts'
import { planTasks } from './cleanup-tasks.ts'
import { references } from './media-references.ts'

// Works out what the engine and the page hold after a deletion, and which files may be of no more use.

export interface CleanupPlan extends Pick<Draft, 'state' | 'page' | 'garbage'> {
  affected: Task[]
  removed: Task[]
}

export function planCleanup(
  before: EngineState,
  page: StoredState,
  request: DeletionRequest,
  around: Surroundings,
): CleanupPlan {
  const draft: Draft = {
    request,
    around,
    titles: { ...page.creatorDrafts },
    state: { ...before },
    page,
    holders: new Set(),
    resources: new Set(),
    people: new Set(),
    presenters: new Set(),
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

  const { affected, removed } = planTasks(draft, shown)
  dropPresenters(draft, shown)
  dropVoices(draft, removed)
  return { state, page, garbage, affected, removed }
}

function unshared(task: Task): Task {
  const { detachedShared, ...rest } = task
  return detachedShared ? rest : task
}

function dropPresenters({ state, presenters }: Draft, shown: Set<string>): void {
  const used = new Set(state.tasks.filter(task => !task.artifactOnly).map(({ payload }) => payload.characterId))
  state.characters = state.characters.filter(({ id }) => !presenters.has(id) || shown.has(id) || used.has(id))
}

/** The voice of a digital person that nobody saved goes with it, unless something speaks with it. */
function dropVoices({ state, page, around, garbage }: Draft, removed: Task[]): void {
  const gone = new Map(removed.filter(task => task.operation === 'avatar-video').map(task => [task.id, task]))
  if (!gone.size) return
  const ids = Object.fromEntries(state.userVoices.flatMap(({ id }) => [[id], [`voice-${id}`]]))
  const { voices: _, removedAppearances, ...rest } = page as StoredState & { voices?: unknown }
  const used = references([rest, state.tasks, state.characters, state.materials, around.preferences], ids)
  const stays = ({ id, owner, avatarTaskId, avatarSaved }: EngineState['userVoices'][number]) => {
    const task = gone.get(avatarTaskId!)
    const foreign = around.account && owner !== around.account.userId
    return !task || avatarSaved || task.savedCharacterId || foreign || used.has(id) || used.has(`voice-${id}`)
  }
  const dropped = state.userVoices.filter(voice => !stays(voice)).map(({ id }) => id)
  state.userVoices = state.userVoices.filter(({ id }) => !dropped.includes(id))
  const known = Object.entries(state.referenceVoices ?? {}).filter(([id]) => !dropped.includes(id))
  state.referenceVoices = Object.fromEntries(known)

  for (const task of gone.values()) {
    const voice = videoVoiceId(task.billingOwner, task.id)
    if (!task.savedCharacterId && !state.userVoices.some(({ id }) => id === voice))
      garbage.push(join('voices', `${voice}.wav`), join('voices', `${voice}.wav.part.wav`))
  }
}
