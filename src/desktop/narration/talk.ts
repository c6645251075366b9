import { readFile, rm } from 'node:fs/promises'
import type { BillingCapability } from '../../shared/billing.ts'
import type { Character } from '../../shared/library.ts'
import { CHUNK_DURATION, ranges, type TalkPlan } from '../../shared/talk-cuts.ts'
import { mediaFrame } from '../../shared/talk-format.ts'
import { normalizeTalkQuality } from '../../shared/talk-quality-plan.ts'
import { type TalkRequest, talkInput } from '../../shared/talk-request.ts'
import type { Task, TaskResult } from '../../shared/task.ts'
import { multipart } from '../account/multipart.ts'
import type { Engine } from '../tasks/engine.ts'
import { adoptLocalJob, once, resumeRemote } from '../tasks/execution.ts'
import type { ResumeOptions, TaskKind } from '../tasks/kinds.ts'
import { reusableTask } from '../tasks/local-routing.ts'
import { estimateRange } from '../tasks/task-progress.ts'
import { highQualityTalk } from './high-quality-talk.ts'
import { longTalk } from './long-video.ts'
import { hasMedia } from './outputs.ts'
import { prepareCycle } from './reference-cycle.ts'
import { poll } from './remote-job.ts'
import { videoCapabilities } from './talk-capabilities.ts'
import { prepare } from './talk-segmentation.ts'
import { finishedSpeech, talkSources } from './talk-sources.ts'
import { prepareTalkVisual } from './talk-visual.ts'
import { confirmedTalk } from './unconfirmed-talk.ts'

/** Lets a presenter speak a finished narration. */
export async function talk(engine: Engine, request: TalkRequest, options: ResumeOptions = {}): Promise<TaskResult> {
  if (normalizeTalkQuality(request.quality) === 'high') return highQualityTalk(engine, request)
  const input = talkInput(request)
  const { character, speech } = talkSources(engine, request)
  const { duration } = speech.media!
  ranges(duration) // refuses a narration that is too short or too long
  const { fresh } = request
  const known = reusableTask(engine, 'talk', input, { fresh })
  if (known?.status === 'succeeded') return stored(engine, known)
  await engine.localManager?.assertStandardTalk(known, request.segmentOf)
  if (!known?.submitted && !known?.remoteId) assertSettled(speech)
  const task = await confirmedTalk(engine, await engine.task('talk', input, { fresh }), options)
  return once(engine, task, async () => {
    if (task.status === 'succeeded') return stored(engine, task)
    const isLong = duration > CHUNK_DURATION || !!task.talkSegments
    if (isLong && !task.payload.segmentOf) return longTalk(engine, task, speech, talk)
    await adoptLocalJob(engine, task)
    if (task.submitted && !task.remoteId) throw new Error('上次提交结果未知，未重复提交；请核对服务器任务后再操作')
    if (!task.remoteId) await submit(engine, task, character, speech)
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

function stored(engine: Engine, task: Task): TaskResult {
  engine.file(task.outputId)
  return engine.result(task)
}

/** A narration made on this machine can be built on once the account server has its receipt. */
function assertSettled({ localBilling }: Task<'speech'>): void {
  const open = localBilling?.phase === 'running' || localBilling?.phase === 'completing'
  if (!localBilling?.request || !open) return
  throw Object.assign(new Error('配音结果正在同步，请稍后再次生成口播视频'), { code: 'LOCAL_SOURCE_SYNC_PENDING' })
}

async function submit(engine: Engine, task: Task<'talk'>, character: Character, speech: Task<'speech'>): Promise<void> {
  const { resolution } = task.payload
  const { ready, resolutions } = await videoCapabilities(engine)
  if (!ready) throw new Error('口播服务暂未就绪')
  if (resolution && !resolutions.some(offered => offered === resolution))
    throw new Error('口播服务当前不支持所选清晰度，请重新选择')
  await engine.gateway.admit() // a refusal must come before the work on the picture
  const estimate = estimateRange(task, engine.state)
  await engine.notify(task, 'new', { stage: 'preparing', generationStartedAt: task.createdAt, estimate })
  const visual = await prepareCycle(engine, task, await prepareTalkVisual(engine, character, task))
  await engine.notify(task, 'new', { stage: 'uploading' })
  const form = multipart({ mode: 'video', ...(resolution && { resolution }) }, [
    { name: 'visual', ext: 'mp4', mime: 'video/mp4', bytes: await readFile(visual) },
    { name: 'audio', ext: 'wav', mime: 'audio/wav', bytes: await readFile(engine.file(speech.outputId)) },
  ])
  await rm(visual)
  await engine.notify(task, 'queued', { submitted: true })
  const { task_id = '' } = await engine.gateway.json<{ task_id?: string }>('/musetalk/tasks', {
    method: 'POST',
    ...form,
  })
  if (!/^[0-9a-f]{32}$/.test(task_id)) throw new Error('口播提交未返回有效编号；结果待核对')
  task.remoteId = task_id
  await engine.save()
}

export const talkKind: TaskKind<'talk'> = {
  capability: ({ resolution = '720p', quality }) => (quality === 'high' ? 'AVATAR_VIDEO' : CAPABILITIES[resolution]),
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
  complete: hasMedia,
  frame: ({ payload, media }) => (payload.resolution && media ? mediaFrame(media) : undefined),
  statusRoute: '/musetalk/tasks/',
  resultPath: '/download',
}

const CAPABILITIES: Record<string, BillingCapability> = {
  '720p': 'TALK_720',
  '1080p': 'TALK_1080',
  '2k': 'TALK_2K',
  '4k': 'TALK_4K',
}
