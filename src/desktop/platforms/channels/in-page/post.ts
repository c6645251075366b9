import type { OwnSetting } from '../../../../shared/publishing/platforms/declared.ts'
import { channelsText, channelsTitle } from '../../../../shared/publishing/post-text.ts'
import { only } from '../../engine/in-page/elements.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import type { ChannelsOrder, MediaKind } from '../api-records.ts'
import { partWith } from './page-objects.ts'
import type { ChannelsApi } from './services.ts'

// Fills the platform's own form, which then says what it would send. Only that is ever sent.

/** For the user. Whatever else fails in the page stays there. */
export class Issue extends Error {}

export async function fillForm(api: ChannelsApi, order: ChannelsOrder): Promise<void> {
  const { form } = api
  const { draft } = order
  const { postCreate } = form.$refs
  const { video, portrait, landscape } = mediaFor(api, order)
  const { url } = portrait
  const covers = { thumbUrl: url, fullThumbUrl: url, coverUrl: url, fullCoverUrl: url }
  postCreate.updatePostDesc({
    mediaType: 4,
    description: channelsText(draft),
    shortTitle: [{ shortTitle: channelsTitle(draft) }],
    media: [{ ...video, ...covers, ...(landscape && { shareCoverUrl: landscape.url }) }],
  })
  postCreate.updateState({ canPost: true })
  const time = secondsOf(draft.settings.scheduleAt) || undefined
  postCreate.updateEffectTime?.(time)
  form.handleUpdateEffectTime?.(time)
  await form.$nextTick()
  for (const [name, set] of Object.entries(setters)) set(form, draft.settings[name])
  await setLabel(form, draft.settings.declaration === 'ai')
}

const setters: Record<OwnSetting<'channels'>, (form: PageObject, value: unknown) => void> = {
  originalStatement: (form, value) => declareOriginal(form, value === true),
}

/** What is up in this page. */
function mediaFor({ tasks }: ChannelsApi, order: ChannelsOrder): Record<MediaKind, PageObject> {
  const [video, portrait, landscape] = [tasks.video, tasks.portrait, order.landscape ? tasks.landscape : undefined].map(
    task => task?.phase === 'complete' && task.media,
  )
  if (video?.md5sum !== order.videoUuid || !portrait || (order.landscape && !landscape))
    throw new Issue('本条视频上传凭证已变化，请重新准备')
  return { video, portrait, landscape }
}

const secondsOf = (time: string) => (time ? Math.floor(Date.parse(time) / 1000) : 0)

function declareOriginal(form: PageObject, wanted: boolean): void {
  if (wanted && !form.canShowOriginalMark)
    throw new Issue(
      '当前视频号账号尚未开放原创声明权限。已保留你的原创设置，请取消后更换有权限的账号，或在账号发布设置中明确选择不声明原创，再重新发布',
    )
  if (wanted && form.disDeclareOriginal)
    throw new Issue('视频号暂不允许此作品声明原创。已保留你的原创设置，请在平台页面检查作品限制后再决定是否调整')
  form.updateOriginal?.(wanted)
  if (form.checkOriginalFlag() !== wanted) throw new Issue('视频号原创声明与星鹿设置不一致，已停止提交')
}

/** What the platform calls it, in any of its ways. */
const AI = /^(作品含|内容为|内容由|由)?(AI|人工智能)生成(内容)?$/
const UNCONFIRMED = '视频号 AI 标注未能确认，已停止提交'

async function setLabel(form: PageObject, wanted: boolean): Promise<void> {
  const list = partWith(form, 'loadMarkingList', 'selectOption')
  form.updateMarkTag?.(null)
  if (!wanted) {
    // Choosing the chosen one takes it back.
    if (list?.selectedTag) list.selectOption(list.selectedTag)
    await form.$nextTick()
    if (list?.selectedTag || form.tagInfo) throw new Issue(UNCONFIRMED)
    return
  }
  const unavailable = new Issue('当前视频号账号未提供 AI 生成标注，请取消后调整账号发布设置，再重新发布')
  if (!form.declareTagEntry) throw unavailable
  if (!list) throw new Issue('视频号内容标注组件已变化，请稍后重试')
  await list.loadMarkingList()
  const label = only<PageObject>(
    list.markTagOptions.filter(({ tagName }: PageObject) => AI.test(tagName.replace(/\s/g, ''))),
  )
  if (!label?.tagType || !list.tagSecKey) throw unavailable
  if (list.selectedTag?.tagType === label.tagType) list.emitChange(label.tagType)
  else list.selectOption(label)
  await form.$nextTick()
  const { tagType, tagKey } = form.tagInfo ?? {}
  if (list.dialogVisible || tagType !== label.tagType || tagKey !== list.tagSecKey) throw new Issue(UNCONFIRMED)
}

/** All that the form would send, and by which of its parts it can be told what has changed. */
export interface Written {
  post: PageObject
  original: boolean
  label: unknown
}

/** The form gives its post another id each time it is asked. */
export async function readForm(form: PageObject): Promise<Written> {
  const { clientid: _, ...post } = (await form.getPostPayload()).post
  return structuredClone({ post, original: form.checkOriginalFlag(), label: form.tagInfo ?? null })
}

/** Whatever of a draft the form doesn't say is never sent. */
export function assertSays({ post, original, label }: Written, api: ChannelsApi, order: ChannelsOrder): void {
  const { draft } = order
  const { video, portrait } = mediaFor(api, order)
  const { description, shortTitle, media } = post.objectDesc
  const says = [
    [description, channelsText(draft)],
    [shortTitle[0].shortTitle, channelsTitle(draft)],
    [media.length, 1],
    [media[0].url, video.url],
    [media[0].thumbUrl, portrait.url],
    [post.effectiveTime ?? 0, secondsOf(draft.settings.scheduleAt)],
    [post.postFlag & 1, Number(original)],
    [JSON.stringify(post.tagInfo ?? null), JSON.stringify(label)],
  ]
  if (says.some(([said, wanted]) => said !== wanted)) throw new Issue('视频号文案或媒体载荷未确认')
}
