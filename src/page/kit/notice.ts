import { render as draw, html } from 'lit-html'
import { kestoErrors } from '../../shared/errors/error-texts.ts'
import { $ } from './html.ts'
import { type IconName, icon } from './icon-runtime.ts'
import { topLayer } from './popup.ts'

/** These would only tell that everything is as expected; they still clear away an older message. */
const SILENT = ['', '本地数据已保存', '拼接草稿已保存']
const PROGRESS = /^正在(生成|整理|构思|下载|校验|同步|导入)/

/** What a message tells: that something failed, that it is done, or what the user has to know or do. */
export type Tone = 'failed' | 'done' | 'note'

const ICONS: Record<Tone, IconName> = { failed: 'info', done: 'circle-check', note: 'info' }

let timer: ReturnType<typeof setTimeout> | undefined

export function hideNotice() {
  clearTimeout(timer)
  const notice = $('#status')
  if (notice?.matches(':popover-open')) notice.hidePopover()
}

/**
 * Tells the user something, one message at a time. Progress stays until the next one, trouble longer than the rest.
 * Only what is said to be done looks like it.
 */
export function status(message: string, tone: Tone = 'failed') {
  const notice = $('#status')
  hideNotice()
  if (!notice) return
  const isProgress = PROGRESS.test(message)
  const text = tone === 'failed' ? kestoErrors.message(message) : message // a title may sound like a failure
  const shown = html`${icon(isProgress ? 'loader-circle' : ICONS[tone])}<span>${text}</span>`
  draw(SILENT.includes(message) ? '' : shown, notice)
  if (SILENT.includes(message)) return
  notice.classList.toggle('failed', tone === 'failed' && !isProgress)
  raiseNotices()
  notice.showPopover()
  if (!isProgress) timer = setTimeout(hideNotice, tone === 'failed' ? 10_000 : 5_000)
}

/** Notices lie in the newest dialog, which shuts off all that is outside of it, and outlive it. */
export function raiseNotices() {
  for (const notice of document.querySelectorAll<HTMLElement>('.notice[popover]')) {
    if (notice.parentElement === topLayer()) continue
    const isShown = notice.matches(':popover-open')
    topLayer().append(notice)
    if (isShown) notice.showPopover()
  }
}
