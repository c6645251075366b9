import { isTooLong } from '../../../../shared/narration/talk-cuts.ts'
import type { TaskResult } from '../../../../shared/tasks/task.ts'
import { host } from '../../../host/bridge.ts'
import { kestoConfirm } from '../../../kit/confirm.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { stopAudition } from '../content/audition.ts'
import {
  ensureHighTalkPlan,
  highQualityAvailable,
  highQualityRule,
  highTalkPlanReady,
  newTalkBlocked,
  pendingStandardMigration,
  qualityHardwareState,
  standardQualityAvailable,
  talkAbility,
} from '../content/quality.ts'
import { characterOf, chosen, draft, save } from '../draft.ts'
import { session, speechMatches, spoken, take } from '../session.ts'
import { liveTasks, owner } from '../state.ts'
import { packagingMatches, renderConfig, reusablePlan } from '../style/packaging.ts'
import { operation, refusal } from './operation.ts'
import { lacksPlan, uselessAttempt } from './records.ts'
import { snapshot, speechFields } from './snapshot.ts'

// From a script to its narration, to the talking video, to the finished one. The back end knows a request again: asked
// twice, it goes on with the same task or answers what there is. Only `fresh` makes something new, and only when the
// user has said so.

let asking = false

/** Asks whether a new paid call may be made where there is a result already. */
export async function confirmNewCall(): Promise<boolean> {
  if (asking) return false
  asking = true
  const { response } = await kestoConfirm({
    title: '重新生成？',
    message: '将发起新的模型调用，可能产生新增费用。已有结果会保留。',
    buttons: ['取消', '重新生成'],
    cancelId: 0,
  })
  asking = false
  return response === 1
}

/** Everything that a narration needs is chosen. */
export function ready(): boolean {
  const { a, voice } = chosen()
  return !!a?.video && vocaretLocal.state.voices.some(({ id }) => id === voice) && !!draft().script.trim()
}

/** A narration that is there needs its voice no more: it may be gone from the library. */
export const canBeFilmed = (): boolean => !!chosen().a?.video && !!session().voiceURL

export async function generateVoice(): Promise<void> {
  const unusable = ['checking', 'error'].includes(qualityHardwareState()) || !!pendingStandardMigration()
  if (session().busy || !ready() || unusable) return
  if (session().voiceURL && !(await confirmNewCall())) return
  const wanted = spoken()
  const { error, voiceURL } = session()
  const isUnanalysed = liveTasks()
    .filter(task => task.operation === 'speech')
    .some(task => speechMatches(task, wanted) && task.status === 'unknown' && task.planningAttempt && !task.segments)
  const request = {
    ...owner(),
    text: draft().script,
    voiceId: wanted.voice,
    ...(draft().quality === 'high' && { segmentBudget: 'high-talk-v1' as const }),
    segmentation: 'semantic-v1' as const,
    pronunciationVersion: 1 as const,
    ...speechFields(),
    retryAnalysis: !!error || isUnanalysed,
    fresh: !!voiceURL,
  }
  await operation({
    busy: 'voice',
    target: 'voice',
    pays: 'voice',
    prepare: () => stopAudition(),
    call: () => host.speech(request),
    keep: (narration, creationId) => take.speech(creationId, narration),
    otherwise: '生成未完成，请重试',
  })
}

/** Why no talking video can be made now; throws what to do about it. */
function checkTalk(): void {
  const { highTalkPlanError, voiceDuration } = session()
  const high = draft().quality === 'high'
  if (newTalkBlocked()) throw new Error('请先完成创作配置检查或继续原口播任务')
  if (!high && !standardQualityAvailable()) throw new Error('请重新选择高质量口播后生成')
  if (high && !highQualityAvailable())
    throw new Error(talkAbility.qualities?.high.reason ?? '高质量口播配置暂未就绪，请稍后重试')
  if (high && !highTalkPlanReady()) {
    ensureHighTalkPlan(!!highTalkPlanError)
    throw new Error('请等待口播分段规划完成后再生成')
  }
  if (isTooLong(voiceDuration)) throw refusal('当前配音超过5分钟，请缩短文案或调整语速后重新生成配音', 'voice')
}

export async function generateTalk(): Promise<void> {
  const { busy, speechTaskId, main, highTalkPlan } = session()
  if (busy || !canBeFilmed()) return
  if (main && !(await confirmNewCall())) return
  const { quality, resolution, aspectRatio } = draft()
  await operation({
    busy: 'main',
    target: 'main',
    pays: 'main',
    prepare() {
      checkTalk()
      stopAudition()
      draft().step = 1
    },
    job: { doing: '正在生成口播', done: '口播已生成，待风格设定' },
    call: () =>
      host.talk({
        ...owner(),
        characterId: characterOf(),
        speechId: speechTaskId,
        quality,
        resolution,
        aspectRatio,
        fresh: !!main,
        ...(quality === 'high' && {
          configVersion: talkAbility.video?.config_version,
          priceVersion: highQualityRule()?.version,
          planFingerprint: highTalkPlan?.fingerprint,
        }),
      }),
    keep: (talk, creationId) => take.talk(creationId, talk),
    otherwise: '生成未完成，请重试',
    after(own, creationId) {
      const choices = vocaretLocal.state.creatorDrafts[creationId]
      if (choices && own.main && !own.autoAttached) choices.step = 0
    },
  })
}

/** Keeps what a composition has answered, with the choices of the moment when it was asked for. */
const keepFinal = () => {
  const choices = snapshot()
  return (video: TaskResult, creationId: string) => take.render(creationId, video, choices)
}

/** Has the same composition planned again after an answer of no use, if there was one. */
export function planAnew(mainId: string, planOnly = false): Promise<TaskResult> | undefined {
  const wanted = renderConfig(mainId)
  const useless = uselessAttempt(liveTasks(), task => lacksPlan(task) && packagingMatches(task, wanted))
  return useless && host.retryPlanning(useless.id, planOnly)
}

export async function generateFinal(): Promise<void> {
  const { main, planTaskId } = session()
  if (!main) return
  await operation({
    busy: 'final',
    target: 'final',
    pays: 'finish',
    prepare() {
      stopAudition()
      draft().step = 2
    },
    job: { doing: '正在合成成片', done: '成片已生成，待保存' },
    call: () =>
      planAnew(main.id) ?? host.render({ ...renderConfig(main.id), planId: reusablePlan(main.id, planTaskId) }),
    keep: keepFinal(),
    otherwise: '生成未完成，请重试',
  })
}

/** Composes the video again from the plan that it has. Asked for twice, it is the same composition. */
export async function recomposeFinal(): Promise<void> {
  const { final, planTaskId: planId } = session()
  if (!final || !planId) return
  const choices = draft()
  if (choices.recomposeRequest?.planId !== planId) {
    choices.recomposeRequest = { planId, requestId: vocaretLocal.id() }
    save()
  }
  const { requestId } = choices.recomposeRequest
  const keep = keepFinal()
  await operation({
    busy: 'final',
    target: 'final',
    job: { doing: '正在重新合成', done: '成片已重新合成，待保存' },
    call: () => host.recompose({ ...owner(), planId, requestId }),
    keep(video, creationId) {
      keep(video, creationId)
      delete choices.recomposeRequest
    },
    otherwise: '重新合成未完成，请重试',
  })
}
