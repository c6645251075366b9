import { existsSync, lstatSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { StoredState } from '../../shared/page-state.ts'
import type { Task } from '../../shared/tasks/task.ts'
import type { EngineState } from '../tasks/state.ts'
import type { Surroundings } from './cleanup-draft.ts'
import type { CleanupPlan } from './cleanup-plan.ts'
import { filesUnder, isRemovable, pathsOf } from './media-folders.ts'
import { references, referencesOfTasks } from './media-references.ts'

// Decides file by file what nothing uses any more. Several media ids may name one file, so files are told by their path.

/** A file as it was when its removal was decided. */
export interface FileRecord {
  path: string
  ino: number
  size: number
  mtimeMs: number
}

/** The media that anything of the user refers to, beside the work on it. */
export const mediaInUse = (state: EngineState, page: StoredState): Set<string> =>
  references([page, state.characters, state.materials, state.avatarReferences, state.userVoices], state.files)

/** Answers the files to remove and the folders to tidy then; the planned state loses what named them. */
export function selectFiles(
  library: string,
  { state, page, garbage, dropped, affected, removed }: CleanupPlan,
  usedBefore: Set<string>,
  { naming }: Pick<Surroundings, 'naming'>,
): { files: FileRecord[]; directories: string[] } {
  const used = usedBesideTasks(state, page)
  for (const id of dropped) used.delete(id)
  const outputs = removed.flatMap(({ outputId }) => (outputId ? `/media/${encodeURIComponent(outputId)}` : []))
  const isStale = (id: string, file: string) =>
    usedBefore.has(id) || (id.startsWith('style-preview-') && mentions(file, outputs))
  const stale = Object.entries(state.files).filter(
    ([id, file]) => !used.has(id) && isStale(id, file) && isRemovable(library, file),
  )

  const ids = (tasks: Task[]) => new Set(tasks.map(({ id }) => id))
  const places = [
    ...garbage.map(path => join(library, path)),
    ...pathsOf(library, ids(removed)),
    ...pathsOf(library, ids(affected), ['outputs']), // of a task that stays, only what it refers to
  ]
  const found = new Set([
    ...places.flatMap(path => filesUnder(library, path)),
    ...stale.map(([, file]) => resolve(file)),
  ])
  // Only what would go now is looked for in the tasks.
  const references = state.avatarReferences ?? {}
  const going = Object.entries(state.files).filter(
    ([id, file]) => !dropped.includes(id) && (id in references || found.has(resolve(file))),
  )
  referencesOfTasks(state.tasks, Object.fromEntries(going), naming, used)
  state.avatarReferences = Object.fromEntries(Object.entries(references).filter(([id]) => used.has(id)))

  const kept = new Set([...used].map(id => resolve(state.files[id]!)))
  const candidates = [...found].filter(path => !kept.has(path))
  const files = candidates.flatMap(path => {
    const now = lstatSync(path, { throwIfNoEntry: false })
    return now && isRemovable(library, path) ? recordOf(path, now) : []
  })
  const gone = new Set(files.map(({ path }) => path))
  state.files = Object.fromEntries(Object.entries(state.files).filter(([, file]) => !gone.has(resolve(file))))
  return { files, directories: [...new Set([...places, ...candidates.map(path => dirname(path))])] }
}

export const recordOf = (path: string, { ino, size, mtimeMs }: Omit<FileRecord, 'path'>): FileRecord => ({
  path,
  ino,
  size,
  mtimeMs,
})

/** Of the page's works only the videos count: the rest tells how they were made. So does the list of what ships. */
function usedBesideTasks(state: EngineState, page: StoredState): Set<string> {
  const { works, removedAppearances, exampleSampleCharacterIds, exampleSampleNames, ...rest } = page
  const videos = works.map(({ outputId, artifacts, url }) => [outputId, artifacts, url])
  const own = { ...rest, voices: undefined }
  return references([own, videos, state.characters, state.materials, state.userVoices], state.files)
}

/** The script of a preview names the videos that it plays. */
function mentions(file: string, addresses: string[]): boolean {
  if (!addresses.length || !existsSync(file)) return false
  const text = readFileSync(file, 'utf8')
  return addresses.some(address => text.includes(address))
}
