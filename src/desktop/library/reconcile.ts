import type { StoredState } from '../../shared/page-state.ts'
import type { EngineState } from '../tasks/state.ts'

// The page keeps its own state and may save a copy from before a deletion. The deletion wins.

/** The presenter that holds the video of an appearance. */
export const presenterOf = ({ id, sourceCharacterId }: { id: string; sourceCharacterId?: string }): string =>
  sourceCharacterId || id

type Tombstones = Pick<
  EngineState,
  'deletedWorkIds' | 'deletedCreationIds' | 'deletedProjectIds' | 'deletedMaterialIds' | 'removedAppearances'
> & { materials: { id: string }[] }

/** Applies the engine's deletion marks to a page state, in place. */
export function reconcile<S extends StoredState>(page: S, engine: Tombstones): S {
  const works = new Set(engine.deletedWorkIds)
  const creations = new Set(engine.deletedCreationIds)
  const projects = new Set(engine.deletedProjectIds)
  const alive = new Set(engine.materials.map(({ id }) => id))
  const materials = new Set(engine.deletedMaterialIds?.filter(id => !alive.has(id)))
  const gone = (creation?: string, project?: string) => creations.has(creation!) || projects.has(project!)

  page.works = page.works.filter(({ id }) => !works.has(id))
  page.creations = (page.creations ?? []).filter(({ id, projectId }) => !gone(id, projectId))
  page.projects = page.projects.filter(({ id }) => !projects.has(id))
  drop(page.creatorDrafts, (id, draft) => gone(id, id) || projects.has(draft.projectId!))
  drop(page.creation, (projectId, { creationId }) => gone(creationId, projectId))
  page.removedAppearances = structuredClone(engine.removedAppearances ?? {})
  for (const assets of Object.values(page.assets ?? {}))
    assets.splice(0, assets.length, ...assets.filter(({ id }) => !materials.has(id)))
  for (const [projectId, people] of Object.entries(page.projectPeople ?? {}))
    page.projectPeople![projectId] = people.filter(id => isVisible(page, id, projectId))
  page.deletedCreationIds = [...new Set([...(page.deletedCreationIds ?? []), ...creations])]
  for (const map of [page.assets, page.drafts, page.projectPeople, page.creation, page.avatarDrafts])
    drop<unknown>(map, id => projects.has(id))
  return page
}

/** Does the project still show at least one appearance of this person? */
function isVisible({ people, removedAppearances }: StoredState, personId: string, projectId: string): boolean {
  const removed = removedAppearances?.[projectId] ?? []
  const appearances = people?.find(({ id }) => id === personId)?.appearances ?? []
  return appearances.some(appearance => !removed.includes(presenterOf(appearance)))
}

function drop<V>(map: Record<string, V> | undefined, unwanted: (key: string, value: V) => boolean): void {
  for (const [key, value] of Object.entries(map ?? {})) if (unwanted(key, value)) delete map![key]
}
