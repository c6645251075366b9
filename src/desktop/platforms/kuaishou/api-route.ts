import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { kuaishouNeedsForm, kuaishouText } from '../../../shared/publishing/post-text.ts'
import type { ApiPage, ApiRoute } from '../engine/api-publisher.ts'
import { chosenCover, coverOrFirstPicture, shapeOf } from '../engine/draft-covers.ts'
import { serviceValues } from '../engine/evidence.ts'
import type { BuiltPost, CoverReceipt, PostOrder, VideoReceipt } from './api-records.ts'
import { draftIssues } from './draft.ts'
import { mirrorMessages } from './mirrors.ts'
import { probe } from './page-calls.ts'

interface KuaishouMedia {
  video: VideoReceipt
  cover: CoverReceipt | null
}

async function media({ run, uid, upload }: ApiPage): Promise<KuaishouMedia> {
  const { draft, source, platform } = run.delivery
  const work = run.work()
  const shape = shapeOf(work)
  const video = await upload<VideoReceipt>('video', work.file)
  const chosen = chosenCover(draft, shape)
  // 快手 makes a cover of most videos by itself.
  const coverId = chosen || (video.hasDefaultCover ? '' : await coverOrFirstPicture(run, shape, ''))
  const cover = coverId ? await upload<CoverReceipt>('cover', run.coverFile(coverId)) : null
  const record = { uid, source, video, cover, coverId, uploadedAt: Date.now() }
  run.update(serviceValues(platform, { media: record }))
  return { video, cover }
}

async function build({ run, session, build }: ApiPage, { video, cover }: KuaishouMedia) {
  const { draft } = run.delivery
  const { fileId } = video
  const built = await build<BuiltPost>({ draft, fileId, cover: cover !== null } satisfies PostOrder)
  if (!built.ready || built.fileId !== fileId || built.caption !== kuaishouText(draft))
    throw new Error('快手发布文案或载荷不一致')
  return { fileId, ...session }
}

const failures: Record<string, string> = {
  video_size_limit: '视频文件超过快手的大小限制',
  video_duration_limit: '视频时长超过快手的限制',
  cover_size_limit: '封面图片超过快手的大小限制',
  upload_pre_failed: '快手暂时不接受上传，请稍后继续',
}

export const kuaishouServices: ApiRoute<KuaishouMedia> = {
  label: platformMetadata.kuaishou.name,
  uploadPage: '/article/publish/video?tabType=1',
  bridge: 'apiBridge',
  ready: { limit: 240_000, every: 1000 },
  messages: {
    preparing: '正在初始化快手网页接口',
    login: '请打开快手窗口完成登录或验证，再继续接口发布',
    notReady: () => '快手官方发布页加载超时，请检查网络后继续；尚未上传或提交',
    ...mirrorMessages,
    uploading: (kind, percent) => `快手接口正在上传${kind === 'video' ? '视频' : '封面'}（${percent}%）`,
    uploadFailed: ({ error = '' }) => `快手SDK上传失败：${failures[error] ?? error}`,
    uploadLate: '快手接口上传超时；尚未提交发布',
    sourceChanged: '成片文件已改变',
    review: '快手需要准备完整发布页面，请继续准备后检查',
    sending: '快手接口发布请求正在发送；请勿重复提交',
    otherAttempt: '快手发布回执不匹配',
    published: '快手接口已确认发布，展示以平台审核结果为准',
    scheduled: time => `快手已接收定时发布，计划 ${time}`,
    unknown: (reason, code) =>
      `快手接口结果未确认${code === undefined ? '' : `（平台代码 ${code}）`}：${reason}；请查看平台作品列表，不会自动重发`,
    late: '快手迟到的发布回执已确认，未重复投稿',
  },
  draftIssues,
  needsForm: kuaishouNeedsForm,
  media,
  build,
  probe,
  accepts({ phase, code, photoId, fileId, isolationMode }, submission) {
    const same = fileId === submission.fileId && isolationMode === submission.isolationMode
    if (phase !== 'published' || code !== 1 || !same) return
    return { code, ...(!!photoId && { photoId }) }
  },
  /** What 快手 asks for before it takes a post at all. */
  refuses({ code, message = '' }) {
    if (code === undefined || code === 1) return
    const refused = `快手没有接受这条作品：${message}。`
    if (/需完成声明|请选择作者声明/.test(message))
      return { message: `${refused}请点击继续，在快手发布页面选择作者声明`, byForm: true }
    if (message.includes('作品描述超过上限')) return { message: `${refused}请取消后缩短文案，重新发布` }
  },
}
