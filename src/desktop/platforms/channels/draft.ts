import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { channelsText, channelsTitle } from '../../../shared/publishing/post-text.ts'
import { complaints } from '../../../shared/publishing/rules.ts'
import { flatText } from '../engine/flat-text.ts'
import type { ChannelsPageState } from './page-state.ts'

// What 视频号 takes of a draft. The same rules are asked before anything is opened, and in the page before it sends.

const { title: longestTitle, description: longestCaption } = platformMetadata.channels.limits

type Shown = Pick<ChannelsPageState, 'titleCount' | 'descriptionCount' | 'title' | 'description'>

/** The form says exactly what the draft says. */
export const showsText = (state: Shown, draft: DraftContent): boolean =>
  state.titleCount === 1 &&
  state.descriptionCount === 1 &&
  state.title === channelsTitle(draft) &&
  flatText(state.description) === flatText(channelsText(draft))

const textIssues = (draft: DraftContent): string[] =>
  complaints([
    [!channelsTitle(draft), '请填写包含中文、英文或数字的视频号标题'],
    [channelsTitle(draft).length > longestTitle, `视频号短标题最多 ${longestTitle} 字（含空格和标点），请精简后发布`],
    [channelsText(draft).length > longestCaption, `视频号描述与话题合计最多 ${longestCaption} 字`],
  ])

const BY_HAND = '视频号的定时、权限或附加设置需要在发布窗口核对，暂不自动提交'

/** What neither way can say: the user has to do that on the platform's page. */
const needsUser = ({ settings, chapters }: DraftContent): boolean => {
  const { visibility, allowDownload, allowComment, location, collection, hotspot } = settings
  const limited = (!!visibility && visibility !== 'public') || allowDownload === false || allowComment === false
  return limited || !!(location || collection || hotspot) || chapters.length > 0
}

const isDeclared = ({ settings }: DraftContent): boolean =>
  !!settings.declaration || settings.originalStatement === true

/** Why a draft can't go through the page's own services. */
export const apiDraftIssues = (draft: DraftContent): string[] => [
  ...textIssues(draft),
  ...complaints([
    [needsUser(draft), BY_HAND],
    [draft.settings.declaration === 'original', '视频号内容标注只支持不标注或 AI 生成，请单独设置原创声明'],
  ]),
]

/** Why it can't go through the form, in which we set no more than texts and cover. */
export const formIssues = (draft: DraftContent): string[] => [
  ...textIssues(draft),
  ...complaints([
    [!!draft.settings.scheduleAt, '请在视频号页面核对定时设置'],
    [needsUser(draft) || isDeclared(draft), BY_HAND],
  ]),
]
