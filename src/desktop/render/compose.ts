/*
 * Checks a render configuration, then joins, reuses or creates the task for it. `compose` finds
 * the talk, looks for an open full render, builds the complete input and only then turns to a
 * task, so a refused configuration leaves none behind. `renderBody` does the work, started through
 * `once`, and running promises are shared by way of `engine.inflight`. Plans and previews take the
 * same path but pay no heed to an open full render.
 */
import { creationOf, isReplanned, wasUseless } from '../../shared/tasks/links.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { Task, TaskResult } from '../../shared/tasks/task.ts'
import { motionIsGenerated } from '../../shared/video/generated-motion.ts'
import { planForms, type RenderConfig, type RenderInput } from '../../shared/video/render-config.ts'
import { normalizeVisualElements } from '../../shared/video/visual-elements.ts'
import { catalog } from '../base/resources.ts'
import type { Engine } from '../tasks/engine.ts'
import { once, restoreOutputs } from '../tasks/execution.ts'
import type { ResumeOptions } from '../tasks/kinds.ts'
import { usable } from './materials.ts'
import { configMatches } from './planning/packaging.ts'
import { renderBody } from './render-body.ts'
import { RENDERER } from './renderer-version.ts'
import { arrange } from './sound-effects.ts'
import { captionPresets, findSpeech, frameOf, MISSING_MATERIALS } from './sources.ts'
import { warn } from './warn.ts'

// Turns a talking video into the finished video of a creation, or only into its plan.

const STYLES = ['clean', 'title', 'highlight', 'product', 'elements']

export async function compose(engine: Engine, config: RenderConfig, options: ResumeOptions = {}): Promise<TaskResult> {
  const { planOnly = false, subtitleMode = 'overlay', previewSeconds = 0 } = config
  if (subtitleMode !== 'overlay' && subtitleMode !== 'burned') throw new Error('字幕合成模式无效')
  const talk = findTalk(engine, config)
  let { planId } = config
  if (!planOnly && !previewSeconds) {
    const active = activeRender(engine, config)
    if (active) {
      const joined = joinActive(engine, active, { planId, ...options })
      if (joined) return joined
      // An open render that isn't running is continued instead of starting a second one. Its task
      // must still match the input: with another volume, `plannedTask` asks for a new preview.
      planId ||= active.id
    }
  }
  // Has to come before a task is created, because this is where invalid settings throw.
  const input = renderInput(engine, talk, config)
  const task = planId ? plannedTask(engine, planId, input) : await engine.task('render', input)
  // Both lists are free of duplicates here, so a shorter one means that a requested material can't
  // be used.
  if (input.materials.length < input.requestedMaterials.length) warn(task, MISSING_MATERIALS)
  engine.reopenLost(task)
  if (task.status === 'succeeded') return engine.result(task)
  // Also catches plans and previews, which skipped the search above. A second caller gets the same
  // promise and the work isn't done twice.
  const running = engine.inflight.get(task.id)
  if (running) return running as Promise<TaskResult>
  await restoreOutputs(engine, findSpeech(engine, talk), talk)
  // `activeRender` tells full renders from mere plans by this intent, so it is saved before the
  // work begins. A planned task that is rendered later changes from "plan" to "render".
  Object.assign(task, { renderIntent: planOnly ? 'plan' : 'render', sourceSeconds: talk.media!.duration })
  await engine.save()
  return once(engine, task, () => renderBody(engine, task, { talk, planOnly, ...options }))
}

export const preparePackaging = (engine: Engine, config: RenderConfig): Promise<TaskResult> =>
  compose(engine, { ...config, planOnly: true })

/** The talk that is asked for, once it has been finished; it may have lost its file since. */
function findTalk(engine: Engine, { mainId, projectId, creationId }: RenderConfig): Task<'talk'> {
  // Without a creationId, a talk of any creation in the project will do.
  const talk = engine.find('talk', mainId)
  const ofProject = talk?.payload.projectId === projectId && (!creationId || creationOf(talk.payload) === creationId)
  if (!talk || !(talk.outputId || talk.status === 'succeeded') || !ofProject)
    throw new Error('请先在当前工程生成口播视频')
  return talk
}

/** A full render of the same creation and talk that has not come to an end. */
function activeRender(engine: Engine, config: RenderConfig): Task<'render'> | undefined {
  // A task that was only planned doesn't count until it is rendered, and one that `wasUseless`
  // picks out is passed over only while it has no plan.
  return engine
    .all('render')
    .find(
      task =>
        task.payload.projectId === config.projectId &&
        creationOf(task.payload) === creationOf(config) &&
        task.payload.mainId === config.mainId &&
        !task.payload.previewSeconds &&
        !task.aside &&
        taskRule(task).open &&
        task.renderIntent === 'render' &&
        !(wasUseless(task) && !task.plan) &&
        !isReplanned(task, engine.state.tasks),
    )
}

