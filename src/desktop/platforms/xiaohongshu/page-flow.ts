import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { expectedVideo } from '../engine/files.ts'
import type { PageFlow } from '../engine/page-publisher.ts'
import { hasWords } from './caption.ts'
import { applyCover, isCoverTaken } from './cover-step.ts'
import { formDraftIssues } from './draft.ts'
import { call, probe } from './page-calls.ts'
import type { NotePageState } from './page-state.ts'
import { fillText } from './text-step.ts'

export const xiaohongshuForm: PageFlow<NotePageState> = {
  label: platformMetadata.xiaohongshu.name,
  uploadPage: '/publish/publish?target=video',
  form: { limit: 300_000, every: 1500 },
  messages: {
    preparing: '正在打开小红书发布页',
    login: '请确认小红书窗口登录的是所选账号，再继续上传检查',
    uploading: '正在后台上传小红书作品',
    remoteError: text => `小红书提示：${text}`,
    foreignForm: '视频上传凭证不匹配，请重新创建上传检查',
    late: '小红书上传检查超时，请查看平台窗口',
    ready: '上传及文案检查完成，请查看发布画面后确认发布',
    sourceChanged: '成片文件已变化，请重新创建上传检查',
    otherUpload: '视频或上传会话已变化，请重新检查',
    notReady: '小红书发布页面尚未准备完成，请检查平台提示后继续',
    sending: '已发送发布请求，正在等待小红书确认',
    published: '小红书已确认发布，展示以平台审核为准',
    noReceipt: '未收到小红书明确成功提示，请核对作品列表，避免重复发布',
    refused: text => `小红书提示：${text}；请先核对平台作品列表`,
  },
  draftIssues: formDraftIssues,
  probe,
  videoInput: ({ fileCount }) => (fileCount === 1 ? '[data-kesto-xhs-video]' : undefined),
  isForm: ({ uploadReady }) => uploadReady,
  steps: [fillText, applyCover],
  hasText: (state, { draft }) => hasWords(state, draft),
  issues: (run, state) => [
    ...(isCoverTaken(run, state) ? [] : ['请在小红书页面核对并设置封面后确认发布']),
    ...(state.visibility === (run.delivery.draft.settings.visibility || 'public')
      ? []
      : ['请在小红书页面核对可见范围']),
  ],
  click: (run, page) => call(page, 'clickPublish', expectedVideo(run)),
}
