import { render as draw, html } from 'lit-html'
import { icon } from '../kit/icon-runtime.ts'
import { topLayer } from '../kit/popup.ts'
import { vocaretLocal } from '../state/store.ts'

let notice: HTMLElement | undefined

/** Stays before the user until a save succeeds: nothing else tells that work may be lost. */
export function showSaveNotice(failed: boolean): void {
  if (!failed) notice?.remove()
  if (!failed || notice?.isConnected) return
  notice = document.createElement('div')
  notice.className = 'notice failed unsaved'
  notice.role = 'alert'
  notice.popover = 'manual' // above dialogs too
  topLayer().append(notice)
  notice.showPopover()
  const again = () => vocaretLocal.persist()
  draw(html`${icon('info')}更改尚未保存到本机<button type="button" @click=${again}>重新保存</button>`, notice)
}
