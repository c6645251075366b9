import { randomUUID } from 'node:crypto'
import { dirname, join } from 'node:path'
import type { Character } from '../../shared/library/library.ts'
import { rename, rm } from '../base/files.ts'
import type { Engine } from '../tasks/engine.ts'
import { playedClip } from './materials/played-clip.ts'
import { POSTER_VERSION, renderPoster } from './presenters/character-posters.ts'

/**
 * The file that the page is given for a media id. Old posters of presenters are made anew when first asked for, and clips
 * that no page can play are given as a copy.
 */
export async function mediaFile(engine: Engine, id: string): Promise<string> {
  const clip = engine.state.materials.find(({ videoId, kind }) => videoId === id && kind === '视频')
  if (clip) return playedClip(engine, clip)
  const character = engine.state.characters.find(({ posterId }) => posterId === id)
  if (character && (character.posterVersion !== POSTER_VERSION || !engine.has(id)))
    await renewPoster(engine, character).catch(() => {}) // the old one is still a poster
  return engine.file(id)
}

const renewals = new WeakMap<Character, Promise<void>>()

/** However many ask for it, a poster is made once. */
function renewPoster(engine: Engine, character: Character): Promise<void> {
  const renewal = renewals.get(character) ?? renew(engine, character).finally(() => renewals.delete(character))
  renewals.set(character, renewal)
  return renewal
}

async function renew(engine: Engine, character: Character): Promise<void> {
  const { state } = engine
  const video = engine.file(character.videoId)
  const poster = state.files[character.posterId] ?? join(dirname(video), `${character.id}.jpg`)
  const part = join(dirname(poster), `${character.id}-hd-${randomUUID()}.jpg`)
  try {
    await renderPoster(video, part)
    if (!state.characters.includes(character) || state.files[character.videoId] !== video)
      throw new Error('出镜形象已变化')
    await rename(part, poster)
    engine.register(character.posterId, poster)
    character.posterVersion = POSTER_VERSION
    await engine.save()
  } finally {
    await rm(part, { force: true })
  }
}
