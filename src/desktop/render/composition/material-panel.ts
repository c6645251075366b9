import type { FocusRect, MaterialInsert, VisualAsset } from '../../../shared/video/render-plan.ts'
import type { MaterialStyle, Motion } from '../../../shared/video/visual-elements.ts'
import { type Step, silentVideo, timing } from './document.ts'
import type { Box } from './geometry.ts'
import { type Content, drawing, type Element, element } from './markup.ts'
import * as focus from './material-focus.ts'
import { isRead } from './material-place.ts'

// A picture or video of the user's own, shown whole, with the motion that was chosen for it.

export interface Panel {
  id: string
  insert: MaterialInsert
  position: number // its place among the plan's inserts names its file
  end: number
  box: Box
  style: MaterialStyle
  motion: Motion
  crop: boolean // it fills its place; else all of it is shown
  scrolls?: number // as a page does, so far
  asset?: VisualAsset
  detail?: FocusRect
  gallery: string[] // addresses of the pictures that a gallery turns through
}

const picture = (src: string): Element => element('img', { class: 'asset', src })

function material({ insert, position, end }: Panel): Element {
  if (insert.kind === 'image') return picture(`insert-${position}.png`)
  const attributes = { ...silentVideo(`insert-${position}.mp4`, insert.sourceStart), ...timing(insert.start, end, 2) }
  return element('video', { class: 'clip asset', ...attributes })
}

const MOVING: Motion[] = ['pan', 'parallax', 'focus']

const slides = ({ insert, gallery, style }: Panel): string[] =>
  style === 'gallery' ? gallery.slice(0, Math.max(1, Math.floor((insert.end - insert.start) / 2.2))) : []

export function content(panel: Panel): Content {
  const { box, motion, asset, detail, style } = panel
  if (style === 'gallery') {
    const shown = slides(panel)
    const pages = shown.map(src => element('div', { class: 'gallery-slide' }, picture(src)))
    return [
      element('div', { class: 'gallery-main' }, shown.length ? pages : material(panel)),
      shown.length > 1 ? element('div', { class: 'gallery-strip' }, shown.map(picture)) : undefined,
    ]
  }
  const { width, height } = box
  const outline = { x: 2, y: 2, width: Math.round(width) - 4, height: Math.round(height) - 4, pathLength: 1 }
  return [
    material(panel),
    motion === 'focus' ? focus.content(detail, asset, box, panel.crop) : undefined,
    motion === 'frame' ? drawing(width, height, { class: 'material-outline' }, element('rect', outline)) : undefined,
  ]
}

/** What moves inside the panel while it stays. */
export function animate(panel: Panel): Step[] {
  const { id, insert, end, style, motion } = panel
  const at = insert.start
  const length = end - at
  const asset = `#${id} .asset`
  const drift = (from: Step['to'], to: Step['to']): Step => ({
    target: asset,
    from,
    to,
    at,
    duration: length,
    ease: 'none',
  })
  if (style === 'gallery') return galleryTurns(panel)
  if (panel.scrolls)
    return [{ target: asset, to: { y: -panel.scrolls }, at: at + 0.2 * length, duration: 0.6 * length, ease: 'none' }]
  const steps: Step[] = style === 'zoom' ? [drift({ scale: 1 }, { scale: 1.18 })] : []
  if (!at && style !== 'zoom' && !MOVING.includes(motion))
    steps.push({ target: asset, from: { scale: 1.1 }, to: { scale: 1 }, at, duration: 0.9, ease: 'power3.out' })
  // A picture that nothing moves comes nearer once, in a cut.
  if (style !== 'zoom' && !MOVING.includes(motion) && insert.kind === 'image' && length > 3.5 && !isRead(panel.asset))
    steps.push({ target: asset, to: { scale: 1.12 }, at: at + 0.55 * length })
  if (style !== 'zoom' && motion === 'pan')
    steps.push(drift({ xPercent: -1.5, scale: 1.04 }, { xPercent: 1.5, scale: 1.04 }))
  if (style !== 'zoom' && motion === 'parallax')
    steps.push(drift({ yPercent: 1.5, scale: 1.04 }, { yPercent: -1.5, scale: 1.04 }))
  if (motion === 'focus') steps.push(...focus.animate(id, at, end))
  if (motion === 'frame')
    steps.push({
      target: `#${id} .material-outline rect`,
      from: { strokeDashoffset: 1 },
      to: { strokeDashoffset: 0 },
      at,
      duration: Math.min(1.2, length),
      ease: 'power2.inOut',
    })
  return steps
}

function galleryTurns(panel: Panel): Step[] {
  const { id, insert, end, box } = panel
  const count = slides(panel).length
  const share = (end - insert.start) / count
  return Array.from({ length: count }, (_, k): Step[] => {
    const at = insert.start + k * share
    const slide = `#${id} .gallery-slide:nth-child(${k + 1})`
    const thumb = `#${id} .gallery-strip>:nth-child(${k + 1})`
    const from = { opacity: 0, x: 0.03 * box.width }
    return [
      { target: slide, from, to: { opacity: 1, x: 0 }, at, duration: 0.3, ease: 'power4.out' },
      ...(k < count - 1 ? [{ target: slide, to: { opacity: 0 }, at: at + share, duration: 0.15 }] : []),
      ...(count > 1 ? [{ target: thumb, from: { opacity: 0.4 }, to: { opacity: 1 }, at, duration: 0.15 }] : []),
    ]
  }).flat()
}

export const css = `
.panel{position:absolute;overflow:hidden;background:var(--panel);z-index:1}
.panel.material-card{border:calc(1*var(--u)) solid var(--panel);border-radius:var(--radius);box-shadow:calc(1.4*var(--u)) calc(1.4*var(--u)) 0 var(--accent)}
.asset{display:block;width:100%;height:100%;object-fit:contain}
.crop .asset{object-fit:cover}
.scrolls .asset{height:auto}
.gallery-main{position:absolute;left:0;right:0;top:0;bottom:20%}
.gallery-slide{position:absolute;inset:0}
.gallery-strip{position:absolute;left:5%;right:5%;bottom:3%;height:14%;display:flex;justify-content:center;gap:3%}
.gallery-strip .asset{width:20%}
.material-outline{position:absolute;left:0;top:0;width:100%;height:100%}
.material-outline rect{fill:none;stroke:var(--accent);stroke-width:calc(.8*var(--u));stroke-dasharray:1}
${focus.css}`
