import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { quote } from '../../../shared/account/pricing.ts'
import type { MediaInfo } from '../../../shared/library/media.ts'
import { ratioValue } from '../../../shared/narration/talk-format.ts'
import type { Billing, ServerResult } from '../../../shared/tasks/task.ts'
import { digest } from '../../base/digest.ts'
import { assertTold, namesFile, UnusableAnswer } from '../../models/proof.ts'
import type { RemoteRequest } from '../../tasks/kinds.ts'
import { succeeded } from '../../tasks/service-job.ts'
import { keepDownload } from '../outputs.ts'
import { isGone, isUnheardOf, ResultGone } from '../remote-job.ts'
import { knownPercent, type ProgressAnswer } from '../task-progress.ts'
import type { HighRun, HighTalkSegment } from './high-talk.ts'
import { avatarCapabilities, tierFor } from './talk-capabilities.ts'

// One segment at the digital-person service. Its request id names it there: a lost answer is looked up by it, and
// whatever is sent again is sent under the same id with the same body. Only what came to nothing gets another id.

const ASK_FOR = 60 * 60_000
const TASKS = '/api/vocaret/avatar/tasks/'
const USELESS = '生成的高质量口播片段无法使用，请重新生成'

export const segmentRequest = ({ requestId, submitted, status }: HighTalkSegment): RemoteRequest => ({
  route: TASKS,
  id: requestId,
  submitted,
  status,
})

/** A segment that nothing was sent for. */
export const newRequest = () => ({
  requestId: randomUUID().replaceAll('-', ''),
  status: 'new' as const,
  submitted: undefined,
  acknowledged: undefined,
  bodyHash: undefined,
  untoldSince: undefined,
})

/** The files that a segment is generated from. */
export interface SegmentMedia {
  identity: string
  continuity?: string
  audio: string
}

/** What the service says of a segment. */
interface AvatarStatus extends ProgressAnswer {
  state?: string
  message?: string
  result?: ServerResult & { duration?: number; width?: number; height?: number }
  billing?: Billing
}

export async function runSegment(run: HighRun, segment: HighTalkSegment, media: SegmentMedia): Promise<void> {
  const { engine, task, account } = run
  const count = task.talkSegments!.length
  if (segment.status === 'failed' && segment.submitted) Object.assign(segment, newRequest())
  let known: AvatarStatus | undefined = (await lookUp(run, segment)) ?? (await submit(run, segment, media))
  const answer = await succeeded<AvatarStatus>(engine, {
    async ask() {
      const told = known ?? (await ask(run, segment))
      known = undefined
      return told
    },
    async tell(told, state) {
      segment.status = state
      await engine.notify(task, 'running', {
        stage: 'talk-segments',
        message: `正在生成口播 ${segment.index + 1}/${count}`,
        segmentIndex: segment.index,
        segmentCount: count,
        progress: Math.floor(((segment.index + (knownPercent(told) ?? 0) / 100) / count) * 90),
      })
    },
    fail({ message }) {
      segment.status = 'failed'
      return fail(run, new Error(message || '高质量口播片段未完成，请查看原任务'))
    },
    unclear({ message }) {
      segment.status = 'unknown'
      return message || '原口播任务结果待核对，没有重新生成'
    },
    every: run.askEvery,
    limit: ASK_FOR,
    late: '查询超时，口播任务编号已保留，请继续查询原任务',
  })
  await complete(run, segment, answer).catch(cause => {
    if (!(cause instanceof UnusableAnswer)) throw cause
    segment.status = 'failed' // it alone is made anew
    return fail(run, new Error(cause.message, { cause }))
  })
  await account.refresh().then(account.onChanged, () => {}) // the charge shows; the segment doesn't depend on it
}

async function ask({ account, still }: HighRun, { requestId }: HighTalkSegment): Promise<AvatarStatus> {
  await still(Promise.resolve())
  return still(account.request<AvatarStatus>(TASKS + requestId))
}

/** What became of a request that may have been received; nothing when the service doesn't know it. */
async function lookUp(run: HighRun, segment: HighTalkSegment): Promise<AvatarStatus | undefined> {
  if (!segment.submitted) return undefined
  try {
    return await ask(run, segment)
  } catch (error) {
    if (isUnheardOf(error)) return undefined
    throw error
  }
}

async function submit(run: HighRun, segment: HighTalkSegment, media: SegmentMedia): Promise<AvatarStatus> {
  const { engine, account, task, still } = run
  const body = await still(bodyFor(run, segment, media))
  const bodyHash = digest(body)
  if (segment.bodyHash && segment.bodyHash !== bodyHash) throw new Error('原口播提交内容已变化，没有重复提交')
  segment.bodyHash = bodyHash
  await engine.save()
  await assertAffordable(run, segment)
  Object.assign(segment, { submitted: true, status: 'submitting' })
  const count = task.talkSegments!.length
  await engine.notify(task, 'queued', {
    submitted: true,
    remoteId: task.id,
    stage: 'submitting',
    message: `正在提交口播 ${segment.index + 1}/${count}`,
    segmentIndex: segment.index,
    segmentCount: count,
  })
  try {
    const answer = await still(account.request<AvatarStatus>('/api/vocaret/avatar/talks', body))
    segment.acknowledged = true
    await engine.save()
    account.refreshBalance().catch(() => {})
    return answer
  } catch (error) {
    if (isRefusal(error as Refusal)) return reject(run, segment, error as Refusal)
    throw error
  }
}

