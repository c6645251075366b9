import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Task } from '../../shared/tasks/task.ts'
import { command, ffmpeg } from '../base/media.ts'
import type { Engine } from '../tasks/engine.ts'
import { assets } from './artwork/images.ts'
import { animationLibrary, posterFont } from './composition/document.ts'
import { compositionHTML } from './composition/render-composition.ts'
import { usable } from './materials.ts'
import { presenterHead } from './presenter-head.ts'
import { ArtworkFailure } from './run-renderer.ts'
import { register, stage } from './sound-effects.ts'
import { captionPresets } from './sources.ts'
import { stageFile } from './stage-file.ts'

interface Sources {
  talk: Task<'talk'>
  speech: Task<'speech'>
  duration: number
}

/** Puts everything a render needs into its folder, under the names that the document uses. */
export async function stageRender(
  engine: Engine,
  task: Task<'render'>,
  folder: string,
  { talk, speech, duration }: Sources,
): Promise<void> {
  const { payload } = task
  const plan = task.plan!
  const place = (name: string) => join(folder, name)
  await writeFile(place('plan.json'), JSON.stringify(plan, null, 2))
  await stageFile(engine.file(talk.outputId), place('main.mp4'))
  await stageFile(engine.file(speech.outputId), place('voice.wav'))
  for (const { file, name } of [animationLibrary, posterFont]) await stageFile(file, place(name))
  if (payload.musicId) await loopMusic(engine.file(musicFileId(payload.musicId)), duration, place('music.mp3'))
  for (const [i, { materialId, kind }] of plan.inserts.entries())
    await stageFile(engine.file(materialId), place(`insert-${i}.${kind === 'image' ? 'png' : 'mp4'}`))
  await register(engine)
  await stage(engine, plan, folder)
  const { assetIds = [] } = plan.generatedArtwork ?? {}
  const materials = usable(engine, payload.materials, payload.projectId)
  const generatedAssets = await assets(engine, assetIds, materials, place('artwork-assets')).catch(cause => {
    throw new ArtworkFailure((cause as Error).message, { cause })
  })
  const html = await compositionHTML({
    plan: { ...plan, generatedAssets, omitSubtitles: payload.subtitleMode === 'overlay' },
    width: payload.outputFrame.width,
    height: payload.outputFrame.height,
    preset: captionPresets(engine).find(({ id }) => id === payload.subtitlePreset),
    musicVolume: musicFactor(payload),
    head: await presenterHead(engine, talk),
  })
  await writeFile(place('index.html'), html)
}

/** Music of the project stands under its own id, shipped music under a prefix. */
export const musicFileId = (musicId: string): string => (musicId.startsWith('material-') ? musicId : `bgm-${musicId}`)

export const musicFactor = ({ musicId, volume }: { musicId: string; volume: number }): number =>
  musicId ? Math.min(0.5, Math.max(0, volume / 100)) : 0

async function loopMusic(source: string, duration: number, target: string): Promise<void> {
  const length = ['-t', String(duration), '-c:a', 'libmp3lame']
  await command(ffmpeg, ['-y', '-v', 'error', '-stream_loop', '-1', '-i', source, ...length, target])
}
