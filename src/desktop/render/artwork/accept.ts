import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Artwork, PreflightReport } from '../../../shared/video/generated-artwork.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import type { Engine } from '../../tasks/engine.ts'
import { animationLibrary, posterFont } from '../composition/document.ts'
import { compositionHTML } from '../composition/render-composition.ts'
import { stageFile } from '../stage-file.ts'
import { parseContent, validate } from './candidate.ts'
import { assets } from './images.ts'
import { preflight, type Span } from './preflight.ts'
import type { Narration } from './prompts/design.ts'
import { drawnOf } from './zones.ts'

export interface Trial extends Omit<Narration, 'script'> {
  plan: RenderPlan
  /** The task, and the scene when it is for one only. */
  path: [taskId: string, sceneId?: string]
  range?: Span
  isLast?: boolean
}

/** Takes a candidate through every check; what comes back may be played in a video. */
export async function acceptCandidate(
  engine: Engine,
  content: string,
  { plan, path: [taskId, sceneId], range, isLast, width, height, materials }: Trial,
): Promise<{ artwork: Artwork; report: PreflightReport }> {
  if ([taskId, sceneId ?? taskId].some(name => !/^[\w-]{1,120}$/.test(name))) throw new Error('场景路径无效')
  const folder = join(engine.root, 'artwork', taskId, ...(sceneId ? ['scenes', sceneId] : []))
  const artwork = validate(parseContent(content), materials)
  await mkdir(folder, { recursive: true })
  const generatedAssets = await assets(engine, artwork.assetIds, materials, join(folder, 'assets'))
  const tried = { ...plan, generatedArtwork: artwork, generatedAssets, omitSubtitles: true }
  const file = join(folder, 'index.html')
  for (const { file, name } of [animationLibrary, posterFont]) await stageFile(file, join(folder, name))
  await writeFile(file, await compositionHTML({ plan: tried, width, height }))
  const { duration, scenes } = plan
  const forgotten = materials.filter(({ id, kind }) => kind === '图片' && !artwork.assetIds.includes(id))
  const windows = drawnOf(scenes).map(scene => {
    return { ...scene, forgets: forgotten.find(({ id }) => id === scene.materialId)?.id }
  })
  const report = await preflight({ file, width, height, duration, windows, range, isLast })
  return { artwork: { ...artwork, validated: true }, report }
}
