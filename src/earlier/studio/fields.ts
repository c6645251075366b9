import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { color } from '../../page/kit/color-picker.ts'
import { type Choice, options, select } from '../../page/kit/select.ts'
import { field, slider } from '../../page/kit/ui-components.ts'
import { resolutionOptions } from '../../shared/creation/output-format.ts'
import type { SubtitleFont, SubtitlePreset, SubtitleStyle } from '../../shared/video/subtitle-types.ts'

// The settings that every form for a video has. Each shows a value and tells a change of it.

export const typed = (event: Event) => (event.target as HTMLInputElement).value

interface Control {
  id?: string
  disabled?: boolean
}

export const choice = (
  name: string | TemplateResult,
  choices: readonly Choice[],
  chosen: string,
  change: (id: string) => void,
  { id, disabled = false, label = String(name) }: Control & { label?: string } = {},
) =>
  field(
    name,
    select(
      html`<select id=${id ?? nothing} aria-label=${label} ?disabled=${disabled} @change=${(event: Event) => change(typed(event))}>${options(choices, chosen)}</select>`,
    ),
  )

/** A volume as a factor, from none to twice as loud. */
export const volume = (name: string, value: number, change: (value: number) => void, { id, disabled }: Control = {}) =>
  slider({ name, value, id, disabled, max: 2, step: 0.05, change })

export const resolution = (value: string, change: (value: string) => void, control: Control & { name?: string } = {}) =>
  choice(control.name ?? '画质', resolutionOptions(), value, change, control)

export const RATIOS = ['9:16', '16:9', '1:1', '4:5', '3:4']
const SHAPES = ['竖屏', '横屏', '方形', '画幅', '画幅']
const shapes = [...RATIOS.map((id, at) => ({ id, name: `${SHAPES[at]} ${id}` })), { id: 'custom', name: '自定义比例' }]

const FIRST_CUSTOM = '9:16'
/** One of the user's own is marked as such, since its terms may pass a usual one while they are typed. */
const OWN = 'custom '
/** The ratio that a control stands for: one of the user's own begins as the usual one. */
export const ratioOf = (value: string): string => (value === 'custom' ? FIRST_CUSTOM : value.replace(OWN, ''))

/** One of the usual ratios, or both terms of another, kept as they are typed. */
export function ratio(
  value: string,
  change: (value: string) => void,
  { id = 'ratio', disabled = false, suggest }: Control & { suggest?: unknown } = {},
): TemplateResult {
  const [width = '', height = ''] = ratioOf(value).split(':')
  const isUsual = RATIOS.includes(value)
  const name = suggest ? html`画面比例 ${suggest}` : '画面比例'
  const term = (name: string, at: 'width' | 'height', shown: string, join: (value: string) => string) =>
    html`<input type="number" id="${id}-${at}" min="1" max="999" aria-label=${name} .value=${live(shown)} ?disabled=${disabled}
      @input=${(event: Event) => change(OWN + join(typed(event)))}>`
  return html`<div class="field">${choice(name, shapes, isUsual ? value : 'custom', change, { id, disabled, label: '画面比例' })}${
    isUsual
      ? nothing
      : html`<div class="line">${term('画面宽比例', 'width', width, text => `${text}:${height}`)}:${term('画面高比例', 'height', height, text => `${width}:${text}`)}</div>`
  }</div>`
}

/** A small action beside the name of a field. */
export const aside = (action: string, text: string, name: string, title?: string) =>
  html`<button type="button" class="link" data-action=${action} aria-label=${name} title=${title ?? nothing}>${text}</button>`

interface CaptionControls extends Control {
  presets: readonly SubtitlePreset[]
  fonts: readonly SubtitleFont[]
}

const WEIGHTS = [
  { id: 'regular', name: '常规' },
  { id: 'bold', name: '加粗' },
]

/** What captions look like. Whatever differs from a preset makes the style one of its own. */
export function captionFields(
  style: Partial<SubtitleStyle>,
  change: (style: Partial<SubtitleStyle>) => void,
  { id = 'caption', disabled = false, presets, fonts }: CaptionControls,
): TemplateResult {
  const own = (fields: Partial<SubtitleStyle>) => change({ ...style, ...fields, presetId: '' })
  const take = (presetId: string) => {
    const { id: _, name: __, ...preset } = presets.find(preset => preset.id === presetId) ?? { id: '', name: '' }
    change({ ...style, ...preset, presetId })
  }
  const control = (name: string) => ({ id: `${id}-${name}`, disabled })
  return html`${choice('字幕样式', [{ id: '', name: '自定义样式' }, ...presets], style.presetId ?? '', take, control('preset'))}
    <div class="pairs">${choice('字体', fonts, style.font ?? '', font => own({ font }), control('font'))}${field(
      '字号',
      html`<input type="number" id="${id}-size" min="20" max="96" ?disabled=${disabled} .value=${live(String(style.size))}
        @input=${(event: Event) => own({ size: Number(typed(event)) })}>`,
    )}${field(
      '颜色',
      color(html`<input type="color" id="${id}-color" ?disabled=${disabled} .value=${live(String(style.color).toLowerCase())}
        @input=${(event: Event) => own({ color: typed(event).toUpperCase() })}>`),
    )}${choice('粗细', WEIGHTS, style.bold ? 'bold' : 'regular', weight => own({ bold: weight === 'bold' }), control('weight'))}</div>
    <div class="line"><small>在预览画面拖动字幕调整位置</small><button type="button" class="plain end" ?disabled=${disabled}
      @click=${() => own({ x: 0.5, y: 0.88 })}>底部居中</button></div>`
}
