import type { SubtitleStyle } from '../video/subtitle-types.ts'

export interface CaptionTemplate extends SubtitleStyle {
  id: string
  name: string
}

export interface LibrarySettings {
  favoriteVoices: string[]
  defaultVoice: string
  captionTemplates: CaptionTemplate[]
}

export interface Preferences {
  mode: 'cloud' | 'local'
  library: LibrarySettings
  storage: { root: string }
  creation: { resolution: string }
}

export interface PreferencesStore {
  get(): Preferences
  save(mode: unknown): Preferences
  saveLibrary(value: unknown): Preferences
  saveStorage(value: unknown): Preferences
  saveCreation(value: unknown): Preferences
}
