import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { expectedVideo } from '../engine/files.ts'
import type { PageFlow } from '../engine/page-publisher.ts'
import { coverIssues, savedCover, setCover } from './cover-step.ts'
import { formIssues, showsText } from './draft.ts'
import { ownList } from './list-check.ts'
import { call, probe } from './page-calls.ts'
import type { ChannelsPageState } from './page-state.ts'
import { fillText } from './text-step.ts'

/** Used only where the settings say that 视频号 takes no posts through its page's services. */
export const channelsForm: PageFlow<ChannelsPageState> = {
  label: platformMetadata.channels.name,
  uploadPage: '/platform/post/create',
  form: { limit: 180_000, every: 1500 },
  messages: {
    preparing: '正在核对视频号账号与发布页面',
    login: '请放大发布画面完成视频号登录或验证，再继续发布',
    uploading: '正在后台上传视频号作品',
    filling: '视频上传完成，正在准备文案与封面',
    filled: '文案与封面已准备，等待视频号确认',
    remoteError: text => `视频号提示：${text}`,
    foreignForm: '尚未确认本条视频上传凭证',
    uploadLate: '视频号上传或处理等待超过 15 分钟，请检查网络后继续；尚未发送发布请求',
    late: '视频已上传，等待发布页面就绪超时，请检查后继续；尚未发送发布请求',
    ready: '上传及内容检查完成，请确认后发布',
    sourceChanged: '成片文件已改变，请重新保存发布内容',
    otherUpload: '本条作品上传会话已变化，请重新检查',
    notReady: '视频号作品、文案或封面尚未确认，请检查后继续',
    sending: '正在等待视频号确认发布',
    listing: '已提交，正在确认视频号作品列表结果',
    published: '视频号已确认发布，展示以平台审核结果为准',
    noReceipt: '未收到明确的发布成功提示，请查看视频号作品列表，避免重复发布',
    refused: text => `视频号提示：${text}。请查看视频号作品列表，避免重复发布`,
  },
  draftIssues: formIssues,
  probe,
  over: {
    find: ({ cover }) => (cover.asksForMore ? 'cover' : ''),
    close: page => call(page, 'declineCover'),
    stuck: () => '视频号封面页面需要核对，请检查发布窗口',
  },
  videoInput: ({ fileCount }) => (fileCount === 1 ? '[data-kesto-video]' : undefined),
  progress({ processing, percent }) {
    if (processing) return '视频已上传，视频号正在处理画面与封面'
    return percent === undefined ? '正在等待视频号确认上传完成' : `视频正在上传（${percent}%）`
  },
  isForm: ({ uploaded, titleCount, descriptionCount }) => uploaded && titleCount === 1 && descriptionCount === 1,
  steps: [fillText, setCover],
  hasText: (state, { draft }) => showsText(state, draft),
  issues: coverIssues,
  click: (run, page, { title, description, cover }) =>
    call(page, 'clickPublish', {
      video: expectedVideo(run),
      title,
      description,
      cover: savedCover(run) && cover.preview,
    }),
  list: ownList,
}
