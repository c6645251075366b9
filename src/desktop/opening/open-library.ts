import { resumeCleanup } from '../deletion/cleanup-journal.ts'
import { readPageState } from '../library/page-state.ts'
import { preferences } from '../library/preferences.ts'
import { Engine, type EngineOptions } from '../tasks/engine.ts'

/** Opens the user's library. A deletion that the last process left unfinished is finished before anything else. */
export async function openLibrary(root: string, options: EngineOptions): Promise<Engine> {
  const engine = new Engine(root, options)
  engine.libraryPreferences = preferences(root)
  engine.pageState = () => readPageState(engine)
  await resumeCleanup(engine)
  return engine
}
