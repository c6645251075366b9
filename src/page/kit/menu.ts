/*
 * Draws the actions as buttons in a detached element and hands that to the popup module, which
 * places it and closes it on Escape or a press elsewhere. Moving between the items by key is
 * handled here.
 */
import { render as draw, html } from 'lit-html'
import { type IconName, icon } from './icon-runtime.ts'
import { openedPopup, openPopup, placeBeside } from './popup.ts'
import { nextItem } from './roving.ts'

export interface MenuItem {
  name: string
  icon: IconName
  disabled?: boolean
  danger?: boolean
  choose: () => void
}

/** Opens a menu of actions under its button, or closes it when it is open. */
export function openMenu(anchor: HTMLElement, name: string, items: MenuItem[]) {
  const open = openedPopup()
  // A press on the anchor doesn't count as outside for the popup, so the menu is still open here
  // and the second press can close it.
  if (open?.anchor === anchor) return open.close()
  const menu = document.createElement('div')
  menu.className = 'menu'
  menu.role = 'menu'
  menu.ariaLabel = name
  const choose = (item: MenuItem) => () => {
    // Closing first puts the focus back on the button, so whatever the action then opens or
    // focuses keeps it.
    popup.close(true)
    item.choose()
  }
  draw(
    items.map(
      item => html`<button type="button" role="menuitem" tabindex="-1" class=${item.danger ? 'danger' : ''} ?disabled=${item.disabled}
        @click=${choose(item)}>${icon(item.icon)}${item.name}</button>`,
    ),
    menu,
  )
  const popup = openPopup(anchor, menu, {
    place: (box, size, window) => placeBeside(box, size, window, { align: 'right', gap: 5, edge: 8, room: 12 }),
  })
  // Disabled items can't take the focus, so the keys step over them.
  const usable = [...menu.querySelectorAll<HTMLElement>('button:enabled')]
  menu.addEventListener('keydown', event => {
    if (event.key === 'Tab') return popup.close(true) // the key then moves on from the button
    const next = nextItem(event.key, usable.indexOf(document.activeElement as HTMLElement), usable.length)
    if (next === undefined) return
    event.preventDefault()
    usable[next]!.focus()
  })
  usable[0]?.focus({ preventScroll: true })
}
