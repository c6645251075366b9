import { randomUUID } from 'node:crypto'
import type { CoverIds } from '../../../shared/publishing/draft.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { ApiPage, ApiRoute } from '../engine/api-publisher.ts'
import { coverOrFirstPicture, requestedCovers } from '../engine/draft-covers.ts'
import { servicesOf, serviceValues } from '../engine/evidence.ts'
import type { PublishRun } from '../engine/publish-run.ts'
import type { FilledPage } from '../engine/review.ts'
import type { ChannelsMedia, ChannelsOrder, MediaKind, MediaReceipt } from './api-records.ts'
import { apiDraftIssues, showsText } from './draft.ts'
import { probe } from './page-calls.ts'

async function media({ run, upload }: ApiPage): Promise<ChannelsMedia> {
  const chosen = requestedCovers(run.delivery.draft)
  const coverIds = { ...chosen, portrait: await coverOrFirstPicture(run, 'portrait', chosen.portrait) }
  const cover = (kind: keyof CoverIds) => upload<MediaReceipt>(kind, run.coverFile(coverIds[kind]))
  const video = await upload<MediaReceipt>('video', run.work().file)
  const portrait = await cover('portrait')
  const landscape = coverIds.landscape ? await cover('landscape') : null
  const found = { video, portrait, landscape, coverIds }
  run.update(serviceValues('channels', { media: found }))
  return found
}

const BUILD_LIMIT = 600_000

async function build(
  { run, page, build }: ApiPage,
  { video, landscape }: ChannelsMedia,
): Promise<{ videoUuid: string }> {
  const { draft } = run.delivery
  const clientId = servicesOf(run.delivery).attempt || randomUUID()
  run.update({ ...serviceValues('channels', { attempt: clientId }), message: '正在进行视频号发布前校验' })
  const order: ChannelsOrder = { draft, videoUuid: video.uuid, landscape: !!landscape, clientId }
  let asked = false
  await build(order, {
    limit: BUILD_LIMIT,
    // The platform may want to see a person before it lets its form say what it would send.
    async meanwhile() {
      const { verificationRequired, blockingDialog } = await probe(run)
      if (asked || !(verificationRequired || blockingDialog)) return
      asked = true
      run.update({ message: '请打开发布画面，完成视频号发布前安全校验' })
      await page.show()
    },
  })
  return { videoUuid: video.uuid }
}

async function shown(run: PublishRun): Promise<FilledPage> {
  const state = await probe(run)
  const media = state.uploaded && state.cover.preview !== ''
  return { ...state, content: showsText(state, run.delivery.draft), media }
}

const kinds: Record<MediaKind, string> = { video: '视频', portrait: '封面', landscape: '封面' }

export const channelsServices: ApiRoute<ChannelsMedia> = {
  label: platformMetadata.channels.name,
  uploadPage: '/platform/post/create',
  bridge: 'apiBridge',
  ready: { limit: 120_000, every: 1000 },
  messages: {
    preparing: '正在初始化视频号网页接口',
    login: '请打开视频号窗口扫码登录并选择原账号，再继续接口发布',
    notReady: () => '视频号网页SDK未就绪，请检查页面或登录身份后继续',
    uploading: (kind, percent) => `视频号接口正在上传${kinds[kind as MediaKind]}（${percent}%）`,
    uploadFailed: ({ kind }) => `视频号${kinds[kind as MediaKind]}上传未完成，请检查网络后继续`,
    uploadLate: '视频号上传超时；尚未提交发布',
    sourceChanged: '成片文件已改变，请重新保存发布内容',
    review: '视频号发布页面已变化或尚未准备完成，请继续准备后检查',
    ready: '视频号视频、封面、文案与发布设置已准备，请检查后确认发布',
    sending: '视频号接口发布请求正在发送；请勿重复提交',
    otherAttempt: '视频号发布回执不匹配',
    published: '视频号接口已确认发布，展示以平台审核结果为准',
    scheduled: time => `视频号已接收定时发布，计划 ${time}`,
    unknown: reason => `视频号接口结果未确认：${reason}；请核对作品列表，不会自动重发`,
    late: '视频号迟到的发布回执已核实，展示以平台审核结果为准',
  },
  draftIssues: apiDraftIssues,
  media,
  build,
  shown,
  built: delivery => ({ videoUuid: (servicesOf(delivery).media as ChannelsMedia).video.uuid }),
  probe,
  accepts: ({ phase, objectId, verification, videoUuid }, submission) =>
    phase === 'published' && objectId && videoUuid === submission.videoUuid
      ? { objectId: String(objectId), verification }
      : undefined,
}
