import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { StoredState } from '../../shared/page-state.ts'
import { replaceFile } from '../base/files.ts'
import { turns } from '../base/turns.ts'
import type { Engine } from '../tasks/engine.ts'
import { reconcile } from './reconcile.ts'

// The page owns its state; this is the copy on disk that survives a lost browser profile.

type Library = Pick<Engine, 'root' | 'state' | 'save'>

const LIMIT = 64 << 20 // ten thousand works take as much

/** Saves and deletions follow each other, so that the last save stays and nothing deleted comes back. */
export const pageStateTurn = turns<Library>()

export const pageStateFile = ({ root }: Pick<Engine, 'root'>) => join(root, 'frontend-state.json')

const hasPageState = (engine: Pick<Engine, 'root'>): boolean => existsSync(pageStateFile(engine))

export const readPageState = async (engine: Pick<Engine, 'root'>): Promise<StoredState | null> =>
  hasPageState(engine) ? JSON.parse(await readFile(pageStateFile(engine), 'utf8')) : null

export const writePageState = (engine: Pick<Engine, 'root'>, state: StoredState): Promise<void> =>
  replaceFile(pageStateFile(engine), JSON.stringify(state))

export function isPageState(value: unknown): value is StoredState {
  const { projects, works } = Object(value) as Partial<StoredState>
  return Array.isArray(projects) && Array.isArray(works)
}

function parse(serialized: unknown, invalid: string): StoredState {
  if (typeof serialized !== 'string' || Buffer.byteLength(serialized) > LIMIT) throw new Error('工程草稿超出大小限制')
  const state: unknown = JSON.parse(serialized)
  if (!isPageState(state)) throw new Error(invalid)
  return state
}

/** Saves what the page sends, less what was deleted since. */
export async function saveFrontendState(engine: Library, serialized: unknown): Promise<true> {
  const state = parse(serialized, '工程状态无效')
  await pageStateTurn(engine, async () => {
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
    if (!hasPageState(engine)) await writePageState(engine, parse(serialized, '工程记录无法读取'))
  })
