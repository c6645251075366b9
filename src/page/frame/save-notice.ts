import { render as draw, html, nothing } from 'lit-html'
import { kestoErrors } from '../../shared/errors/error-texts.ts'
import { icon } from '../kit/icon-runtime.ts'
import { topLayer } from '../kit/popup.ts'
import { vocaretLocal } from '../state/store.ts'

let notice: HTMLElement | undefined

/**
 * Stays before the user until a save succeeds: nothing else tells that work may be lost. Where the window was about to
 * close, `leave` closes it all the same.
 */
export function showSaveNotice(failure?: unknown, leave?: () => void): void {
  if (!failure) notice?.remove()
  if (!failure) return
  if (!notice?.isConnected) {
    notice = document.createElement('div')
    notice.className = 'notice failed unsaved'
    notice.role = 'alert'
    notice.popover = 'manual' // above dialogs too
    topLayer().append(notice)
    notice.showPopover()
  }
  const again = () => vocaretLocal.persist()
  draw(
    html`${icon('info')}更改尚未保存到本机：${kestoErrors.message(failure)}<button type="button" @click=${again}>重新保存</button>${
      leave ? html`<button type="button" class="plain" @click=${leave}>不保存并关闭</button>` : nothing
    }`,
    notice,
  )
}
