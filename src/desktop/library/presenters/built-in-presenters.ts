import { basename } from 'node:path'
import type { PresenterEntry } from '../../../shared/library/catalog.ts'
import type { Character } from '../../../shared/library/library.ts'
import { isIntact, presenterManifest, shipped } from '../../base/resources.ts'
import type { Engine } from '../../tasks/engine.ts'
import { importCharacters } from './presenter-import.ts'

// The presenters that come with the application.

const RECORDS = ['description', 'detection', 'analysis', 'bytes'] as const

function complete(character: Character, entry: PresenterEntry): boolean {
  const missing = RECORDS.filter(field => character[field] === undefined && entry[field] !== undefined)
  for (const field of missing) Object.assign(character, { [field]: structuredClone(entry[field]) })
  return missing.length > 0
}

/**
 * Imports them when a new version ships, and at any time those that have lost their video; `ensure` brings back those that
 * are missing and leaves the others alone.
 */
export async function importPresenters(engine: Engine, { ensure = false } = {}): Promise<void> {
  const { state } = engine
  const before = new Set(state.characters.map(({ id }) => id))
  const { version, characters: entries } = presenterManifest()
  const find = (id: string) => state.characters.find(character => character.id === id)
  const completed = entries.map(entry => before.has(entry.id) && complete(find(entry.id)!, entry))
  if (completed.includes(true)) await engine.save()
  const isDue = ensure || state.sampleCharactersVersion < version
  const wanted = entries.filter(({ id }) => (before.has(id) ? !engine.has(id) : isDue))

  for (const { file, sha256 } of isDue ? entries : wanted) {
    if (file !== basename(file)) throw new Error('内置出镜形象路径无效')
    if (!(await isIntact(shipped('characters', file), sha256).catch(() => false)))
      throw new Error('内置出镜形象文件校验失败，请重新安装')
  }
  await Promise.all(wanted.map(({ file }) => importCharacters(engine, [shipped('characters', file)])))
  if (!isDue) return
  const rank = ({ id }: Character) => (before.has(id) ? -1 : entries.findIndex(entry => entry.id === id))
  state.characters.sort((one, other) => rank(one) - rank(other))
  for (const entry of entries) {
    const character = find(entry.id)
    if (!character) throw new Error('内置出镜形象读取失败，请重新安装')
    if (ensure) delete character.removed // the example project shows them all
    if (ensure && before.has(entry.id)) continue
    Object.assign(character, { name: entry.name, fileName: `${entry.name}.mp4`, voiceId: entry.voiceId })
    complete(character, entry)
  }
  state.sampleCharactersVersion = version
  await engine.save()
}
