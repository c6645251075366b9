import { render as draw, html } from 'lit-html'
import { kestoErrors } from '../../shared/errors/error-texts.ts'
import { $ } from './html.ts'
import { type IconName, icon } from './icon-runtime.ts'
import { topLayer } from './popup.ts'

/** These would only tell that everything is as expected; they still clear away an older message. */
const SILENT = ['', '本地数据已保存', '拼接草稿已保存']
const PROGRESS = /^正在(生成|整理|构思|下载|校验|同步)/
const TROUBLE = /失败|错误|未完成|无法/

const iconOf = (text: string, failed: boolean): IconName =>
  PROGRESS.test(text) ? 'loader-circle' : failed ? 'info' : 'circle-check'

let timer: ReturnType<typeof setTimeout> | undefined

export function hideNotice() {
  clearTimeout(timer)
  const notice = $('#status')
  if (notice?.matches(':popover-open')) notice.hidePopover()
}

/**
 * Tells the user something, one message at a time. Progress stays until the next one, trouble longer than success. Who
 * passes on somebody else's failure says so: not every one sounds like it.
 */
export function status(message: string, failed = TROUBLE.test(message)) {
  const notice = $('#status')
  hideNotice()
  if (!notice) return
  draw(
    SILENT.includes(message) ? '' : html`${icon(iconOf(message, failed))}<span>${kestoErrors.message(message)}</span>`,
    notice,
  )
  if (SILENT.includes(message)) return
  notice.classList.toggle('failed', failed)
  // Inside an open dialog it is read out too: all else is shut off then.
  if (notice.parentElement !== topLayer()) topLayer().append(notice)
  notice.showPopover()
  if (!PROGRESS.test(message)) timer = setTimeout(hideNotice, failed ? 10_000 : 5_000)
}

/** A dialog that goes must not take the message with it. */
export function keepNotice(dialog: HTMLElement) {
  const notice = $('#status')
  if (!notice || !dialog.contains(notice)) return
  const shown = notice.matches(':popover-open')
  topLayer().append(notice)
  if (shown) notice.showPopover()
}
