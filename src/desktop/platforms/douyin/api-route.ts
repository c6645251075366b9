import { randomUUID } from 'node:crypto'
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { ApiPage, ApiRoute } from '../engine/api-publisher.ts'
import { requestedCovers } from '../engine/draft-covers.ts'
import { servicesOf, serviceValues } from '../engine/evidence.ts'
import type { BuiltPost, DouyinMedia, ImageReceipt, MediaKind, VideoReceipt } from './api-records.ts'
import { apiDraftIssues } from './draft.ts'
import { probe } from './page-calls.ts'

/** What is on the platform already. Its ids outlive the page, so that a later run needn't upload again. */
interface KeptMedia extends DouyinMedia {
  uid: string
  source: unknown
  coverIds: unknown
  uploadedAt: number
}

const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

async function media(api: ApiPage): Promise<DouyinMedia> {
  const { run, uid } = api
  const { draft, source } = run.delivery
  const kept = servicesOf(run.delivery).media as KeptMedia | null | undefined
  const reusable = kept?.uid === uid && same(kept.source, source)
  const found = reusable ? kept : await uploadMedia(api, draft)
  if (!same(found.coverIds, requestedCovers(run.delivery.draft))) throw new Error('封面选择已变化，请重新核对上传记录')
  return found
}

async function uploadMedia({ run, uid, upload }: ApiPage, draft: DraftContent): Promise<KeptMedia> {
  const { source } = run.delivery
  const coverIds = requestedCovers(draft)
  const cover = (kind: 'portrait' | 'landscape') =>
    coverIds[kind] ? upload<ImageReceipt>(kind, run.coverFile(coverIds[kind])) : null
  const video = await upload<VideoReceipt>('video', run.work().file)
  const [portrait, landscape] = [await cover('portrait'), await cover('landscape')]
  const kept: KeptMedia = { uid, source, video, portrait, landscape, coverIds, uploadedAt: Date.now() }
  run.update(serviceValues('douyin', { media: kept }))
  return kept
}

/** Every request for one delivery carries the same id, so that the platform can tell a repetition. */
async function build(api: ApiPage, { video, portrait, landscape }: DouyinMedia): Promise<{ videoId: string }> {
  const { run } = api
  const { draft } = run.delivery
  const creationId = servicesOf(run.delivery).attempt || randomUUID()
  run.update(serviceValues('douyin', { attempt: creationId }))
  const built = await api.build<BuiltPost>({ draft, video, portrait, landscape, creationId })
  if (!built.ready || built.videoId !== video.vid || built.title !== draft.title) throw new Error('抖音接口载荷未确认')
  return { videoId: video.vid }
}

const kinds: Record<MediaKind, string> = { video: '视频', portrait: '封面', landscape: '封面' }

export const douyinServices: ApiRoute<DouyinMedia> = {
  label: platformMetadata.douyin.name,
  uploadPage: '/creator-micro/content/upload',
  bridge: 'apiBridge',
  ready: { limit: 60_000, every: 500 },
  messages: {
    preparing: '正在初始化抖音网页接口',
    login: '请登录抖音后继续接口发布',
    notReady: () => '抖音网页SDK未就绪，请检查网络后继续',
    uploading: (kind, percent) => `抖音接口正在上传${kinds[kind as MediaKind]}（${percent}%）`,
    uploadFailed: ({ error }) => `抖音SDK上传失败：${error}`,
    uploadLate: '抖音接口上传超时；尚未发送发布请求',
    sourceChanged: '成片文件已改变',
    review: '抖音需要准备完整发布页面，请继续准备后检查',
    sending: '抖音接口发布请求正在发送；请勿重复提交',
    otherAttempt: '抖音发布回执不匹配',
    published: '抖音接口已确认发布，展示以平台审核结果为准',
    scheduled: time => `抖音已接收定时发布，计划 ${time}`,
    unknown: reason => `抖音接口结果未确认：${reason}；请核对平台作品列表，不会自动重发`,
    late: '抖音迟到的发布回执已确认，未重复投稿',
  },
  draftIssues: apiDraftIssues,
  media,
  build,
  probe,
  accepts: ({ phase, awemeId }) => (phase === 'published' && awemeId ? { awemeId } : undefined),
}
