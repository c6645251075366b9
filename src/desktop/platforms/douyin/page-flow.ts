import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { expectedVideo } from '../engine/files.ts'
import type { PageFlow } from '../engine/page-publisher.ts'
import { applyCovers, coverIssues } from './covers-step.ts'
import { call, probe } from './page-calls.ts'
import type { DouyinPageState } from './page-state.ts'
import { settingsIssues } from './settings.ts'
import { applySettings } from './settings-step.ts'
import { fillText, hasText } from './text-step.ts'

const isForm = (state: DouyinPageState) => state.titleCount === 1 && state.descriptionCount === 1

export const douyinForm: PageFlow<DouyinPageState> = {
  label: platformMetadata.douyin.name,
  uploadPage: '/creator-micro/content/upload',
  form: { limit: 180_000, every: 1500 },
  messages: {
    preparing: '正在打开抖音，请完成首次登录或验证码',
    login: '请放大发布画面完成登录或验证，再继续发布',
    uploading: '正在后台上传作品',
    remoteError: text => `抖音提示：${text}`,
    foreignForm: '尚未确认本条作品的视频已上传，请在抖音窗口检查',
    late: '请在抖音窗口检查上传、封面和发布设置，完成后点击继续发布',
    ready: '上传及内容检查完成，请查看发布画面后确认发布',
    sourceChanged: '成片文件已改变，请重新保存发布内容',
    otherUpload: '尚未确认本条作品的视频已上传，请重新检查发布记录',
    notReady: '发布页内容与保存的文案不一致或平台尚未就绪，请检查后再继续',
    sending: '已发送发布请求，正在等待抖音确认',
    published: '抖音已完成发布，公开展示仍以平台审核结果为准',
    noReceipt: '未收到明确的发布成功提示，请先查看抖音作品列表，避免重复发布',
  },
  probe,
  videoInput: ({ fileCount }) => (fileCount === 1 ? '[data-kesto-video]' : undefined),
  isForm,
  steps: [fillText, applySettings, applyCovers],
  hasText: (state, delivery) => hasText(state, delivery),
  issues: (run, state) => {
    const { chapters, settings } = run.delivery.draft
    return [
      ...(chapters.length ? ['视频章节尚未自动确认，请在抖音窗口核对'] : []),
      ...settingsIssues(settings, state.settings),
      ...coverIssues(run, state),
    ]
  },
  click: (run, page) => call(page, 'clickPublish', expectedVideo(run)),
  // A notice that stood there before the click is about an earlier post.
  showsSuccess: ({ success }, before) => success && !before.success,
}
