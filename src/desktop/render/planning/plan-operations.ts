import { creationOf, wasUseless } from '../../../shared/tasks/links.ts'
import type { Task, TaskResult } from '../../../shared/tasks/task.ts'
import { correctedSubtitles, showsSubtitles } from '../../../shared/video/corrected-subtitles.ts'
import { mayRemakeArtwork } from '../../../shared/video/generated-artwork.ts'
import { sentencesAreLarge } from '../../../shared/video/large-texts.ts'
import type { PackagingEdit, PlanEdit } from '../../../shared/video/packaging-edit.ts'
import {
  type PlanRequest,
  planForms,
  type RenderConfig,
  type RenderInput,
} from '../../../shared/video/render-config.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import { validate } from '../../../shared/video/subtitle-track.ts'
import { digest } from '../../base/digest.ts'
import type { Engine } from '../../tasks/engine.ts'
import { restoreOutputs, resume } from '../../tasks/execution.ts'
import type { ResumeOptions } from '../../tasks/kinds.ts'
import { compose } from '../compose.ts'
import { withPictureTime } from '../materials.ts'
import { editPlan } from './packaging.ts'
import { refreshSubtitles, SUBTITLE_VERSION } from './planning.ts'
import { refreshTiming } from './storyboard.ts'

// Work on a finished plan. The render that it comes from is never changed: each operation derives a new one, and
// repeating the operation finds the same one again by its revision.

type Render = Task<'render'>

/** The render that an operation of the page starts from. */
function sourceOf(engine: Engine, { planId, projectId, creationId }: PlanRequest, missing: string): Render {
  const source = engine.find('render', planId)
  if (!source?.plan || source.payload.projectId !== projectId || creationOf(source.payload) !== creationId)
    throw new Error(missing)
  return source
}

export const derive = (engine: Engine, source: Render, changes: Partial<RenderInput>): Promise<Render> =>
  engine.task('render', { ...source.payload, ...changes })

/** Renders a derived task from the plan that it holds: in full, unless only a plan is wanted. */
export const renderDerived = (
  engine: Engine,
  task: Render,
  { planOnly, ...options }: ResumeOptions & Pick<RenderConfig, 'planOnly'> = {},
): Promise<TaskResult> => {
  const { payload, id: planId } = task
  const materials = payload.requestedMaterials ?? payload.materials
  return compose(engine, { ...payload, materials, planId, planOnly }, options)
}

/** Composes the video of a creation. A plan from before the last corrections of its subtitles takes them over. */
export async function composeVideo(engine: Engine, config: RenderConfig): Promise<TaskResult> {
  const result = await compose(engine, config)
  if (config.previewSeconds) return result
  const corrected = correctedSubtitles(engine.state.tasks, config.mainId, config.subtitlePreset)
  if (!result.plan || !corrected || showsSubtitles(result.plan, corrected)) return result
  const { projectId, creationId } = config
  const edits = { kind: 'subtitles', cues: corrected } as const
  return editPackaging(engine, { projectId, creationId, planId: result.id, edits })
}

/** Plans anew, as the user asked for after an answer that was lost or failed. */
export async function retryPlanning(engine: Engine, id: string, planOnly?: boolean): Promise<TaskResult> {
  const source = engine.find('render', id)
  const needed = source && (source.plan ? mayRemakeArtwork(source) : source.planningAttempt)
  if (!needed) throw new Error('该任务无需重新编排')
  if (engine.inflight.has(id)) throw new Error('原任务仍在处理，请稍后查询')
  const next = engine.find('render', source.retryTaskId)
  if (next && wasUseless(next)) return retryPlanning(engine, next.id, planOnly)
  if (source.retryTaskId) return resume(engine, source.retryTaskId) as Promise<TaskResult>
  const task = await derive(engine, source, { revision: `retry-${id}`, planningRetryOf: id })
  source.retryTaskId = task.id
  if (source.plan) {
    const { generatedArtwork, generatedArtworkFallback: fallback, ...plan } = structuredClone(source.plan)
    for (const scene of plan.scenes ?? []) if (fallback?.sceneIds?.includes(scene.id)) delete scene.plain
    task.plan = plan
    if (source.localArtworkScenes)
      task.localArtworkScenes = { ...structuredClone(source.localArtworkScenes), anew: true }
  } else if (source.storyboardChunks) {
    task.storyboardChunks = source.storyboardChunks.map(chunk =>
      chunk.state === 'succeeded' ? structuredClone(chunk) : { first: chunk.first, end: chunk.end, state: 'new' },
    )
  }
  await engine.save()
  engine.emit(engine.taskView(source)) // the page hears what has taken its place
  return renderDerived(engine, task, { planOnly })
}

