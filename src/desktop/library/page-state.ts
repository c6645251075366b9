import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { changed, DocumentChanges } from '../../shared/document-changes.ts'
import type { StoredState } from '../../shared/page-state.ts'
import { replaceFile } from '../base/files.ts'
import { JournaledFile } from '../base/journaled-file.ts'
import { turns } from '../base/turns.ts'
import type { Engine } from '../tasks/engine.ts'
import { reconcile } from './reconcile.ts'

// The page owns its state; this is the copy that survives a lost browser profile. It is kept in memory, for many ask for it,
// and on the disk: a save adds to the journal what has changed.

type Root = Pick<Engine, 'root'>
type Library = Pick<Engine, 'root' | 'state' | 'save'>

interface Kept {
  file: JournaledFile
  /** As the disk has it. */
  state: StoredState
  /** What counts instead until the next save. */
  taken?: StoredState
  /** Tells what the disk doesn't have yet; from the first save on. */
  saved?: DocumentChanges
}

const kept = new WeakMap<Root, Kept>()

/** Saves and deletions follow each other, so that the last save stays and nothing deleted comes back. */
export const pageStateTurn = turns<Root>()

export const pageStateFile = ({ root }: Root) => join(root, 'frontend-state.json')

export const pageStateJournal = (engine: Root) => new JournaledFile(pageStateFile(engine)).journal

/** Another one whenever the state has been saved. */
export const pageStateStamp = (engine: Root): string => open(engine)?.file.stamp ?? ''

function open(engine: Root): Kept | undefined {
  const known = kept.get(engine)
  if (known || !existsSync(pageStateFile(engine))) return known
  const file = new JournaledFile(pageStateFile(engine))
  const { document, changes } = file.read()
  const state: StoredState = changed(JSON.parse(document.toString()), changes)
  if (!isPageState(state)) throw new Error('no page state')
  const opened = { file, state }
  kept.set(engine, opened)
  return opened
}

function current(engine: Root): StoredState | undefined {
  const known = open(engine)
  return known?.taken ?? known?.state
}

/** The state as it was last saved; whoever wants another one changes a copy. */
export const readPageState = async (engine: Root): Promise<StoredState | null> => current(engine) ?? null

/** Lets another state count before the disk has it. Whatever is saved next brings its changes along. */
export function takePageState(engine: Root, state: StoredState): void {
  const known = open(engine)
  if (known) known.taken = state
}

export async function writePageState(engine: Root, state: StoredState): Promise<void> {
  const known = open(engine)
  if (!known) return replaceFile(pageStateFile(engine), JSON.stringify(state))
  const { file, saved = new DocumentChanges() } = known
  if (!known.saved) saved.look(known.state).arrived()
  const { changes, arrived } = saved.look(state)
  if (changes.length) await file.add(changes.map(change => JSON.stringify(change)))
  arrived()
  kept.set(engine, { file, saved, state: changed(known.state, changes) })
  if (file.isLong) await file.renew([Buffer.from(JSON.stringify(state))])
}

/** Puts everything into the one file, for whoever reads it while the application doesn't run. */
export const closePageState = (engine: Root): Promise<void> =>
  pageStateTurn(engine, async () => {
    const { file, state } = open(engine) ?? {}
    if (file?.isChanged) await file.renew([Buffer.from(JSON.stringify(state))])
  })

export function isPageState(value: unknown): value is StoredState {
  const { projects, works } = Object(value) as Partial<StoredState>
  return Array.isArray(projects) && Array.isArray(works)
}

function proven(state: unknown, invalid: string): StoredState {
  if (!isPageState(state)) throw new Error(invalid)
  return state
}

/** Saves what the page sends, its state or what has changed in that, less what was deleted since. */
export async function saveFrontendState(engine: Library, serialized: string): Promise<true> {
  const sent: unknown = JSON.parse(serialized)
  await pageStateTurn(engine, async () => {
    const state = proven(Array.isArray(sent) ? changed(current(engine) ?? {}, sent) : sent, '工程状态无效')
    await takeBack(engine, state)
    await writePageState(engine, reconcile(state, engine.state))
  })
  return true
}

/** A work that is being saved now is wanted, though it was deleted before: its creation can still save it. */
async function takeBack({ state, save }: Library, { works }: StoredState): Promise<void> {
  const wanted = new Set(works.filter(({ saveState }) => saveState === 'pending').map(({ id }) => id))
  if (!state.deletedWorkIds?.some(id => wanted.has(id))) return
  state.deletedWorkIds = state.deletedWorkIds.filter(id => !wanted.has(id))
  await save()
}

/** Takes the page's own state as the first one of a new library. */
export const adoptFirstState = (engine: Library, serialized: string): Promise<void> =>
  pageStateTurn(engine, async () => {
    if (!open(engine)) await writePageState(engine, proven(JSON.parse(serialized), '工程记录无法读取'))
  })
