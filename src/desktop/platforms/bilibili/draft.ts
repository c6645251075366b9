/*
 * Lists the reasons why a draft can't be posted to 哔哩哔哩 as it stands. draftIssues holds the rules
 * common to both ways of posting; apiDraftIssues adds those of the services and formDraftIssues
 * those of the form. Each returns texts for the user, and an empty list means that nothing was
 * found against the draft.
 */
import type { BilibiliPostSettings, DraftContent } from '../../../shared/publishing/draft.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import { complaints } from '../../../shared/publishing/rules.ts'
import { isPartition, isStatement, REPOST_STATEMENT } from '../../../shared/publishing/settings.ts'

// Why 哔哩哔哩 doesn't take a draft, by its page's own services and by its form.

/** What the page says of an original work that has nothing to declare. */
export const AUTHORISED = '内容为自制：未经作者允许，禁止转载'
const { limits } = platformMetadata.bilibili

/**
 * A draft without settings for 哔哩哔哩 gives an empty object, so that missing choices turn up as
 * complaints instead of errors.
 */
export const optionsOf = ({ settings }: DraftContent): Partial<BilibiliPostSettings> => settings.bilibili ?? {}

function draftIssues(draft: DraftContent): string[] {
  const { title, description, tags, settings, chapters } = draft
  const { copyright = '', partitionId, creationStatementId: statement = '', source = '' } = optionsOf(draft)
  // Both the Latin and the Chinese comma are barred: fillArchive compares the tags as one text
  // joined by commas, where a comma inside a tag would look like two tags.
  const isTag = (tag: string) => !!tag.trim() && tag.length <= limits.tagLength && !/[,，\n\r#]/.test(tag)
  const hasTags =
    tags.length > 0 && tags.length <= limits.tags && tags.every(isTag) && new Set(tags).size === tags.length
  const isRepost = copyright === 'repost'
  return complaints([
    [!title.trim() || title.length > limits.title, `B站标题需填写，最多 ${limits.title} 字`],
    [description.length > limits.description, `B站简介最多 ${limits.description} 字`],
    [!hasTags, 'B站需填写 1–10 个标签，每个最多 20 字，不能重复或包含逗号、换行、#'],
    [!['original', 'repost'].includes(copyright), '请选择B站原创或转载'],
    [!isPartition(partitionId), '请选择B站分区'],
    [!isStatement(statement), '请选择B站创作声明'],
    [isRepost !== (statement === REPOST_STATEMENT), 'B站创作声明与原创或转载选择不一致'],
    [isRepost && !source.trim(), '转载作品需填写来源'],
    [source.length > 200, 'B站转载来源最多 200 字'],
    [isRepost && settings.watermark === true, 'B站转载稿件不支持添加水印，请关闭水印后发布'],
    [chapters.length > 0, 'B站章节暂需在投稿页面手动核对'],
  ])
}

/**
 * The time is compared by negation so that a date that can't be parsed is refused too: NaN is
 * never greater than now. A time equal to now is already too late.
 */
export function apiDraftIssues(draft: DraftContent, now = Date.now()): string[] {
  const { scheduleAt, location, collection, hotspot, declaration, allowDownload, visibility } = draft.settings
  const issues = complaints([
    [!!scheduleAt && !(Date.parse(scheduleAt) > now), '定时发布时间必须晚于当前时间'],
    [!!location, '该接口暂未验证location'],
    [!!collection, '该接口暂未验证collection'],
    [!!hotspot, '该接口暂未验证hotspot'],
    [!!declaration && declaration !== 'ai', '声明需在平台核对'],
    [allowDownload === false, '禁止下载需在平台核对'],
    [!!visibility && !['public', 'private'].includes(visibility), '该可见范围需在平台核对'],
  ])
  // The common issues come first, and fillArchive throws the first of the list.
  return [...draftIssues(draft), ...issues]
}

/** What the page's form has is filled in by hand only. */
export function formDraftIssues(draft: DraftContent): string[] {
  const { settings } = draft
  // Switches count only when they differ from what the form has untouched: allowComment is named
  // when false, dolby when true, and an undefined one in neither case.
  const labels = complaints([
    [!!settings.scheduleAt, '定时发布'],
    [settings.allowDownload === false, '禁止下载'],
    [!!settings.location, '位置'],
    [!!settings.collection, '合集'],
    [!!settings.hotspot, '热点'],
    [settings.watermark === true, '水印'],
    [settings.allowComment === false, '禁止评论'],
    [settings.allowDanmaku === false, '禁止弹幕'],
    [settings.selectedComments === true, '精选评论'],
    [settings.dolby === true, '杜比音效'],
    [settings.hiRes === true, 'Hi-Res音质'],
    [settings.hideFromProfile === true, '主页隐藏'],
    [!!settings.dynamicText, '同步动态'],
  ])
  return [
    ...draftIssues(draft),
    ...labels.map(label => `当前B站网页备用流程尚未核实${label}，请使用自动准备或调整发布设置后继续`),
  ]
}
