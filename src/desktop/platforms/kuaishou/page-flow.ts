import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { expectedVideo } from '../engine/files.ts'
import type { PageFlow } from '../engine/page-publisher.ts'
import { applyCover, coverIssues } from './cover-step.ts'
import { draftIssues } from './draft.ts'
import { mirrorMessages } from './mirrors.ts'
import { call, probe } from './page-calls.ts'
import type { KuaishouPageState } from './page-state.ts'
import { settingsIssues } from './settings.ts'
import { applySettings } from './settings-step.ts'
import { fillText, hasText } from './text-step.ts'

const stuck = {
  survey: '快手满意度调查未能安全关闭，请在发布窗口手动关闭后继续',
  guide: '请先关闭快手的新手引导，再点击继续发布',
}

export const kuaishouForm: PageFlow<KuaishouPageState> = {
  label: platformMetadata.kuaishou.name,
  uploadPage: '/article/publish/video?tabType=1',
  form: { limit: 300_000, every: 1500 },
  messages: {
    ...mirrorMessages,
    preparing: '正在打开快手发布页',
    login: '请在快手窗口扫码、完成验证，再点击继续发布',
    uploading: '正在后台上传作品',
    remoteError: text => `快手提示：${text}`,
    foreignForm: '尚未确认本条作品的视频上传凭证，请重新打开发布窗口上传',
    late: '请在快手窗口检查上传、封面和发布设置，完成后点击继续发布',
    ready: '上传及内容检查完成，请查看发布画面后确认发布',
    sourceChanged: '成片文件已改变，请重新保存发布内容',
    otherUpload: '尚未确认本条作品的视频已上传，请重新检查发布记录',
    notReady: '快手发布内容与保存的文案不一致、超过 500 字，或视频尚未上传完成，请检查后继续',
    sending: '已发送发布请求，正在等待快手确认',
    published: '快手已完成发布，公开展示仍以平台审核结果为准',
    noReceipt: '未收到明确的发布成功提示，请先查看快手作品列表，避免重复发布',
  },
  draftIssues,
  probe,
  over: {
    find: ({ card }) => card,
    close: page => call(page, 'closeCard'),
    stuck: card => stuck[card as keyof typeof stuck],
  },
  videoInput: ({ fileCount }) => (fileCount === 1 ? '[data-kesto-ks-video]' : undefined),
  progress: () => '快手正在上传或处理视频，请稍候',
  isForm: ({ descriptionCount, uploadComplete }) => descriptionCount === 1 && uploadComplete,
  steps: [fillText, applySettings, applyCover],
  hasText,
  issues: (run, state) => [...settingsIssues(run.delivery.draft.settings, state), ...coverIssues(run, state)],
  click: (run, page) => call(page, 'clickPublish', expectedVideo(run)),
}