/** The running render's own result, or nothing when the call may go on with the stored task. */
function joinActive(
  engine: Engine,
  active: Task<'render'>,
  { planId, retryUnsubmitted }: ResumeOptions & { planId?: string },
): Promise<TaskResult> | undefined {
  // A call that names no plan accepts whichever render is open.
  const own = !planId || planId === active.id
  const running = engine.inflight.get(active.id)
  if (running) {
    // Another plan's video must not pass for the one that was asked for.
    if (!own) throw new Error('当前成片仍在合成，请稍后重试')
    return running as Promise<TaskResult>
  }
  const mayAsk = retryUnsubmitted || active.payload.executionMode === 'local'
  // Going on without a plan would mean planning once more although the outcome of the first
  // attempt is open. That takes local execution or the caller's explicit leave, and a call for
  // another plan never gets it.
  if (active.planningAttempt && !active.plan && !(mayAsk && own))
    throw new Error('原成片任务仍待核对，请查看原任务；没有重复合成')
  return undefined
}

function renderInput(engine: Engine, talk: Task<'talk'>, config: RenderConfig): RenderInput {
  findSpeech(engine, talk)
  const { projectId, creationId, mainId, style = 'clean', subtitlePreset = 'none', musicId = '' } = config
  const { materials = [], disabledEffects = [], soundMode = 'off', previewSeconds = 0 } = config
  // Only a missing value takes the default, so a volume of 0 stays 0. Text that is no number
  // becomes NaN, which is refused below for the volume.
  const [volume, soundVolume] = [Number(config.volume ?? 15), Number(config.soundVolume ?? 50)]
  const visualElements = config.visualElements ? normalizeVisualElements(config.visualElements, style) : null
  if (subtitlePreset !== 'none' && !captionPresets(engine).some(({ id }) => id === subtitlePreset))
    throw new Error('字幕模板无效')
  if (musicId && !isMusic(engine, musicId, projectId)) throw new Error('背景音乐无效')
  // A string would otherwise be spread into its letters when the duplicates are removed.
  const lists = Array.isArray(materials) && Array.isArray(disabledEffects)
  if (!STYLES.includes(style) || !Number.isFinite(volume) || !lists) throw new Error('画面包装配置无效')
  // Called without a plan and with its result dropped: it is here to refuse invalid sound
  // settings.
  arrange(null, soundMode, soundVolume)
  if (style === 'elements' && !visualElements) throw new Error('请选择风格要素')
  // Written as a negated range so that NaN is refused as well. 0 stands for the full video, 8 is
  // still allowed, 8.5 is not.
  if (!(previewSeconds >= 0 && previewSeconds <= 8)) throw new Error('试看时长无效')
  const requestedMaterials = [...new Set(materials)]
  // `requestedMaterials` keeps the whole wish while `materials` holds what is usable now, so a
  // later call can compare against what was asked for.
  return {
    compositionVersion: planForms.current,
    generatedMotion: motionIsGenerated(visualElements),
    subtitleMode: config.subtitleMode ?? 'overlay',
    ...(previewSeconds ? { previewSeconds } : {}),
    visualElements,
    soundMode,
    soundVolume,
    requestedMaterials,
    outputFrame: frameOf(talk),
    projectId,
    ...(creationId ? { creationId } : {}),
    mainId,
    subtitlePreset,
    musicId,
    volume,
    style,
    materials: usable(engine, requestedMaterials, projectId).map(({ id }) => id),
    disabledEffects,
    renderer: RENDERER.name,
    rendererVersion: RENDERER.version,
  }
}

/**
 * Music of the catalog is open to every project, an uploaded sound only to its own.
 */
const isMusic = (engine: Engine, musicId: string, projectId: string): boolean =>
  catalog().music.some(({ id }) => id === musicId) ||
  engine.state.materials.some(one => one.id === musicId && one.kind === '音频' && one.projectId === projectId)

function plannedTask(engine: Engine, planId: string, input: RenderInput): Task<'render'> {
  const task = engine.find('render', planId)
  // Compared by the requested materials, not by those that happen to be usable at the moment.
  const config = { ...input, materials: input.requestedMaterials }
  // The negated comparison also refuses a task that has no version at all.
  if (!task || !configMatches(task.payload, config) || !(task.payload.compositionVersion >= planForms.usable))
    throw new Error('画面配置已变化，请重新预览')
  return task
}
