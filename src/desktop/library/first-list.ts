import type { FirstList } from '../../shared/page-state.ts'
import { creationOf } from '../../shared/tasks/links.ts'
import type { Engine } from '../tasks/engine.ts'
import { readPageState } from './page-state.ts'
import { characters } from './presenters/presenter-import.ts'
import { tasksInBrief } from './task-lists.ts'

/** More than any window shows. */
const ROWS = 40

/** What the page shows first, so that a start doesn't wait for years of work. There is nothing before there is a page state. */
export async function firstList(engine: Engine, wanted?: string): Promise<FirstList | null> {
  const state = await readPageState(engine)
  if (!state?.creations?.length) return null
  const newestFirst = state.creations.toSorted((one, other) => other.updatedAt - one.updatedAt)
  const projectId = wanted ?? newestFirst[0]!.projectId
  const creations = newestFirst.filter(creation => creation.projectId === projectId).slice(0, ROWS)
  const shown = new Set(creations.map(({ id }) => id))
  const isShown = (creation = '') => shown.has(creation)
  return {
    projectId,
    frontendState: {
      ...state,
      creations,
      creatorDrafts: Object.fromEntries(Object.entries(state.creatorDrafts ?? {}).filter(([id]) => isShown(id))),
      works: state.works.filter(({ creationId }) => isShown(creationId)),
    },
    tasks: tasksInBrief(
      engine,
      ({ operation, payload }) => isShown(creationOf(payload)) || operation === 'autopilot-batch',
    ),
    characters: characters(engine),
  }
}
