import { talkCapability } from '../../../shared/account/billing.ts'
import { CHUNK_DURATION, ranges, type TalkPlan } from '../../../shared/narration/talk-cuts.ts'
import { mediaFrame } from '../../../shared/narration/talk-format.ts'
import { normalizeTalkQuality } from '../../../shared/narration/talk-quality-plan.ts'
import { type TalkRequest, talkInput } from '../../../shared/narration/talk-request.ts'
import type { Task, TaskResult } from '../../../shared/tasks/task.ts'
import type { Engine } from '../../tasks/engine.ts'
import { adoptLocalJob, once, restoreOutputs, resumeRemote } from '../../tasks/execution.ts'
import type { ResumeOptions, TaskKind } from '../../tasks/kinds.ts'
import { reusableTask } from '../../tasks/local-routing.ts'
import { hasMedia } from '../outputs.ts'
import { hasFailed, poll } from '../remote-job.ts'
import { highQualityTalk } from './high-quality-talk.ts'
import type { HighTalkSegment } from './high-talk.ts'
import { segmentRequest } from './high-talk-segment.ts'
import { longTalk } from './long-video.ts'
import { prepare } from './talk-segmentation.ts'
import { finishedSpeech, talkSources } from './talk-sources.ts'
import { submitTalk } from './talk-submission.ts'
import { confirmedTalk } from './unconfirmed-talk.ts'

/** Lets a presenter speak a finished narration. */
export async function talk(engine: Engine, request: TalkRequest, options: ResumeOptions = {}): Promise<TaskResult> {
  if (normalizeTalkQuality(request.quality) === 'high') return highQualityTalk(engine, request)
  const input = talkInput(request)
  const { character, speech } = talkSources(engine, request)
  const { duration } = speech.media!
  ranges(duration) // refuses a narration that is too short or too long
  // What failed at its service can only fail again: who asks for it wants it made anew.
  const fresh = request.fresh || (!!options.retryUnsubmitted && hasFailed(reusableTask(engine, 'talk', input)))
  const known = reusableTask(engine, 'talk', input, { fresh })
  if (known) engine.reopenLost(known)
  if (known?.status === 'succeeded') return engine.result(known)
  await engine.localManager.assertStandardTalk(known, request.segmentOf)
  if (!known?.submitted && !known?.remoteId) assertSettled(speech)
  if (!known?.remoteId) await restoreOutputs(engine, speech)
  const task = await confirmedTalk(engine, await engine.task('talk', input, { fresh }), options)
  task.sourceSeconds = duration
  return once(engine, task, async () => {
    if (task.status === 'succeeded') return engine.result(task)
    const isLong = duration > CHUNK_DURATION || !!task.talkSegments
    if (isLong && !task.payload.segmentOf) return longTalk(engine, task, speech, talk)
    await adoptLocalJob(engine, task)
    if (!task.remoteId) await submitTalk(engine, task, character, speech)
    await poll(engine, task)
    return engine.result(task)
  })
}

/** The segments that a high-quality talk would be made and charged in. */
export async function talkPlan(
  engine: Engine,
  input: Pick<TalkRequest, 'speechId' | 'projectId' | 'creationId'>,
): Promise<TalkPlan> {
  const speech = finishedSpeech(engine, input)
  if (!speech) throw new Error('请先完成当前创作的配音')
  return prepare(engine, speech)
}

/** A narration made on this machine can be built on once the account server has its receipt. */
function assertSettled({ localBilling }: Task<'speech'>): void {
  const open = localBilling?.phase === 'running' || localBilling?.phase === 'completing'
  if (!localBilling?.request || !open) return
  throw Object.assign(new Error('配音结果正在同步，请稍后再次生成口播视频'), { code: 'LOCAL_SOURCE_SYNC_PENDING' })
}

export const talkKind: TaskKind<'talk'> = {
  told: ['quality', 'resolution', 'aspectRatio', 'outputFrame'],
  capability: ({ resolution = '720p', quality }) => (quality === 'high' ? 'AVATAR_VIDEO' : talkCapability(resolution)),
  resume(engine, task, options) {
    if (task.payload.quality === 'high') return talk(engine, task.payload)
    return resumeRemote(engine, task, options, {
      poll: async () => {
        await poll(engine, task)
        return engine.result(task)
      },
      restart: () => talk(engine, task.payload, options),
    })
  },
  // High quality is made at the cost that the user has confirmed, whether its parts are fixed yet or not.
  recoverable: ({ payload, talkSegments, status }, active) =>
    talkSegments || payload.quality === 'high' ? active || status === 'interrupted' : undefined,
  holdsEnough: ({ talkSegments }) => (talkSegments ? true : undefined),
  driven: ({ talkSegments = [] }) => talkSegments.flatMap(({ taskId }) => taskId ?? []),
  requests: ({ payload, talkSegments }) =>
    payload.quality === 'high' ? (talkSegments as HighTalkSegment[] | undefined)?.map(segmentRequest) : undefined,
  complete: hasMedia,
  accepts: ({ video, duration }, { video_seconds: told }) =>
    video && (told === undefined || Math.abs(duration - told) <= 0.35 + Number.EPSILON * 100),
  result: ({ payload, media }) => (payload.resolution && media ? { outputFrame: mediaFrame(media) } : {}),
  service: 'talk',
}
