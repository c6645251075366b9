import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { creationOf } from '../../../shared/tasks/links.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { motionIsGenerated } from '../../../shared/video/generated-motion.ts'
import {
  type OptionPreviewRequest,
  planForms,
  type RenderConfig,
  type StylePreview,
} from '../../../shared/video/render-config.ts'
import { visualElementGroups } from '../../../shared/video/visual-elements.ts'
import { hash } from '../../base/digest.ts'
import { replaceFile } from '../../base/files.ts'
import type { Engine } from '../../tasks/engine.ts'
import { compose, preparePackaging } from '../compose.ts'
import { animationLibrary, posterFont } from '../composition/document.ts'
import { usable } from '../materials.ts'
import { derive } from '../planning/plan-operations.ts'
import { presenterHead } from '../presenter-head.ts'
import { captionPresets, findSpeech, presentPlan } from '../sources.ts'
import { musicFactor, musicFileId } from '../staging.ts'
import { pacedSample, type Sample, withOption } from './option-sample.ts'
import { beginning, externalizePreviewScripts, PREVIEW_SECONDS, previewHTML } from './style-preview.ts'

// Live previews of a whole style, and of what a single option does to the user's own talk.

const talkSources = (engine: Engine, talk: Task<'talk'>): Record<string, string> => ({
  'main.mp4': engine.url(talk.outputId!),
  'voice.wav': engine.url(findSpeech(engine, talk).outputId!),
  [animationLibrary.name]: animationLibrary.url,
  [posterFont.name]: posterFont.url,
})

/** Moves a document's scripts into files that the page may load, noted on the task that they go away with. */
async function externalized(engine: Engine, owner: Task<'render'> | Task<'talk'>, html: string): Promise<string> {
  const folder = join(engine.root, 'previews')
  const scripts = new Map<string, string>()
  const text = externalizePreviewScripts(html, script => {
    const id = `style-preview-${hash(script)}`
    scripts.set(id, script)
    return engine.register(id, join(folder, `${id}.js`))
  })
  await mkdir(folder, { recursive: true })
  for (const [id, script] of scripts)
    if (!existsSync(join(folder, `${id}.js`))) await replaceFile(join(folder, `${id}.js`), script)
  owner.previewScriptIds = [...new Set([...(owner.previewScriptIds ?? []), ...scripts.keys()])]
  await engine.save()
  return text
}

export async function previewStyle(engine: Engine, config: RenderConfig): Promise<StylePreview> {
  const result = await preparePackaging(engine, withUsablePlan(engine, config))
  const task = engine.find('render', result.id)!
  const talk = engine.find('talk', config.mainId)!
  if (task.plan!.generatedArtwork) return previewClip(engine, task, talk)
  const { payload } = task
  const plan = presentPlan(engine, task)
  const sources = talkSources(engine, talk)
  for (const [i, { materialId, kind }] of plan.inserts.entries())
    sources[`insert-${i}.${kind === 'image' ? 'png' : 'mp4'}`] = engine.url(materialId)
  for (const [i, { id }] of plan.soundEffects!.entries()) sources[`effect-${i}.mp3`] = engine.url(id)
  if (payload.musicId) sources['music.mp3'] = engine.url(musicFileId(payload.musicId))
  const head = await presenterHead(engine, talk)
  const width = 432
  const height = Math.round((width * payload.outputFrame.height) / payload.outputFrame.width)
  const preset = captionPresets(engine).find(({ id }) => id === payload.subtitlePreset)
  const html = await previewHTML({ plan, width, height, preset, musicVolume: musicFactor(payload), sources, head })
  const duration = Math.min(PREVIEW_SECONDS, plan.duration)
  return { id: task.id, html: await externalized(engine, task, html), plan, duration, width, height }
}

/** Artwork is drawn frame by frame, so its preview is a video: rendered once for each plan. */
async function previewClip(engine: Engine, planned: Task<'render'>, talk: Task<'talk'>): Promise<StylePreview> {
  const { id } = planned
  const plan = planned.plan!
  const duration = Math.min(PREVIEW_SECONDS, plan.duration)
  const task = await derive(engine, planned, {
    previewSeconds: duration,
    revision: `generated-preview-${id}`,
    subtitleMode: 'burned', // nobody draws them over a preview
  })
  if (!task.plan) {
    task.plan = structuredClone(beginning(plan, duration))
    await engine.save()
  }
  const clip = await compose(engine, {
    ...task.payload,
    materials: task.payload.requestedMaterials,
    planId: task.id,
    previewSeconds: duration,
  })
  const { width, height } = clip.width ? clip : talk.media!
  return { id, plan, url: clip.url, duration: clip.duration ?? duration, width, height }
}

/** A plan from before motion was made for each narration can't serve a configuration that asks for it. */
function withUsablePlan(engine: Engine, config: RenderConfig): RenderConfig {
  const planned = engine.find('render', config.planId)
  const isOld = planned && planned.payload.compositionVersion < planForms.ownMotion
  const outdated = isOld && motionIsGenerated(config.visualElements)
  return outdated ? { ...config, planId: undefined } : config
}

export async function previewOption(engine: Engine, request: OptionPreviewRequest): Promise<{ html: string }> {
  const { projectId, creationId = projectId, mainId, key, value, subtitlePreset = 'clean' } = request
  const talk = engine.find('talk', mainId)
  const own = talk?.payload.projectId === projectId && creationOf(talk.payload) === creationId
  if (!own || talk.status !== 'succeeded') throw new Error('当前口播不可用')
  if (!visualElementGroups.find(group => group.key === key)?.options.some(([id]) => id === value))
    throw new Error('效果选项无效')

  const selection = withOption(request.visualElements, key, value)
  const example = engine.state.tasks
    .filter(task => task.operation === 'render')
    .find(task => task.payload.mainId === mainId && task.plan)
  const materials = usable(engine, request.materials ?? [], projectId)
  const sample: Sample = {
    selection,
    key,
    value,
    example: example?.plan,
    talkDuration: talk.media!.duration,
    script: findSpeech(engine, talk).payload.text,
    materials,
    pictures: materials.filter(({ kind }) => kind === '图片').map(({ videoId }) => engine.url(videoId)),
  }
  const plan = pacedSample(sample)
  const sources = talkSources(engine, talk)
  const [first] = plan.inserts
  if (first) sources[`insert-0.${first.kind === 'image' ? 'png' : 'mp4'}`] = engine.url(first.materialId)
  const { width: w, height: h } = talk.media!
  const html = await previewHTML({
    plan,
    width: 360,
    height: Math.round((360 * h) / w),
    preset: captionPresets(engine).find(({ id }) => id === subtitlePreset),
    musicVolume: 0,
    head: await presenterHead(engine, talk),
    sources,
    autoplay: true,
    muted: true,
    loop: true,
  })
  return { html: await externalized(engine, talk, html) }
}
