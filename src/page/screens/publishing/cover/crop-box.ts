import { html, type TemplateResult } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import type { CropArea } from '../../../../shared/publishing/operations.ts'
import {
  type Corner,
  type CoverKind,
  clamp,
  cropRect,
  type Point,
  placeOf,
  resizeCrop,
  type Size,
  sourceFrame,
} from './geometry.ts'

/** A picture and the part of it that becomes the cover. */
export interface Cropping extends Size {
  kind: CoverKind
  zoom: number
  center: Point
}

export const cropped = (picture: Size, kind: CoverKind): Cropping => {
  sourceFrame(picture, kind) // too small a picture is refused here
  return { ...picture, kind, zoom: 1, center: { x: 0.5, y: 0.5 } }
}

export const areaOf = (crop: Cropping): CropArea => cropRect(crop, crop.kind, crop.zoom, crop.center)

const CORNERS: [Corner, name: string][] = [
  ['nw', '左上角'],
  ['ne', '右上角'],
  ['sw', '左下角'],
  ['se', '右下角'],
]
const ARROWS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

interface Options {
  disabled: boolean
  changed: () => void
}

const cornerOf = (target: EventTarget | null) => (target as HTMLElement).dataset.corner as Corner | undefined

/** How many pixels of the picture lie under one of the screen. */
const scaleOf = (box: HTMLElement, { width }: Size) => width / box.parentElement!.clientWidth

/** Moves the part, or pulls one of its corners, by pixels of the picture, from where it was. */
function move(crop: Cropping, from: CropArea, corner: Corner | undefined, by: Point) {
  const area = corner
    ? resizeCrop(crop, crop.kind, from, corner, by)
    : { ...from, x: from.x + by.x / crop.width, y: from.y + by.y / crop.height }
  Object.assign(crop, placeOf(crop, crop.kind, area))
  settle(crop)
}

/** What was pushed over an edge or too near comes back. */
function settle(crop: Cropping) {
  Object.assign(crop, placeOf(crop, crop.kind, areaOf(crop)))
}

/** Turns the wheel or a key: the part gets smaller or larger. */
export function zoomBy(crop: Cropping, factor: number) {
  crop.zoom = clamp(crop.zoom * factor, 1, sourceFrame(crop, crop.kind).maxZoom)
  settle(crop)
}

const LINE = 16 // pixels that a wheel counts as one

export function wheelFactor({ deltaY, deltaMode }: WheelEvent, page: number): number {
  const unit = [1, LINE, page][deltaMode]!
  return Math.exp(-clamp(deltaY * unit, -180, 180) * 0.003)
}

/** The frame over a picture that the user moves and pulls, with the pointer or with keys. */
export function cropBox(crop: Cropping, { disabled, changed }: Options): TemplateResult {
  const area = areaOf(crop)
  const percent = (part: number) => `${part * 100}%`
  const place = { left: area.x, top: area.y, width: area.width, height: area.height }

  const press = (event: PointerEvent) => {
    if (disabled || event.button !== 0) return
    event.preventDefault() // no picture is dragged away
    const box = event.currentTarget as HTMLElement
    const corner = cornerOf(event.target)
    const scale = scaleOf(box, crop)
    const from = areaOf(crop)
    const held = new AbortController()
    const pull = ({ clientX, clientY }: PointerEvent) => {
      move(crop, from, corner, { x: (clientX - event.clientX) * scale, y: (clientY - event.clientY) * scale })
      changed()
    }
    box.setPointerCapture(event.pointerId)
    box.focus({ preventScroll: true })
    box.addEventListener('pointermove', pull, { signal: held.signal })
    for (const end of ['pointerup', 'pointercancel', 'lostpointercapture'])
      box.addEventListener(end, () => held.abort(), { signal: held.signal })
  }
  const keys = (event: KeyboardEvent) => {
    if (disabled) return
    const [x, y] = ARROWS[event.key] ?? []
    if (x !== undefined) {
      const step = scaleOf(event.currentTarget as HTMLElement, crop) * (event.shiftKey ? 20 : 4)
      move(crop, areaOf(crop), cornerOf(event.target), { x: x * step, y: y! * step })
    } else if (event.key === 'Home') Object.assign(crop, cropped(crop, crop.kind))
    else if (event.key === '+' || event.key === '=') zoomBy(crop, 1.1)
    else if (event.key === '-' || event.key === '_') zoomBy(crop, 1 / 1.1)
    else return
    event.preventDefault()
    changed()
  }
  return html`<div class="crop" role="group" tabindex="0" aria-label="固定比例裁剪选框：拖动或用方向键移动，滚轮或加减键缩放"
    style=${styleMap(Object.fromEntries(Object.entries(place).map(([side, part]) => [side, percent(part)])))}
    @pointerdown=${press} @keydown=${keys}>${CORNERS.map(
      ([corner, name]) => html`<button type="button" data-corner=${corner} ?disabled=${disabled}
        aria-label="调整${name}裁剪范围；方向键调整"></button>`,
    )}</div>`
}
