import type { PublishSettings } from '../../../shared/publishing/draft.ts'
import type { KuaishouPageState, SettingName, SettingState } from './page-state.ts'

// What a draft asks of a post on 快手, in the words of its upload page.

export const aiTexts = ['内容为AI生成', '内容由AI生成', '作品含AI生成内容', '人工智能生成内容', 'AI生成']

/** In the order in which they are filled in; a time has its field once the post is to wait for it. */
export function wantedSettings(settings: PublishSettings): Partial<Record<SettingName, string>> {
  const { visibility, allowDownload, allowSameFrame, showNearby, declaration, scheduleAt } = settings
  return {
    visibility: visibility || 'public',
    publishMode: scheduleAt ? 'scheduled' : 'now',
    allowDownload: String(allowDownload !== false),
    ...(allowSameFrame !== undefined && { allowSameFrame: String(allowSameFrame) }),
    ...(showNearby !== undefined && { showNearby: String(showNearby) }),
    ...(declaration && { declaration }),
    ...(scheduleAt && { scheduleAt }),
  }
}

const labels: Partial<Record<SettingName, string>> = {
  visibility: '可见范围',
  publishMode: '发布时间',
  allowDownload: '下载权限',
  allowSameFrame: '同框权限',
  showNearby: '同城展示',
}

/** A time as the page shows it, in the time of this machine. */
export const isTime = ({ available, expanded, value }: SettingState, time: string): boolean =>
  available && !expanded && Math.abs(Date.parse((value ?? '').replace(' ', 'T')) - Date.parse(time)) < 1000

/** What on the page is not as the draft has it, or can't be told. */
export function settingsIssues(draft: PublishSettings, { settings }: Pick<KuaishouPageState, 'settings'>): string[] {
  const wanted = wantedSettings(draft)
  const issues = Object.entries(wanted).map(([key, value]) => {
    const name = key as SettingName
    const shown = settings[name]
    if (name === 'scheduleAt') return !isTime(shown, value) && '定时发布时间未能确认，请在快手窗口选择并确认日期时间'
    if (name === 'declaration') {
      const isAi = shown.available && !shown.expanded && aiTexts.includes(shown.value!)
      return !isAi && '作者声明未能确认，请在快手窗口选择 AI 生成内容'
    }
    // Accounts that can't set a time have no such choice.
    if (name === 'publishMode' && value === 'now' && !shown.available) return false
    return shown.value !== value && `${labels[name]}未能确认，请在快手窗口检查`
  })
  const { required, value } = settings.declaration
  if (!wanted.declaration && required && !value) issues.push('快手要求填写作者声明，请选择后继续')
  return issues.filter(issue => issue !== false)
}
