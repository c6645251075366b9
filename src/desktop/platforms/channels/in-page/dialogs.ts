import { innermost, textOf } from '../../engine/in-page/elements.ts'
import { seen } from '../../engine/in-page/reading.ts'
import { shown } from './everywhere.ts'
import { BUTTONS, isIdle } from './fields.ts'

// What lies over the page. One dialog may hold another: each has its own heading and its own buttons.

const DIALOGS = '[role=dialog], .weui-desktop-dialog, .common-dialog'
const HEADINGS = '.weui-desktop-dialog__title, [role=heading], h3, h2'

export const dialogs = (): HTMLElement[] => shown(DIALOGS)

const own = (dialog: HTMLElement) => (element: HTMLElement) => element.closest(DIALOGS) === dialog

export const dialogsNamed = (name: RegExp): HTMLElement[] =>
  dialogs().filter(dialog => name.test(textOf(seen(HEADINGS, dialog).find(own(dialog)) ?? dialog)))

export const buttonsIn = (dialog: HTMLElement, name: RegExp): HTMLElement[] =>
  innermost(
    seen(BUTTONS, dialog)
      .filter(own(dialog))
      .filter(button => name.test(textOf(button)) && !isIdle(button)),
  )
