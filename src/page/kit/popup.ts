/** The part of an element's box that placing needs; a `DOMRect` has it. */
export interface Box {
  left: number
  right: number
  top: number
  bottom: number
  width: number
}

export interface Size {
  width: number
  height: number
}

export interface Place {
  left: number
  top?: number
  bottom?: number
  width?: number
  maxHeight?: number
}

/** A list of choices: as wide as its button, upwards only when there is too little room below. */
export function placeList(anchor: Box, window: Size): Place {
  const width = Math.min(Math.max(anchor.width, 260), window.width - 24)
  const below = window.height - anchor.bottom - 16
  const above = below < 180 && anchor.top > below
  return {
    left: Math.max(12, Math.min(anchor.left, window.width - width - 12)),
    width,
    maxHeight: Math.max(80, Math.min(340, above ? anchor.top - 16 : below)),
    ...(above ? { bottom: window.height - anchor.top + 7 } : { top: anchor.bottom + 7 }),
  }
}

export interface Beside {
  align?: 'left' | 'right'
  gap: number
  edge: number // kept free at the window's edges
  room: number // needed below, besides the popup's own height
}

/** A panel, menu or tooltip: below its button, above it when the window ends there. */
export function placeBeside(
  anchor: Box,
  popup: Size,
  window: Size,
  { align = 'left', gap, edge, room }: Beside,
): Place {
  const above = window.height - anchor.bottom < popup.height + room
  const left = align === 'left' ? anchor.left : anchor.right - popup.width
  return {
    left: Math.max(edge, Math.min(left, window.width - popup.width - edge)),
    top: Math.max(edge, above ? anchor.top - popup.height - gap : anchor.bottom + gap),
  }
}

const overlap = (one: Box, other: Box) =>
  Math.max(0, Math.min(one.right, other.right) - Math.max(one.left, other.left)) *
  Math.max(0, Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top))

/** Above, below, left or right of its button, wherever it covers the least of the others. */
export function placeClear(
  anchor: Box,
  { width, height }: Size,
  window: Size,
  others: Box[],
): { left: number; top: number } {
  const [gap, edge] = [10, 12]
  const candidates: [left: number, top: number][] = [
    [anchor.right - width, anchor.top - height - gap],
    [anchor.left, anchor.bottom + gap],
    [anchor.left - width - gap, anchor.bottom - height],
    [anchor.right + gap, anchor.top],
  ]
  const scored = candidates.map(([x, y]) => {
    const left = Math.max(edge, Math.min(x, window.width - width - edge))
    const top = Math.max(edge, Math.min(y, window.height - height - edge))
    const box = { left, top, right: left + width, bottom: top + height, width }
    const covered = others.reduce((sum, other) => sum + overlap(box, other), overlap(box, anchor) * 1000)
    return { left, top, covered }
  })
  return scored.reduce((best, next) => (next.covered < best.covered ? next : best))
}

export interface Popup {
  anchor: HTMLElement
  close(focusBack?: boolean): void
}

interface PopupOptions {
  place: (anchor: Box, popup: Size, window: Size) => Place
  closed?: () => void
}

let open: Popup | undefined

/** The popup that is open now: there is never more than one. */
export const openedPopup = () => open

/** Where something must lie to be in reach above the page: a modal dialog shuts off all that is outside of it. */
export const topLayer = (anchor?: Element | null): Element =>
  anchor?.closest('dialog[open]') ?? [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body

/** Shows an element beside the control that opens it, until something else is pressed. Escape closes it alone. */
export function openPopup(anchor: HTMLElement, popup: HTMLElement, { place, closed }: PopupOptions): Popup {
  open?.close()
  const listening = new AbortController()
  const listen = { signal: listening.signal, capture: true }
  const gone = new MutationObserver(() => (anchor.isConnected && popup.isConnected) || self.close())

  const self: Popup = {
    anchor,
    close(focusBack = false) {
      if (open !== self) return
      open = undefined
      listening.abort()
      gone.disconnect()
      popup.remove()
      anchor.setAttribute('aria-expanded', 'false')
      closed?.()
      if (focusBack && anchor.isConnected) anchor.focus({ preventScroll: true })
    },
  }
  const fit = () => {
    const { left, top, bottom, width, maxHeight } = place(
      anchor.getBoundingClientRect(),
      popup.getBoundingClientRect(),
      {
        width: innerWidth,
        height: innerHeight,
      },
    )
    const px = (value?: number) => (value === undefined ? 'auto' : `${value}px`)
    Object.assign(popup.style, { position: 'fixed', left: px(left), top: px(top), bottom: px(bottom), right: 'auto' })
    if (width !== undefined) popup.style.width = px(width)
    if (maxHeight !== undefined) popup.style.maxHeight = px(maxHeight)
  }

  open = self
  popup.popover = 'manual'
  topLayer(anchor).append(popup)
  popup.showPopover()
  fit()
  anchor.setAttribute('aria-expanded', 'true')

  popup.addEventListener('keydown', event => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    self.close(true)
  })
  const outside = ({ target }: Event) => target instanceof Node && !popup.contains(target) && !anchor.contains(target)
  addEventListener('pointerdown', event => outside(event) && self.close(), listen)
  addEventListener('scroll', event => popup.contains(event.target as Node) || fit(), listen)
  addEventListener('resize', fit, listen)
  addEventListener('close', event => event.target instanceof HTMLDialogElement && self.close(), listen)
  addEventListener('pagehide', () => self.close(), listen)
  gone.observe(document.body, { childList: true, subtree: true })
  return self
}
