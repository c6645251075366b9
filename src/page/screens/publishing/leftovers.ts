import { html, nothing, type TemplateResult } from 'lit-html'
import { unsupportedSettings } from '../../../shared/publishing/extra-settings.ts'
import { resolvePlatformDraft } from '../../../shared/publishing/platform-draft.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { chosenAccounts } from './accounts.ts'
import { platformRow, type WorkForm } from './drafts.ts'

const notice = (text: string, label = '', act?: () => void): TemplateResult =>
  html`<p class="line warning">${text}${label ? html`<button type="button" class="end" @click=${act}>${label}</button>` : nothing}</p>`

/** What older drafts say and no platform is told any more. Until it is cleared, it keeps a work from being published. */
export function leftovers(form: WorkForm, platform: PlatformId, changed: () => void): TemplateResult[] {
  const { draft } = form
  const notices: TemplateResult[] = []
  if (draft.chapters.length)
    notices.push(
      notice('旧设置中的章节暂不支持自动发布，原值已保留。', '清除本作品的旧章节', () => {
        draft.chapters = []
        changed()
      }),
    )
  const rows = unsupportedSettings(platform, resolvePlatformDraft(draft, platform).settings)
  const names = rows.map(({ label }) => label).join('、')
  if (rows.length)
    notices.push(
      notice(`旧设置中的 ${names} 暂不支持自动设置，原值已保留。`, '清除本作品不支持的旧设置', () => {
        const cleared = rows.map(({ key, default: neutral }) => [key, neutral])
        Object.assign(platformRow(form, platform), Object.fromEntries(cleared))
        changed()
      }),
    )
  const accounts = chosenAccounts().filter(account => account.platform === platform)
  if (accounts.some(({ publishDefaults }) => unsupportedSettings(platform, publishDefaults).length))
    notices.push(notice('所选账号仍有不支持的旧设置，请到平台账号的发布设置中确认并清除。'))
  return notices
}
