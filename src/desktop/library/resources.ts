import type { CatalogVoice, ShippedFile } from '../../shared/library/catalog.ts'
import { fonts, presets } from '../../shared/video/subtitle-styles.ts'
import { catalog, isIntact, shipped, soundEffects, voiceReferences } from '../base/resources.ts'
import { resource } from '../narration/speech/voices.ts'
import type { Engine } from '../tasks/engine.ts'
import { materials } from './materials/material-analysis.ts'
import { characters } from './presenters/presenter-import.ts'
import { taskList } from './task-lists.ts'
import { voices } from './voices/own-voices.ts'

// All that the page's library shows: what ships with the application, then what the user has. Shipped files get their
// media ids anew at every call, so nothing of this has to be saved.

/** Everything but what can be heard. */
export function ownResources(engine: Engine, since?: number) {
  const { library } = engine.libraryPreferences!.get()
  const { tasks, at: tasksAt, gone } = taskList(engine, since)
  return {
    materials: materials(engine),
    characters: characters(engine),
    library,
    captions: [...presets, ...library.captionTemplates],
    fonts,
    tasks,
    tasksAt,
    gone,
  }
}

/** All that can be heard. What ships is checked on the disk. */
export async function sounds(engine: Engine) {
  const own = materials(engine).filter(({ kind }) => kind === '音频')
  return {
    soundEffects: await shippedSounds(engine),
    voices: [...(await shippedVoices(engine)), ...voices(engine)],
    music: [...(await shippedMusic(engine)), ...own],
  }
}

async function shippedVoices(engine: Engine): Promise<(CatalogVoice & { url: string })[]> {
  const recordings = voiceReferences().voices
  const listed = catalog().voices.map(async voice => {
    if (voice.referenceFile) return resource(engine, voice)
    const recording = recordings.find(({ id }) => id === voice.id)
    const url =
      recording && (await register(engine, `voice-${voice.id}`, 'voice-references', recording, '内置音色资源校验失败'))
    return { ...voice, url: url ?? '' }
  })
  return (await Promise.all(listed)).toSorted(
    (one, other) => Number(!!other.referencePreset) - Number(!!one.referencePreset),
  )
}

const shippedMusic = (engine: Engine) =>
  Promise.all(
    catalog().music.map(async piece => ({
      ...piece,
      url: await register(
        engine,
        `bgm-${piece.id}`,
        'bgm',
        { ...piece, file: `${piece.id}.mp3` },
        '内置音乐资源校验失败',
      ),
      kind: '音频' as const,
      category: '预置配乐',
    })),
  )

const shippedSounds = (engine: Engine) =>
  Promise.all(
    soundEffects().map(async sound => ({
      ...sound,
      url: await register(engine, sound.id, 'sfx', sound, '内置音效资源校验失败'),
    })),
  )

/** The address of a shipped file that is still as it was made. */
async function register(
  engine: Engine,
  id: string,
  folder: string,
  { file, bytes, sha256 }: ShippedFile,
  damaged: string,
): Promise<string> {
  const path = shipped(folder, file)
  if (!(await isIntact(path, sha256, bytes).catch(() => false))) throw new Error(damaged)
  return engine.register(id, path)
}
