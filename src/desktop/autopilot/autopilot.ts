import type { AutopilotInput, AutopilotRequest, QualityChoice } from '../../shared/creation/autopilot.ts'
import { writingDurations } from '../../shared/creation/writing-request.ts'
import { lastAttempt, wasUseless } from '../../shared/tasks/links.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import type { Task, TaskResult } from '../../shared/tasks/task.ts'
import { createDefaultVisualElements } from '../../shared/video/visual-elements.ts'
import { findVoice } from '../narration/speech/voices.ts'
import type { Engine } from '../tasks/engine.ts'
import { once } from '../tasks/execution.ts'
import type { ResumeOptions, TaskKind } from '../tasks/kinds.ts'
import { prepareNarration, type Run, speechRequest } from './duration-validation.ts'
import { assertResume, checkQuality } from './quality.ts'
import { ownSteps, type Steps } from './steps.ts'

// Makes a finished video out of a subject. Each step is a task of its own whose id is kept as soon as it has one, so a
// run that was interrupted goes on where it stopped and pays for nothing twice.

/** How each phase is told to the user, and how far the whole is then. */
export const phases = {
  writing: { progress: 0, message: '正在创作文案' },
  speech: { progress: 15, message: '正在生成配音' },
  talk: { progress: 35, message: '正在生成口播' },
  rendering: { progress: 65, message: '正在合成成片' },
  complete: { progress: 100, message: '成片已生成' },
} as const

export const autopilotKind: TaskKind<'autopilot'> = {
  drivesOthers: true,
  resume: (engine, { id }, options) => resumeOne(engine, id, options),
  recoverable: (_, active) => active,
  repair(task, wasRunning) {
    if (wasRunning && task.payload.batchId) Object.assign(task, { status: 'new', message: '' }) // its batch comes to it
  },
}

export async function start(engine: Engine, input: AutopilotRequest): Promise<TaskResult> {
  const { id } = await prepare(engine, input)
  return resumeOne(engine, id)
}

/** The one-click task of a creation, made anew when there is none. A batch has its quality checked already. */
export async function prepare(
  engine: Engine,
  input: AutopilotRequest,
  verified?: QualityChoice,
): Promise<Task<'autopilot'>> {
  const { projectId, creationId } = input
  if (!projectId || !creationId) throw new Error('请选择工程并新建创作')
  const broken = brokenChoice(engine, input)
  if (broken) throw new Error(broken)
  const known = existing(engine, creationId)
  if (known) return known
  const quality = verified ?? (await checkQuality(engine, input))
  const { account } = engine
  if (account && !(account.token && account.user)) throw new Error('请先登录岚音')
  const since = existing(engine, creationId) // a second click may have been faster
  if (since) return since
  return engine.task('autopilot', inputOf(input, quality), { billingOwner: account?.user?.id })
}

/** What is wrong with the choices that one video and a batch share. */
export function brokenChoice(
  engine: Engine,
  { direction, duration = 30, characterId, voiceId }: Omit<AutopilotRequest, 'creationId'>,
): string | undefined {
  if (typeof direction !== 'string' || !direction.trim() || direction.length > 1000) return '请填写1–1000字创作主题'
  if (!writingDurations.includes(duration)) return '请选择15秒至5分钟的目标时长'
  if (!engine.state.characters.some(({ id }) => id === characterId)) return '请选择有效的出镜形象'
  return findVoice(engine, voiceId) ? undefined : '请选择有效的口播音色'
}

const existing = (engine: Engine, creationId: string): Task<'autopilot'> | undefined =>
  engine.all('autopilot').find(({ payload }) => payload.creationId === creationId)

function inputOf(input: AutopilotRequest, quality: QualityChoice): AutopilotInput {
  const { projectId, creationId, characterId, voiceId, direction, batchId, writingBatch } = input
  return {
    projectId,
    creationId,
    characterId,
    voiceId,
    direction: direction.trim(),
    duration: input.duration ?? 30,
    ...quality,
    aspectRatio: input.aspectRatio ?? 'source',
    durationPolicyVersion: 1,
    subtitleMode: 'overlay',
    subtitlePreset: input.subtitlePreset ?? 'clean',
    musicId: input.musicId ?? '',
    volume: 15,
    style: 'elements',
    visualElements: input.visualElements ?? createDefaultVisualElements(),
    soundMode: 'light',
    soundVolume: 50,
    materials: [...new Set(input.materials)],
    ...(batchId && { batchId, writingBatch }),
  }
}

export async function resumeOne(
  engine: Engine,
  id: string,
  options: ResumeOptions = {},
  steps: Steps = ownSteps,
): Promise<TaskResult> {
  const task = engine.find('autopilot', id)
  if (!task) throw new Error('一键创作任务不存在')
  const { account } = engine
  if (account && (!account.token || account.user?.id !== task.billingOwner)) throw new Error('请使用原账号继续一键创作')
  return once(engine, task, async () => {
    if (task.status === 'succeeded') return engine.result(task)
    try {
      await create(engine, task, steps, options)
      return engine.result(task)
    } catch (error) {
      const { message } = error as Error
      await engine.notify(task, hasOpenStep(engine, task) ? 'unknown' : 'failed', { message })
      throw error
    }
  })
}

