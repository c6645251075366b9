/*
 * Draws the form for changing a caption style and keeps the changes in memory until the caller
 * saves or drops them. A stored style goes through withEdits and the result into captionForm, so
 * the form shows stored values with the pending ones on top. Selects and colour pickers write back
 * through change, which records the value and renders the page again. Nothing is stored here: the
 * edits belong to no particular style, so forgetEdits has to run before another one is opened.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { styleMap } from 'lit-html/directives/style-map.js'
import { captionStyle } from '../../../../shared/video/caption-style.ts'
import type { SubtitleStyle } from '../../../../shared/video/subtitle-types.ts'
import { projectPresenters } from '../../../frame/product.ts'
import { render } from '../../../frame/render.ts'
import { vocaretLive } from '../../../host/live.ts'
import { color } from '../../../kit/color-picker.ts'
import { type Choice, options, select } from '../../../kit/select.ts'
import { field } from '../../../kit/ui-components.ts'
import type { Caption } from '../../../state/types.ts'

/** A style in the form, with all that can be set there. */
export type Template = Caption & Omit<SubtitleStyle, 'presetId'>

/**
 * Spread first in withEdits, so it fills in only the effect fields that a stored style lacks.
 */
const PLAIN = { shadow: 0, shadowColor: '#000000', glow: 0, glowColor: '#FFFFFF' }

/** What was changed and not saved. It stays while the page lives, until another style is opened. */
let edits: Partial<Template> = {}

export const forgetEdits = (): void => {
  edits = {}
}

/**
 * The order of the spreads is the rule: defaults, then the stored style, then the edits. A style
 * without glow fields gets glow 0; one with shadow 4 keeps it until the edits hold shadow 0, which
 * then wins.
 */
export const withEdits = (style: Caption): Template => ({ ...PLAIN, ...style, ...edits })

/**
 * Edits add up: a later change of the same field replaces the earlier one, and the others stay.
 * The render is needed because the sample and the lists are drawn from the merged style.
 */
const change = (edit: Partial<Template>) => {
  Object.assign(edits, edit)
  render()
}

const SIZES = [20, 24, 28, 32, 36, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 64, 72, 80, 88, 96]
const OUTLINES = [0, 1, 1.5, 2, 2.5, 3, 3.5, 4, 5, 6]
const STRENGTHS = [0, 1, 2, 3, 4, 6, 8, 12]

/**
 * The key is also the name of the field in the style, and with "Color" added that of its colour
 * field. The form builds both selects and edits from it, so a key must match the fields of
 * Template.
 */
const EFFECTS = [
  { key: 'outline', name: '描边粗细', colorName: '描边颜色', steps: OUTLINES },
  { key: 'shadow', name: '阴影深度', colorName: '阴影颜色', steps: STRENGTHS },
  { key: 'glow', name: '发光强度', colorName: '发光颜色', steps: STRENGTHS },
] as const

/** A value of an older template may lie between the steps. */
const steps = (values: readonly number[], value: number, nameOf: (step: number) => string = String): Choice[] =>
  [...new Set([...values, value])].sort((a, b) => a - b).map(step => ({ id: String(step), name: nameOf(step) }))

const pixels = (step: number) => (step ? `${step} px` : '关闭')

const MISSING = '此字体当前未安装，请安装字体或选择其他字体。'

/**
 * An unknown font is put first and disabled: the select can still show what the style holds, but
 * it can't be picked again. captionForm looks at this first entry to decide on the warning, so its
 * place matters. With no fonts loaded the list still has this one entry.
 */
function fontChoices(chosen: string): Choice[] {
  const { fonts } = vocaretLive.resources
  const missing = fonts.some(({ id }) => id === chosen)
    ? []
    : [{ id: chosen, name: '已选字体（未安装）', disabled: true }]
  return [...missing, ...fonts.map(({ id, name }) => ({ id, name }))]
}

const SIDE = 540 // pixels of the frame that the large sample belongs to

/** The sample shrinks where the form is too narrow for it; the size that was set stays. */
function sample(style: Template): TemplateResult {
  const picture = projectPresenters()[0]?.appearance.poster
  // The font size comes after the spread so that it replaces one from captionStyle. Sizes are
  // halved here: 48 * 540 / 1080 gives 24px. The 7.6cqw limit takes over in a narrow container: at
  // 400px it is 30.4px, so a size of 72 shows at 30.4px instead of 36px.
  const letters = {
    ...captionStyle({}, style, SIDE, SIDE),
    'font-size': `min(${(style.size * SIDE) / 1080}px, 7.6cqw)`,
  }
  // The escaping keeps a quote or backslash in the address from ending the quoted url early.
  const ground = styleMap(picture ? { 'background-image': `url("${CSS.escape(picture)}")` } : {})
  return html`<p class="sample" style=${ground}><span class="caption-sample" style=${styleMap(letters)}>让每个想法都能成为作品</span></p>`
}

export function captionForm(style: Template): TemplateResult {
  // A select yields strings only, so each caller passes a set function that turns the string into
  // the edit: "48" becomes size 48, "bold" becomes bold true.
  const list = (
    id: string,
    name: string,
    choices: Choice[],
    chosen: string,
    set: (value: string) => Partial<Template>,
  ) =>
    field(
      name,
      select(
        html`<select id="template-${id}" @change=${(event: Event) =>
          change(set((event.target as HTMLSelectElement).value))}>${options(choices, chosen)}</select>`,
      ),
    )
  // A colour input reports lower case, while the edits keep upper case like the defaults above;
  // the value is converted in both directions.
  const paint = (id: string, name: string, value: string, set: (value: string) => Partial<Template>) =>
    field(
      name,
      color(
        html`<input type="color" id=${id} aria-label="选择${name === '颜色' ? '字幕颜色' : name}" .value=${value.toLowerCase()} @change=${(
          event: Event,
        ) => change(set((event.target as HTMLInputElement).value.toUpperCase()))}>`,
      ),
    )
  const fonts = fontChoices(style.font)
  // Enter in the name field would submit the form and leave the page, hence preventDefault. The
  // name is written straight into the edits without a render, so typing doesn't redraw the page at
  // each key; saving reads it from there.
  return html`<form aria-label="字幕样式" @submit=${(event: Event) => event.preventDefault()}>
    ${sample(style)}
    ${field(
      '模板名称',
      html`<input id="template-name" maxlength="40" .value=${style.name} @input=${(event: Event) => {
        edits.name = (event.target as HTMLInputElement).value
      }}>`,
    )}
    <div class="pairs">
      ${list('font', '字体', fonts, style.font, font => ({ font }))}
      ${list('size', '字号', steps(SIZES, style.size), String(style.size), size => ({ size: Number(size) }))}
      ${paint('template-picker', '颜色', style.color, color => ({ color }))}
      ${list(
        'bold',
        '粗细',
        [
          { id: 'regular', name: '常规' },
          { id: 'bold', name: '加粗' },
        ],
        style.bold ? 'bold' : 'regular',
        weight => ({ bold: weight === 'bold' }),
      )}
      ${EFFECTS.map(
        ({ key, name, colorName, steps: values }) =>
          html`${list(key, name, steps(values, style[key], pixels), String(style[key]), value => ({ [key]: Number(value) }))}${paint(
            `template-${key}-picker`,
            colorName,
            style[`${key}Color`],
            value => ({ [`${key}Color`]: value }),
          )}`,
      )}
    </div>
    ${fonts[0]!.disabled ? html`<small class="warning" role="status">${MISSING}</small>` : nothing}
  </form>`
}
