import { existsSync } from 'node:fs'
import { setAside, setAsideUnless } from '../base/json-file.ts'
import { isInterrupted, isJournal, journalFile, resumeCleanup } from '../deletion/cleanup-journal.ts'
import { closePageState, isPageState, pageStateFile, pageStateJournal, readPageState } from '../library/page-state.ts'
import { openPreferences } from '../library/preferences.ts'
import { Engine, type EngineOptions } from '../tasks/engine.ts'

export interface LibraryOptions extends EngineOptions {
  /** Is told where a damaged file is kept that the application can do without. */
  onDamaged?(kept: string): void
  /** Is told when the records have gone, and the user's media are left without them. */
  onLost?(): void
}

/** Opens the user's library. A deletion that the last process left unfinished is finished before anything else. */
export async function openLibrary(root: string, { onDamaged, onLost, ...options }: LibraryOptions): Promise<Engine> {
  const engine = new Engine(root, options)
  if (engine.isNew && existsSync(pageStateFile(engine))) onLost?.()
  const damaged = [...(await mendPageState(engine)), setAsideUnless(journalFile(engine), isJournal)]
  for (const kept of damaged) if (kept) onDamaged?.(kept)
  engine.libraryPreferences = openPreferences(root)
  engine.pageState = () => readPageState(engine)
  await resumeCleanup(engine)
  return engine
}

/** Leaves everything in its document. A deletion that was cut off has to find the page's state as it is. */
export async function closeLibrary(engine: Engine): Promise<void> {
  await engine.close()
  let isCutOff = false
  try {
    isCutOff = isInterrupted(engine)
  } catch {} // a damaged journal says nothing: the next start puts it aside
  if (!isCutOff) await closePageState(engine)
}

/** The page keeps a copy of its own state: what can't be read is put aside, the document or only its journal. */
async function mendPageState(engine: Engine): Promise<(string | undefined)[]> {
  const isReadable = () =>
    readPageState(engine).then(
      () => true,
      () => false,
    )
  if (await isReadable()) return []
  const page = setAsideUnless(pageStateFile(engine), isPageState)
  return (await isReadable()) ? [page] : [page, setAside(pageStateJournal(engine))]
}