/** Is a step of the creation still open at a service? */
const hasOpenStep = ({ state }: Engine, task: Task): boolean =>
  state.tasks.some(
    other =>
      other.id !== task.id &&
      other.payload.creationId === task.payload.creationId &&
      taskRule(other).atService &&
      !wasUseless(other) &&
      (!!other.submitted || !!other.remoteId),
  )

async function create(engine: Engine, task: Task<'autopilot'>, steps: Steps, options: ResumeOptions): Promise<void> {
  const film = videoOf(engine.state.tasks, task)
  if (film) return finish(engine, task, engine.result(film))
  await assertResume(engine, task)
  const announce: Run['announce'] = (phase, progress = phases[phase].progress) =>
    engine.notify(task, 'running', { stage: phase, progress, message: phases[phase].message })
  const run: Run = { engine, task, steps, options, announce, assertNew: () => assertNew(engine, task) }
  const { durationPolicyVersion, executionMode } = task.payload
  if (!task.mainId && (durationPolicyVersion === 1 || executionMode === 'local')) await prepareNarration(run)
  else await narrate(run)
  if (!task.mainId) {
    await announce('talk')
    task.mainId = (await steps.talk(engine, await talkRequest(run), options)).id
    await engine.save()
  }
  await announce('rendering')
  await finish(engine, task, await render(run))
}

/** The finished video of its creation, whoever had it made: the user may have gone on by hand. */
export const videoOf = (tasks: Task[], { payload }: Task): Task<'render'> | undefined =>
  tasks.find(
    (task): task is Task<'render'> =>
      task.operation === 'render' &&
      task.payload.creationId === payload.creationId &&
      task.status === 'succeeded' &&
      task.renderIntent === 'render' &&
      !task.payload.previewSeconds,
  )

async function finish(engine: Engine, task: Task<'autopilot'>, film: TaskResult): Promise<void> {
  const { id: renderId, outputId, artifacts, warnings, ...rendered } = film
  const { duration = 0, width = 0, height = 0, video = true, audio = true, fps, bytes = 0 } = rendered
  const media = { duration, width, height, video, audio, fps, bytes }
  const { complete } = phases
  await engine.notify(task, 'succeeded', {
    stage: 'complete',
    ...complete,
    renderId,
    outputId,
    artifacts,
    warnings,
    media,
  })
}

/** Tasks from before scripts were measured are written and spoken as they come. */
async function narrate(run: Run): Promise<void> {
  const { engine, task, steps, options, announce, assertNew } = run
  const { projectId, creationId, direction, duration, writingBatch: batch } = task.payload
  if (!task.script) {
    await announce('writing')
    const request = { projectId, creationId, direction, duration, templateId: 'free', tone: 'natural', batch }
    const { text, taskId } = await steps.write(engine, request, options)
    Object.assign(task, { script: text, writeId: taskId })
    await engine.save()
  }
  assertNew()
  if (task.speechId) return
  await announce('speech')
  task.speechId = (await steps.speech(engine, speechRequest(run, task.script!))).id
  await engine.save()
}

async function talkRequest({ engine, task, steps }: Run) {
  const { projectId, creationId, characterId, resolution, aspectRatio, ...payload } = task.payload
  const request = { projectId, creationId, characterId, speechId: task.speechId!, resolution, aspectRatio }
  if (payload.quality !== 'high') return request
  const { priceVersion, configVersion } = payload
  const { fingerprint } = await steps.talkPlan(engine, { speechId: request.speechId, projectId, creationId })
  return { ...request, quality: 'high', priceVersion, configVersion, planFingerprint: fingerprint }
}

function render({ engine, task, steps, options }: Run): Promise<TaskResult> {
  const { payload, mainId, renderId = '' } = task
  const refused = renderId ? undefined : refusedRender(engine, task)
  const isCharged =
    payload.executionMode !== 'local' && !!refused && wasUseless(lastAttempt(refused, engine.state.tasks))
  if (isCharged && !options.retryUnsubmitted) throw new Error(refused.message)
  if (refused) return steps.retryPlanning(engine, refused.id)
  return steps.compose(engine, { ...payload, mainId: mainId!, planId: renderId, disabledEffects: [] }, options)
}

/** A render whose storyboard came back and was of no use: the oldest one is planned anew, as often as it takes. */
const refusedRender = ({ state }: Engine, { mainId, payload }: Task<'autopilot'>): Task | undefined =>
  state.tasks.findLast(
    task =>
      task.operation === 'render' &&
      task.payload.creationId === payload.creationId &&
      task.payload.mainId === mainId &&
      (task.payload.executionMode === 'local' ? 'modelResponse' in task : wasUseless(task)) &&
      !task.plan &&
      !!task.planningAttempt,
  )

const bare = (text: string) => text.replace(/[\p{P}\p{Z}\s]/gu, '')

/** The videos of a batch are to differ; what equals a finished one is not even spoken. */
function assertNew({ state }: Engine, { id, payload, script }: Task<'autopilot'>): void {
  if (!payload.batchId || !script) return
  const text = bare(script)
  const same = state.tasks.some(
    other =>
      other.id !== id &&
      other.operation === 'autopilot' &&
      other.payload.batchId === payload.batchId &&
      other.status === 'succeeded' &&
      bare(other.script ?? '') === text,
  )
  if (same) throw new Error('文案与本批已完成内容重复，未继续生成配音；请调整这条文案后再创作')
}
