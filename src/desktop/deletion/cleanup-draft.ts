import type { DeletionRequest } from '../../shared/contract.ts'
import type { LibrarySettings } from '../../shared/library/preferences.ts'
import type { StoredState } from '../../shared/page-state.ts'
import type { Engine } from '../tasks/engine.ts'
import type { EngineState } from '../tasks/state.ts'

/** What decides beside the two states. */
export interface Surroundings {
  /** The signed-in account; undefined where there are no accounts. */
  account?: { userId?: string }
  isRunning(key: string): boolean
  builtInVoices: string[]
  preferences?: LibrarySettings
  /** Finds tasks at rest by words in them (`Engine.naming`). */
  naming: Engine['naming']
  /** Nobody asked for this deletion: it finishes an earlier one. */
  background?: boolean
}

/** A deletion as it is worked out. Lists and records of `state` are replaced, never changed; the page is changed. */
export interface Draft {
  readonly request: DeletionRequest
  readonly around: Surroundings
  readonly titles: Readonly<NonNullable<StoredState['creatorDrafts']>>
  state: EngineState
  page: StoredState
  /** Creations, or projects, whose tasks go. */
  holders: Set<string>
  /** Materials and presenters that are taken away. */
  resources: Set<string>
  /** Persons that go unless another project shows them. */
  people: Set<string>
  /** Presenters that go unless something still uses them. */
  presenters: Set<string>
  /** Tasks that belong to what is removed. */
  owned: Set<string>
  /** Files and folders of the library to look through for files of no more use. */
  garbage: string[]
}

/** Adds to one of the lists that tell what was deleted. */
export function mark(
  state: EngineState,
  list: 'deletedCreationIds' | 'deletedProjectIds' | 'deletedMaterialIds' | 'deletedWorkIds',
  ids: Iterable<string>,
): void {
  state[list] = [...new Set([...(state[list] ?? []), ...ids])]
}