export async function bodyFor({ task }: HighRun, segment: HighTalkSegment, media: SegmentMedia) {
  const base64 = (file: string) => readFile(file, 'base64')
  const { projectId, creationId, resolution, priceVersion, configVersion } = task.payload
  return {
    request_id: segment.requestId,
    project_id: projectId,
    ...(creationId && { creation_id: creationId }),
    root_request_id: task.id,
    segment_index: segment.index,
    segment_count: task.talkSegments!.length,
    reference_image: await base64(media.identity),
    ...(media.continuity && { continuity_image: await base64(media.continuity) }),
    driving_audio: await base64(media.audio),
    source_audio_sha256: segment.audioHash,
    root_audio_sha256: task.highQualityAudioHash,
    audio_seconds: segment.audioSeconds,
    duration: segment.generationDuration,
    resolution: resolution === '2k' ? '2K' : '768P',
    ratio: task.highQualityRatio,
    price_version: priceVersion,
    config_version: configVersion,
  }
}

type Refusal = Error & { status?: number; code?: string }

const REFUSED = new Set<unknown>([
  ...[400, 402, 403, 413, 422, 429],
  'VOCARET_PRICE_CONFLICT',
  'INSUFFICIENT_BALANCE',
  'AVATAR_CONFIG_CONFLICT',
  'AVATAR_UPDATE_REQUIRED',
  'IDEMPOTENCY_CONFLICT',
])
const isRefusal = ({ status, code }: Refusal) => REFUSED.has(status) || REFUSED.has(code)

async function reject(run: HighRun, segment: HighTalkSegment, error: Refusal): Promise<never> {
  const rejection = { rejectionCode: error.code, rejectionMessage: error.message }
  Object.assign(segment, { submitted: false, status: 'failed', ...rejection })
  return fail(run, error)
}

async function fail({ engine, task }: HighRun, error: Error): Promise<never> {
  await engine.notify(task, 'failed', { stage: 'failed', recovering: false, message: error.message })
  throw error
}

/** Nothing is sent that the user did not confirm the price of, or that the rest of the talk could not be paid after. */
async function assertAffordable(run: HighRun, segment: HighTalkSegment): Promise<void> {
  const { account, task, still } = run
  const price = tierFor(await still(avatarCapabilities(account)), task.payload.resolution)?.price
  await still(account.refreshBalance())
  const refuse = (message: string, code: string) =>
    reject(run, segment, Object.assign(new Error(message), { code, status: 409 }))
  const open = task.talkSegments!.filter(({ status }) => status !== 'succeeded')
  const rule = { quantity: 1, ...price, rounding_step: 5 }
  const cost = open.reduce((sum, { generationDuration }) => sum + (quote(rule, generationDuration) ?? Number.NaN), 0)
  if (price?.version !== task.payload.priceVersion || Number.isNaN(cost))
    return refuse('口播费用已变化，请刷新后确认', 'VOCARET_PRICE_CONFLICT')
  if (account.balance === null || account.balance < cost)
    return refuse(`本阶段需要${cost}积分，余额不足，未提交新视频请求`, 'INSUFFICIENT_BALANCE')
}

/** Takes a generated segment when it is exactly what the service says it made, and what was asked for. */
async function complete(run: HighRun, segment: HighTalkSegment, { result, billing }: AvatarStatus): Promise<void> {
  const { engine, account, task, folder, still } = run
  const { index, requestId, generationDuration } = segment
  const { bytes = 0, sha256 = '', duration = Number.NaN, width = 0, height = 0 } = result ?? {}
  const isLong = (seconds: number) => Math.abs(seconds - generationDuration) <= 0.25
  assertTold(
    namesFile({ bytes, sha256 }) && Number.isFinite(duration),
    segment,
    '口播结果信息尚未确认，请继续原任务',
    USELESS,
  )
  const isSharp = Math.min(width, height) >= (task.payload.resolution === '2k' ? 1440 : 768)
  const isShaped = Math.abs(width / height - ratioValue(task.highQualityRatio!)) <= 0.015
  if (!isLong(duration) || !isSharp || !isShaped) throw new UnusableAnswer(USELESS)
  const segmentCount = task.talkSegments!.length
  await engine.notify(task, 'downloading', { stage: 'downloading', segmentIndex: index, segmentCount })
  const video = await still(account.request<Buffer>(`${TASKS}${requestId}/result`)).catch(error => {
    throw isGone(error) ? new ResultGone(error) : error
  })
  const file = join(folder, `generated-${index}.mp4`)
  const damaged = '口播下载校验未通过，请继续获取原结果'
  const check = {
    told: { bytes, sha256 },
    damaged,
    otherwise: USELESS,
    accepts: (video: MediaInfo) =>
      video.video && video.audio && video.width === width && video.height === height && isLong(video.duration),
  }
  await still(keepDownload(video, file, check))
  const outputId = `hq-segment-${requestId}`
  engine.register(outputId, file)
  Object.assign(segment, { status: 'succeeded', outputId, serverResult: result, billing })
  await engine.save()
}
