import type { PublishSettings } from '../../../shared/publishing/draft.ts'

// What a draft asks of a post on 抖音, in the words of its upload page.

/** A setting as the page shows it. */
export interface SettingState {
  /** It is there exactly once, with all its options. */
  available: boolean
  value: string | null
  kind?: 'select' | 'input' | 'dropdown'
  expanded?: boolean
}

export const declarationTexts = {
  original: ['原创', '声明原创', '原创内容'],
  ai: ['内容由AI生成', 'AI生成', '作品含AI生成内容', '人工智能生成内容'],
}

const choiceLabels = { visibility: '可见范围', allowDownload: '保存权限', publishMode: '发布时间' }
export const menuLabels = { declaration: '自主声明', location: '位置', collection: '合集', hotspot: '关联热点' }
export type ChoiceSetting = keyof typeof choiceLabels
export type MenuSetting = keyof typeof menuLabels

export interface WantedSetting {
  name: ChoiceSetting | 'scheduleAt' | MenuSetting
  value: string
}

/** In the order in which they are filled in; a time has its field once the post is to wait for it. */
export function wantedSettings(settings: PublishSettings): WantedSetting[] {
  const { visibility, allowDownload, scheduleAt } = settings
  const menus = (Object.keys(menuLabels) as MenuSetting[]).map(name => ({ name, value: settings[name] }))
  return [
    { name: 'visibility', value: visibility || 'public' },
    { name: 'allowDownload', value: String(allowDownload !== false) },
    { name: 'publishMode', value: scheduleAt ? 'scheduled' : 'now' },
    ...[{ name: 'scheduleAt' as const, value: scheduleAt }, ...menus].filter(({ value }) => value),
  ]
}

export const acceptedTexts = (name: MenuSetting, value: string): string[] =>
  name === 'declaration' ? declarationTexts[value as keyof typeof declarationTexts] : [value]

const MINUTE = 60_000

/** What on the page is not as the draft has it, or can't be told. */
export const settingsIssues = (settings: PublishSettings, shown: Record<string, SettingState>): string[] =>
  wantedSettings(settings).flatMap(wanted => issuesOf(wanted, shown[wanted.name]))

function issuesOf({ name, value }: WantedSetting, state?: SettingState): string[] {
  const settled = state?.available && !state.expanded ? (state.value?.trim() ?? '') : undefined
  if (name === 'scheduleAt') {
    const off = Math.abs(Date.parse(settled ?? '') - Date.parse(value))
    return off < MINUTE ? [] : ['定时发布的日期时间未能确认，请在抖音窗口检查']
  }
  if (name === 'declaration')
    return settled && acceptedTexts(name, value).includes(settled) ? [] : ['自主声明未能确认，请在抖音窗口选择对应声明']
  const label = { ...choiceLabels, ...menuLabels }[name]
  return [
    ...(settled === value ? [] : [`${label}未能确认，请在抖音窗口检查`]),
    // A typed word only searches; chosen is what came out of the list.
    ...(state?.kind === 'input' ? [`${label}需要在抖音候选列表中确认，不能只填写搜索词`] : []),
  ]
}
