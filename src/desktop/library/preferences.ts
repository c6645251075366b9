import { copyFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { validResolution } from '../../shared/creation/output-format.ts'
import type {
  CaptionTemplate,
  LibrarySettings,
  Preferences,
  PreferencesStore,
} from '../../shared/library/preferences.ts'
import { subtitleStyle } from '../../shared/video/subtitle-styles.ts'
import { replaceFileSync } from '../base/files.ts'

// A small settings file per data folder: the library's own, and that of publishing.

/** How each part is checked, whether it comes from the file or from the page. */
const checks: { [P in keyof Preferences]: (value: unknown) => Preferences[P] } = {
  mode(value) {
    if (value !== 'cloud' && value !== 'local') throw new Error('制作方式无效')
    return value
  },
  library: librarySettings,
  storage(value) {
    const { root } = (value ?? {}) as { root?: unknown }
    if (typeof root !== 'string' || !isAbsolute(root)) throw new Error('存储目录无效')
    return { root: resolve(root) }
  },
  creation(value) {
    const { resolution, ...rest } = (value ?? {}) as { resolution?: unknown }
    if (!validResolution(resolution) || Object.keys(rest).length) throw new Error('新创作默认分辨率无效')
    return { resolution: resolution as string }
  },
}

function librarySettings(value: unknown): LibrarySettings {
  const { favoriteVoices, defaultVoice, captionTemplates } = (value ?? {}) as Record<string, unknown>
  const short = (text: unknown): text is string => typeof text === 'string' && text.length <= 80
  if (
    !Array.isArray(favoriteVoices) ||
    favoriteVoices.length > 500 ||
    !favoriteVoices.every(short) ||
    !short(defaultVoice) ||
    !Array.isArray(captionTemplates) ||
    captionTemplates.length > 50
  )
    throw new Error('声音与字幕模板设置无效')
  const templates = captionTemplates.map(captionTemplate)
  if (new Set(templates.map(({ id }) => id)).size < templates.length) throw new Error('字幕模板重复')
  return { favoriteVoices: [...new Set(favoriteVoices)], defaultVoice, captionTemplates: templates }
}

function captionTemplate(value: unknown): CaptionTemplate {
  const { id, name, ...style } = (value ?? {}) as Record<string, unknown>
  if (typeof id !== 'string' || !/^custom-[a-z0-9-]+$/.test(id)) throw new Error('字幕模板名称无效')
  if (typeof name !== 'string' || !name.trim() || name.length > 40) throw new Error('字幕模板名称无效')
  return { ...subtitleStyle(style), id, name: name.trim() }
}

/** What can be kept of settings in which some template is damaged. */
function withoutBadTemplates(settings: LibrarySettings): LibrarySettings | undefined {
  try {
    const good = new Map<string, CaptionTemplate>()
    for (const template of settings.captionTemplates)
      try {
        const { id } = captionTemplate(template)
        if (!good.has(id)) good.set(id, template)
      } catch {} // this one goes
    return librarySettings({ ...settings, captionTemplates: [...good.values()] })
  } catch {
    return undefined
  }
}

export function openPreferences(folder: string): PreferencesStore {
  const file = join(folder, 'preferences.json')
  let held = read(file)
  const get = () => ({ ...held, storage: { ...held.storage }, creation: { ...held.creation } })
  const save =
    <P extends keyof Preferences>(part: P) =>
    (value: unknown): Preferences => {
      const next = { ...held, [part]: checks[part](value) }
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      replaceFileSync(file, JSON.stringify(next))
      held = next
      return get()
    }
  return {
    get,
    save: save('mode'),
    saveLibrary: save('library'),
    saveStorage: save('storage'),
    saveCreation: save('creation'),
  }
}

/** Each part stands or falls by itself, and a damaged file is kept aside, because the next save replaces it. */
function read(file: string): Preferences {
  const found: Preferences = {
    mode: 'cloud',
    library: { favoriteVoices: [], defaultVoice: '', captionTemplates: [] },
    storage: { root: '' },
    creation: { resolution: '1080p' },
  }
  if (!existsSync(file)) return found
  let damaged = false
  try {
    const stored = JSON.parse(readFileSync(file, 'utf8'))
    const take = <P extends keyof Preferences>(part: P) => {
      if (stored[part] === undefined || (part === 'storage' && !stored.storage?.root)) return
      const value = part === 'creation' ? { resolution: stored.creation?.resolution } : stored[part]
      try {
        found[part] = checks[part](value)
      } catch {
        damaged = true
        if (part === 'library') found.library = withoutBadTemplates(value) ?? found.library
      }
    }
    for (const part of Object.keys(checks) as (keyof Preferences)[]) take(part)
  } catch {
    damaged = true
  }
  if (damaged) copyFileSync(file, `${file}.damaged`)
  return found
}
