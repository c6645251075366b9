/*
 * Makes a full publishing route out of the few things in which one creator site differs from
 * another. creatorRoute supplies the messages for the user, the order of the uploads and the check
 * of the receipt, while the site object brings the cover's shape, the look at the page and, where
 * needed, an account check or a build step of its own.
 */
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import type { ApiPage, ApiRoute } from './api-publisher.ts'
import { type CoverShape, chosenCover, coverOrFirstPicture } from './draft-covers.ts'
import type { PublishRun } from './publish-run.ts'
import type { FilledPage } from './review.ts'

// What 小红书 and 哔哩哔哩 have in common when a post goes through the services of their pages.

interface CreatorSite {
  label: string
  uploadPage: string
  draftIssues(draft: DraftContent): string[]
  needsForm?: ApiRoute<void>['needsForm']
  /** What the account may choose from, and others that only the account can tell. */
  checkAccount?(run: PublishRun): Promise<void>
  coverShape(run: PublishRun): CoverShape
  build?(api: ApiPage): Promise<void>
  shown(run: PublishRun): Promise<FilledPage>
  refuses?: ApiRoute<void>['refuses']
}

const stages: Record<string, string> = {
  document_loading: '页面仍在加载',
  vue_root: '投稿页面组件尚未挂载',
  identity_api: '账号接口尚未初始化',
  upload_input: '视频选择控件尚未就绪',
  page_timeout: '页面响应超时',
  identity_request: '账号接口读取失败',
}

export const buildPost = ({ run, build }: ApiPage): Promise<void> => build({ draft: run.delivery.draft })

export const creatorRoute = (site: CreatorSite): ApiRoute<void> => ({
  label: site.label,
  uploadPage: site.uploadPage,
  bridge: 'apiBridge',
  ready: { limit: 120_000, every: 1000 },
  messages: {
    preparing: `正在初始化${site.label}网页接口`,
    login: `请打开${site.label}窗口完成登录，再继续`,
    // A stage without an entry in the table gets the text of identity_api, so the message never
    // shows undefined.
    notReady: stage =>
      `${site.label}网页接口初始化未完成：${stages[stage] ?? '账号接口尚未初始化'}；尚未上传视频或投稿，请打开平台窗口检查后继续`,
    waiting: stage => `正在初始化${site.label}网页接口：${stages[stage] ?? '账号接口尚未初始化'}`,
    uploading: (kind, percent) => `${site.label}SDK正在上传并处理${kind === 'video' ? '视频' : '封面'}（${percent}%）`,
    uploadFailed: ({ message }) => `${site.label}上传未完成：${message || '请检查网络后继续'}`,
    uploadLate: '平台接口处理超时',
    sourceChanged: '成片已变化，请重新创建发布记录',
    ready: `${site.label}视频、封面、文案与发布设置已准备，请检查后确认发布`,
    review: '',
    sending: `${site.label}接口正在投稿，请勿重复提交`,
    otherAttempt: '投稿回执不匹配',
    published: `${site.label}接口已确认投稿，展示以平台审核结果为准`,
    scheduled: time => `${site.label}已接收定时发布，计划 ${time}`,
    // The code is compared with undefined and not by truthiness, so a code of 0 still appears, as
    // （平台代码 0）.
    unknown: (reason, code) =>
      `${site.label}投稿结果未确认${code === undefined ? '' : `（平台代码 ${code}）`}：${reason}；请核对平台列表，不会自动重发`,
    late: `${site.label}接口迟到回执已核实，展示以平台审核结果为准`,
  },
  draftIssues: site.draftIssues,
  needsForm: site.needsForm,
  async media({ run, upload }) {
    // Before anything takes its time.
    await site.checkAccount?.(run)
    await upload('video', run.work().file)
    const shape = site.coverShape(run)
    // A chosen cover wins, even one of the other shape; next comes the picture captured earlier
    // for this delivery. Only then is a new one captured and its id stored, so that a repeated run
    // finds it.
    const cover = await coverOrFirstPicture(run, shape, chosenCover(run.delivery.draft, shape))
    await upload('cover', run.coverFile(cover))
  },
  async build(api) {
    await (site.build ?? buildPost)(api)
    return {}
  },
  probe: site.shown,
  shown: site.shown,
  // Without both the published phase and an id this yields undefined, so an uncertain answer
  // brings no receipt. A numeric id 42 becomes '42', and an empty bvid is left out.
  accepts({ phase, objectId, bvid }) {
    if (phase !== 'published' || !objectId) return
    return { objectId: String(objectId), ...(!!bvid && { bvid }) }
  },
  refuses: site.refuses,
})
