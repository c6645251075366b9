import type { FocusRect } from '../../../shared/video/render-plan.ts'
import { inlineStyle, type Step } from './document.ts'
import { type Box, bottomOf, cover, hug, rightOf, type Size } from './geometry.ts'
import { drawing, type Element, element } from './markup.ts'

// Points at a detail of a picture: a window that brackets draw themselves around while the rest is dimmed.

const CENTRE: FocusRect = { x: 0.5, y: 0.5, width: 0.5, height: 0.5 }

/** A sound detail of a picture, given by its centre and size in fractions, or nothing. */
export function soundFocus(value: unknown): FocusRect | undefined {
  const { x, y, width, height } = (value ?? {}) as Partial<Record<keyof FocusRect, unknown>>
  const sound = (n: unknown): n is number => typeof n === 'number' && Number.isFinite(n)
  if (!sound(x) || !sound(y) || !sound(width) || !sound(height)) return undefined
  const fits = (centre: number, size: number) =>
    size >= 0.12 && size <= 0.8 && centre - size / 2 >= 0 && centre + size / 2 <= 1
  return fits(x, width) && fits(y, height) ? { x, y, width, height } : undefined
}

/** The window within a panel that shows the whole picture, or as much of it as fills the panel. */
export function focusWindow(value: unknown, picture: Partial<Size> | undefined, panel: Size, crop = false): Box {
  const { x, y, width, height } = soundFocus(value) ?? CENTRE
  const area = { left: 0, top: 0, width: panel.width, height: panel.height }
  const shown = (crop ? cover : hug)(area, picture)
  const [left, top] = [shown.left + (x - width / 2) * shown.width, shown.top + (y - height / 2) * shown.height]
  const window = { left, top, width: width * shown.width, height: height * shown.height }
  if (!crop) return window
  const seen = { left: Math.max(0, left), top: Math.max(0, top) }
  const [right, bottom] = [Math.min(panel.width, rightOf(window)), Math.min(panel.height, bottomOf(window))]
  const isSeen = right - seen.left > 0.5 * window.width && bottom - seen.top > 0.5 * window.height
  // A detail that was cut away can't be pointed at.
  return isSeen ? { ...seen, width: right - seen.left, height: bottom - seen.top } : area
}

export function content(value: unknown, picture: Partial<Size> | undefined, panel: Size, crop: boolean): Element {
  const window = focusWindow(value, picture, panel, crop)
  const [w, h] = [Math.round(window.width), Math.round(window.height)]
  const [armX, armY] = [Math.round(0.2 * w), Math.round(0.2 * h)]
  const brackets = [
    `M0 ${armY}V0H${armX}`,
    `M${w - armX} 0H${w}V${armY}`,
    `M${w} ${h - armY}V${h}H${w - armX}`,
    `M${armX} ${h}H0V${h - armY}`,
  ].join('')
  return element(
    'div',
    { class: 'material-focus-window', style: inlineStyle(window) },
    drawing(w, h, {}, element('path', { d: brackets, pathLength: 1 })),
  )
}

export function animate(id: string, start: number, end: number): Step[] {
  const length = end - start
  const at = start + Math.min(0.65, 0.18 * length)
  const window = `#${id} .material-focus-window`
  return [
    { target: window, from: { opacity: 0 }, to: { opacity: 1 }, at, duration: 0.4 },
    {
      target: `${window} path`,
      from: { strokeDashoffset: 1 },
      to: { strokeDashoffset: 0 },
      at,
      duration: Math.min(1, Math.max(0.3, length - 1.1)),
      ease: 'power2.inOut',
    },
  ]
}

export const css = `
.material-focus-window{position:absolute;pointer-events:none;box-shadow:0 0 0 2000px #00000055;z-index:2}
.material-focus-window svg{display:block;width:100%;height:100%;overflow:visible}
.material-focus-window path{fill:none;stroke:var(--accent);stroke-width:calc(.5*var(--u));stroke-dasharray:1}`
