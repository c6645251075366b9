import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { expectedVideo } from '../engine/files.ts'
import type { PageFlow } from '../engine/page-publisher.ts'
import { applyCover, coverIssues } from './cover-step.ts'
import { formDraftIssues } from './draft.ts'
import { call, probe } from './page-calls.ts'
import type { ArchivePageState } from './page-state.ts'
import { applySettings, settingsIssues } from './settings-step.ts'
import { fillText, hasWords } from './text-step.ts'

export const bilibiliForm: PageFlow<ArchivePageState> = {
  label: platformMetadata.bilibili.name,
  uploadPage: '/york/videoup',
  form: { limit: 300_000, every: 1000 },
  messages: {
    preparing: '正在打开B站投稿页',
    login: '请在B站窗口完成登录和验证',
    uploading: '正在上传B站作品',
    remoteError: text => `B站提示：${text}`,
    foreignForm: 'B站未确认本条视频的上传凭证',
    late: 'B站上传或页面处理超时，请检查后继续',
    ready: 'B站上传与内容检查完成，请确认后发布',
    sourceChanged: '成片文件已改变，请重新保存发布内容',
    otherUpload: '本条B站上传会话已变化',
    notReady: 'B站发布页面尚未就绪，请检查上传状态、封面或安全验证',
    sending: '已发送B站投稿请求，正在等待确认',
    published: 'B站已接收稿件，公开展示以平台审核结果为准',
    noReceipt: '未收到B站明确的投稿成功回执，请先检查稿件列表，避免重复投稿',
    refused: text => `B站提示：${text}。请先检查稿件列表，避免重复投稿`,
  },
  draftIssues: formDraftIssues,
  probe,
  videoInput: ({ fileCount }) => (fileCount === 1 ? '[data-kesto-bili=video]' : undefined),
  isForm: ({ uploadReady, titleCount }) => uploadReady && titleCount === 1,
  steps: [fillText, applySettings, applyCover],
  hasText: (state, { draft }) => hasWords(state, draft),
  issues: (run, state) => [...settingsIssues(run, state), ...coverIssues(run, state)],
  click: (run, page) => call(page, 'clickPublish', expectedVideo(run)),
}
