import { existsSync, readFileSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Catalog, PresenterManifest, SoundEffectEntry, VoiceReferences } from '../../shared/library/catalog.ts'
import { hash } from './digest.ts'

/** The folder of shipped files lies beside or above the code, whether that runs from source or from a bundle. */
function find(folder: string): string {
  const here = join(folder, 'resources')
  if (existsSync(join(here, 'catalog.json'))) return here
  if (dirname(folder) === folder) throw new Error('内置资源未安装，请重新安装完整版本')
  return find(dirname(folder))
}
const folder = process.env.LANYIN_RESOURCES ?? find(dirname(fileURLToPath(import.meta.url)))

/** The path of a shipped file, such as `shipped('bgm', 'sunrise.mp3')`. */
export const shipped = (...path: string[]): string => join(folder, ...path)

const read = <T>(...path: string[]): T => JSON.parse(readFileSync(shipped(...path), 'utf8')) as T

export const catalog = () => read<Catalog>('catalog.json')
export const voiceReferences = () => read<VoiceReferences>('voice-references', 'manifest.json')
export const soundEffects = () => read<SoundEffectEntry[]>('sfx', 'catalog.json')
export const presenterManifest = () => read<PresenterManifest>('characters', 'manifest.json')

const seen = new Map<string, { state: string; sha256: string }>()

/** Is a file as it was made? One that hasn't changed since the last look isn't read again. */
export async function isIntact(file: string, sha256: string, bytes?: number): Promise<boolean> {
  const { size, mtimeMs } = await stat(file)
  if (bytes !== undefined && size !== bytes) return false
  const state = `${size} ${mtimeMs}`
  let known = seen.get(file)
  if (known?.state !== state) {
    known = { state, sha256: hash(await readFile(file)) }
    seen.set(file, known)
  }
  return known.sha256 === sha256
}