/** Renders a finished video again with fresh timing; no model is asked. */
export async function recompose(engine: Engine, request: PlanRequest & { requestId: string }): Promise<TaskResult> {
  const { requestId } = request
  if (typeof requestId !== 'string' || !/^[0-9a-f-]{32,36}$/i.test(requestId)) throw new Error('重新合成请求无效')
  const missing = '当前成片的工程文件不可用，请返回风格设定'
  const source = sourceOf(engine, request, missing)
  if (source.artifactOnly || source.payload.previewSeconds) throw new Error(missing)
  if (engine.inflight.has(source.id)) throw new Error('当前成片仍在合成，请稍后重试')
  const task = await derive(engine, source, {
    revision: `recompose-${requestId}`,
    compositionVersion: planForms.retimed,
    subtitleMode: 'overlay',
    recomposeOf: source.id,
    recomposeRequestId: requestId,
    generatedMotion: !!source.plan!.generatedArtwork?.validated,
  })
  if (!task.plan) {
    const { materials, visualElements } = source.payload
    const used = engine.state.materials.filter(({ id }) => materials.includes(id))
    task.plan = refreshTiming(source.plan!, used, visualElements)
    task.warnings = [...(source.warnings ?? [])]
    await engine.save()
  }
  return renderDerived(engine, task)
}

/** The video without burned-in subtitles, over which the page draws and edits them. */
export async function editablePreview(engine: Engine, request: PlanRequest): Promise<TaskResult> {
  const source = sourceOf(engine, request, '预览记录不可用')
  const plan = structuredClone(source.plan!)
  refreshSubtitles(plan, scriptOf(engine, source))
  if (source.payload.subtitleMode === 'overlay' && source.status === 'succeeded') {
    await restoreOutputs(engine, source)
    return { ...engine.result(source), plan }
  }
  const task = await derive(engine, source, { revision: digest(plan), subtitleMode: 'overlay' })
  Object.assign(task, { plan, aside: source.status === 'succeeded' })
  await engine.save()
  return renderDerived(engine, task)
}

const scriptOf = (engine: Engine, { payload }: Render): string =>
  engine.find('speech', engine.find('talk', payload.mainId)?.payload.speechId)?.payload.text ?? ''

/** The final version, with its subtitles in the picture. */
export async function finalizePackaging(engine: Engine, request: PlanRequest): Promise<TaskResult> {
  const source = sourceOf(engine, request, '请先完成成片预览')
  if (source.payload.subtitleMode === 'burned' && source.status === 'succeeded') {
    await restoreOutputs(engine, source)
    return engine.result(source)
  }
  const task = await derive(engine, source, { revision: digest(source.plan), subtitleMode: 'burned' })
  if (!task.plan) {
    task.plan = structuredClone(source.plan)
    await engine.save()
  }
  return renderDerived(engine, task)
}

export async function editPackaging(
  engine: Engine,
  request: PlanRequest & { edits: PackagingEdit },
): Promise<TaskResult> {
  const missing = '画面安排不可用'
  const creationId = request.creationId ?? creationOf(engine.find('render', request.planId)?.payload ?? {})
  const source = sourceOf(engine, { ...request, creationId }, missing)
  const { edits } = request
  const forSubtitles = 'kind' in edits && edits.kind === 'subtitles'
  const plan = forSubtitles
    ? withSubtitles(source.plan!, edits.cues)
    : editPlan(source.plan!, edits as PlanEdit, materialsOf(engine, source))
  const task = await derive(engine, source, { revision: digest(plan) })
  task.plan = plan
  task.warnings = [...(source.warnings ?? [])]
  if (forSubtitles) task.subtitlesCorrectedAt = Date.now()
  if (forSubtitles && source.payload.subtitleMode === 'overlay' && source.outputId) {
    // Subtitles that the page draws over the video change without a new one; where its picture writes them, it is drawn anew.
    if (sentencesAreLarge(plan)) return renderDerived(engine, task)
    const { outputId, media } = source
    await engine.notify(task, 'succeeded', { outputId, media, stage: 'complete' })
  } else await engine.notify(task, 'planned', { stage: 'planned' })
  return engine.result(task)
}

const materialsOf = (engine: Engine, { payload }: Render) =>
  engine.state.materials.filter(({ id }) => payload.materials.includes(id)).map(withPictureTime)

const withSubtitles = (plan: RenderPlan, cues: unknown): RenderPlan => ({
  ...structuredClone(plan),
  subtitleEdited: true,
  subtitleVersion: SUBTITLE_VERSION,
  subtitleCues: validate(cues, plan.duration),
})
