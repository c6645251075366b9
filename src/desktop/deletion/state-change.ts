import type { EngineState } from '../tasks/state.ts'

// What a deletion changes in the engine's state, record by record. It is applied to whatever the state has become, so
// that nothing is lost that other work wrote meanwhile.

/** New values by id; null where one goes. */
type Changed<T> = Record<string, T | null>

export type StateChange = ReturnType<typeof difference>

/** Records that both states share count as unchanged without being looked into. */
export function difference(before: EngineState, after: EngineState) {
  const added = (name: Marks) => (after[name] ?? []).filter(id => !before[name]?.includes(id))
  return {
    tasks: changed(byId(before.tasks), byId(after.tasks)),
    characters: changed(byId(before.characters), byId(after.characters)),
    materials: changed(byId(before.materials), byId(after.materials)),
    userVoices: changed(byId(before.userVoices), byId(after.userVoices)),
    files: changed(before.files, after.files),
    referenceVoices: changed(before.referenceVoices, after.referenceVoices),
    avatarReferences: changed(before.avatarReferences, after.avatarReferences),
    removedAppearances: changed(before.removedAppearances, after.removedAppearances),
    detachedReceipts: changed(before.detachedReceipts, after.detachedReceipts),
    deletedCreationIds: added('deletedCreationIds'),
    deletedProjectIds: added('deletedProjectIds'),
    deletedMaterialIds: added('deletedMaterialIds'),
    deletedWorkIds: added('deletedWorkIds'),
  }
}

const MARKS = ['deletedCreationIds', 'deletedProjectIds', 'deletedMaterialIds', 'deletedWorkIds'] as const
type Marks = (typeof MARKS)[number]

const byId = <R extends { id: string }>(records: R[]): Record<string, R> =>
  Object.fromEntries(records.map(record => [record.id, record]))

function changed<T>(before: Record<string, T> = {}, after: Record<string, T> = {}): Changed<T> {
  const ids = Object.keys({ ...before, ...after }).filter(id => before[id] !== after[id])
  return Object.fromEntries(ids.map(id => [id, after[id] ?? null]))
}

export function apply(state: EngineState, change: StateChange): void {
  state.tasks = inList(state.tasks, change.tasks)
  state.characters = inList(state.characters, change.characters)
  state.materials = inList(state.materials, change.materials)
  state.userVoices = inList(state.userVoices, change.userVoices)
  inMap(state.files, change.files)
  inMap((state.referenceVoices ??= {}), change.referenceVoices)
  inMap((state.avatarReferences ??= {}), change.avatarReferences)
  inMap((state.removedAppearances ??= {}), change.removedAppearances)
  inMap((state.detachedReceipts ??= {}), change.detachedReceipts)
  for (const name of MARKS) state[name] = [...new Set([...(state[name] ?? []), ...change[name]])]
}

/** A changed record stays the same object: whoever holds it goes on with it. */
const inList = <R extends { id: string }>(records: R[], change: Changed<R>): R[] =>
  records.flatMap(record => {
    const next = change[record.id]
    if (next === null) return []
    if (next) {
      for (const key of Object.keys(record)) if (!(key in next)) delete record[key as keyof R]
      Object.assign(record, next)
    }
    return record
  })

function inMap<T>(map: Record<string, T>, change: Changed<T>): void {
  for (const [id, next] of Object.entries(change))
    if (next === null) delete map[id]
    else map[id] = next
}
