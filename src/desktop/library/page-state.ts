import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../base/files.ts'
import type { Engine } from '../tasks/engine.ts'
import { type PageState, reconcile } from './reconcile.ts'

// The page owns its state; this is the copy on disk that survives a lost browser profile.

const LIMIT = 10 << 20

const pageStateFile = ({ root }: Pick<Engine, 'root'>) => join(root, 'frontend-state.json')

export async function readPageState(engine: Pick<Engine, 'root'>): Promise<PageState | null> {
  const file = pageStateFile(engine)
  return existsSync(file) ? JSON.parse(await readFile(file, 'utf8')) : null
}

function parse(serialized: unknown, invalid: string): PageState {
  if (typeof serialized !== 'string' || Buffer.byteLength(serialized) > LIMIT) throw new Error('工程草稿超出大小限制')
  const state = JSON.parse(serialized) as PageState | null
  if (!Array.isArray(state?.projects) || !Array.isArray(state.works)) throw new Error(invalid)
  return state
}

const turns = new WeakMap<object, Promise<void>>()

/** Saves what the page sends, less what was deleted since. Saves keep their order: the last one stays. */
export async function saveFrontendState(engine: Pick<Engine, 'root' | 'state'>, serialized: unknown): Promise<true> {
  const text = JSON.stringify(reconcile(parse(serialized, '工程状态无效'), engine.state))
  const before = turns.get(engine) ?? Promise.resolve()
  const turn = before.catch(() => {}).then(() => replaceFile(pageStateFile(engine), text))
  turns.set(engine, turn)
  await turn
  return true
}

/** Takes the page's own state as the first one of a new library. */
export async function adoptFirstState(engine: Pick<Engine, 'root'>, serialized: string): Promise<void> {
  const file = pageStateFile(engine)
  if (!existsSync(file)) await replaceFile(file, JSON.stringify(parse(serialized, '工程记录无法读取')))
}
