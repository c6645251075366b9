import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { TalkPlan } from '../../../shared/narration/talk-cuts.ts'
import { validateHighTalkFormat } from '../../../shared/narration/talk-quality-plan.ts'
import type { TalkInput, TalkRequest } from '../../../shared/narration/talk-request.ts'
import { taskRule } from '../../../shared/tasks/status.ts'
import type { Task, TaskResult } from '../../../shared/tasks/task.ts'
import { hashFile } from '../../base/digest.ts'
import type { Engine } from '../../tasks/engine.ts'
import { once } from '../../tasks/execution.ts'
import { fingerprint } from '../../tasks/local-routing.ts'
import type { HighRun, HighTalk } from './high-talk.ts'
import { continuity, identity, ratioFor, segmentAudio } from './high-talk-media.ts'
import { newRequest, runSegment } from './high-talk-segment.ts'
import { avatarCapabilities, configVersion, tierFor } from './talk-capabilities.ts'
import { joinTalk } from './talk-join.ts'
import { prepare } from './talk-segmentation.ts'
import { talkSources } from './talk-sources.ts'

const OTHER_ACCOUNT = '请使用原账号继续高质量口播任务'

/** Makes a talk of high quality: segment by segment at the digital-person service, at the cost that was confirmed. */
export async function highQualityTalk(engine: Engine, request: TalkRequest, askEvery = 15_000): Promise<TaskResult> {
  const format = validateHighTalkFormat(request.resolution, request.aspectRatio)
  const isVersion = (version?: number) => Number.isInteger(version) && version! >= 1
  if (!isVersion(request.priceVersion) || !isVersion(request.configVersion))
    throw new Error('请刷新高质量口播费用后再生成')
  const { character, speech } = talkSources(engine, request)
  const plan = await prepare(engine, speech)
  if (request.planFingerprint && request.planFingerprint !== plan.fingerprint)
    throw new Error('口播分段计划已变化，请重新确认费用')
  const input: TalkInput = {
    characterId: request.characterId,
    speechId: request.speechId,
    projectId: request.projectId,
    ...(request.creationId && { creationId: request.creationId }),
    quality: 'high',
    ...format,
    priceVersion: request.priceVersion,
    configVersion: request.configVersion,
    planFingerprint: plan.fingerprint,
  }
  const { fresh } = request
  const task = (begun(engine, input, fresh) ?? (await engine.task('talk', input, { fresh }))) as HighTalk
  engine.reopenLost(task)
  if (task.status === 'failed') agree(task, input)
  const { account } = engine
  if (!account?.token || !account.user || (task.billingOwner ?? account.user.id) !== account.user.id)
    throw new Error(OTHER_ACCOUNT)
  if (task.status === 'succeeded') return engine.result(task)
  task.billingOwner = account.user.id
  const same = account.guard(OTHER_ACCOUNT)
  const still: HighRun['still'] = async wait => {
    const answer = await wait
    same()
    return answer
  }
  const folder = join(engine.root, 'talk-segments', task.id)
  return once(engine, task, () => make({ engine, account, task, speech, character, folder, still, askEvery }, plan))
}

/**
 * The task of this talk that is open, else the last one that was cut in the same way: what it has made is paid for. New
 * prices alone are no reason for another one, only a finished talk that is wanted afresh is.
 */
function begun(engine: Engine, input: TalkInput, fresh = false): Task<'talk'> | undefined {
  const fields = ['characterId', 'speechId', 'projectId', 'creationId', 'quality', 'resolution', 'aspectRatio'] as const
  const same = engine.all('talk').filter(({ payload }) => fields.every(field => payload[field] === input[field]))
  const open = same.find(task => !taskRule(task).over)
  if (open && open.payload.planFingerprint !== input.planFingerprint)
    throw new Error('原口播任务使用已确认的分段计划，请继续原任务，未新建调用')
  const last = same.find(
    ({ status, payload }) => status !== 'cancelled' && payload.planFingerprint === input.planFingerprint,
  )
  return open ?? (fresh && last?.status === 'succeeded' ? undefined : last)
}

/** Takes the newer terms that the user has agreed to, for all that is still to be made. */
function agree(task: HighTalk, { priceVersion = 0, configVersion = 0 }: TalkInput): void {
  const { payload } = task
  if (priceVersion <= payload.priceVersion! && configVersion <= payload.configVersion!) return
  Object.assign(payload, { priceVersion, configVersion })
  task.businessFingerprint = fingerprint('talk', payload)
  for (const segment of task.talkSegments ?? [])
    if (segment.status !== 'succeeded') Object.assign(segment, newRequest())
}

async function make(run: HighRun, plan: TalkPlan): Promise<TaskResult> {
  const { engine, task, speech, folder, still } = run
  await engine.notify(task, 'running', { stage: 'preparing', message: '正在准备高质量口播', progress: 0 })
  const audioHash = await still(hashFile(engine.file(speech.outputId)))
  if (task.highQualityAudioHash && task.highQualityAudioHash !== audioHash)
    throw new Error('原配音内容已变化，请保留原口播任务')
  if (!task.highQualityPlan) await fix(run, plan, audioHash)
  await mkdir(folder, { recursive: true })
  const picture = await identity(run)
  const segments = task.talkSegments!
  const videos: string[] = []
  for (const segment of segments) {
    if (segment.status !== 'succeeded' || !engine.has(segment.outputId)) {
      const audio = await segmentAudio(run, segment)
      const previous = segments[segment.index - 1]
      const media = { identity: picture, audio, continuity: previous && (await continuity(run, previous)) }
      await runSegment(run, segment, media)
    }
    videos.push(engine.file(segment.outputId))
  }
  if (!task.highQualitySourceRegistered) await registerSource(run)
  return joinTalk(engine, task, speech, videos, folder)
}

/** Fixes what will be made and paid, as long as the service still offers what the user confirmed. */
async function fix({ engine, account, task, character, still }: HighRun, plan: TalkPlan, audioHash: string) {
  const { resolution, aspectRatio = 'source', priceVersion, configVersion: confirmed } = task.payload
  const offer = await still(avatarCapabilities(account))
  const tier = tierFor(offer, resolution)
  if (offer.video?.audio_driven !== true || !tier?.available) throw new Error('高质量口播服务尚未就绪，请稍后重试')
  if (tier.price?.version !== priceVersion || configVersion(offer) !== confirmed)
    throw new Error('高质量口播费用已变化，请刷新后确认')
  task.highQualityRatio = ratioFor(aspectRatio, character)
  task.highQualityAudioHash = audioHash
  task.highQualityPlan = plan
  task.talkSegments = plan.segments.map(segment => ({
    ...segment,
    ...newRequest(),
  }))
  await engine.save()
}

/** Tells the account server which segments make up the talk, so that it is known as one paid source. */
async function registerSource({ engine, account, task, speech, still }: HighRun): Promise<void> {
  const answer = await still(
    account.request<{ request_id?: string; status?: string; charge?: number; actual_seconds?: number }>(
      '/api/vocaret/avatar/talks/complete',
      { root_request_id: task.id, segment_request_ids: task.talkSegments!.map(({ requestId }) => requestId) },
    ),
  )
  const { request_id, status, charge, actual_seconds = Number.NaN } = answer ?? {}
  const isWhole = actual_seconds >= speech.media!.duration - 0.05 && actual_seconds <= 300
  if (request_id !== task.id || status !== 'succeeded' || charge !== 0 || !isWhole)
    throw new Error('口播成片来源尚未确认，请继续原任务')
  task.highQualitySourceRegistered = true
  await engine.save()
}
