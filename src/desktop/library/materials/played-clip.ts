import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Material } from '../../../shared/library/library.ts'
import { rename, rm } from '../../base/files.ts'
import type { Engine } from '../../tasks/engine.ts'
import { readFootage, writePlain } from '../presenters/presenter-video.ts'

const known = new WeakMap<Material, Promise<string>>()

/** What the page plays of a clip: its file, or a small copy that is made when it is first asked for. */
export function playedClip(engine: Engine, clip: Material): Promise<string> {
  const file = known.get(clip) ?? find(engine, clip)
  known.set(clip, file)
  file.catch(() => known.delete(clip))
  return file
}

async function find(engine: Engine, clip: Material): Promise<string> {
  const { state } = engine
  const made = state.files[clip.copyId ?? '']
  if (made && existsSync(made)) return made
  const file = engine.file(clip.videoId)
  const { isPlain, picture } = await readFootage(file)
  if (isPlain || !picture) return file

  const copyId = `${clip.id}-copy`
  const copy = join(dirname(file), `${copyId}.mp4`)
  const part = join(dirname(file), `${copyId}.part.mp4`)
  try {
    await writePlain(file, picture, part, { small: true })
    if (!state.materials.includes(clip)) throw new Error('素材已移除')
    await rename(part, copy)
  } finally {
    await rm(part, { force: true })
  }
  engine.register(copyId, copy)
  clip.copyId = copyId
  await engine.save()
  return copy
}
