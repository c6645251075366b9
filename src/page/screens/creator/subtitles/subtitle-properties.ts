/*
 * Draws the form for the selected subtitle and turns what is entered into calls on the
 * SubtitleEditing it is given. It keeps no values itself: a call changes the cue and has the
 * dialog drawn again, which builds this form anew from editing. Text is taken at every input,
 * figures when the field reports a change, and preset and font from a picker dialog. Without a
 * current subtitle the controls are disabled.
 */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { subtitleStyle } from '../../../../shared/video/subtitle-styles.ts'
import type { SubtitleFont, SubtitlePreset } from '../../../../shared/video/subtitle-types.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { openPicker } from '../../../kit/picker.ts'
import { field } from '../../../kit/ui-components.ts'
import { captionSample } from '../style/style-samples.ts'
import { within } from './subtitle-cuts.ts'
import type { SubtitleEditing } from './subtitle-editing.ts'

interface Styles {
  presets: SubtitlePreset[]
  fonts: readonly SubtitleFont[]
}

/** Text, time, place and style of the subtitle in hand. */
export function subtitleProperties(editing: SubtitleEditing, { presets, fonts }: Styles) {
  const { current, style, selected, cues, duration, error } = editing

  const number = (
    label: string,
    value: number | undefined,
    range: [number, number, number],
    take: (value: number) => void,
  ) => {
    const [min, max, step] = range
    const typed = ({ target }: Event) => {
      const { valueAsNumber } = target as HTMLInputElement
      // An emptied field gives NaN and changes nothing.
      if (Number.isFinite(valueAsNumber)) take(valueAsNumber)
      editing.update({}) // a figure that was not taken goes back
    }
    // live compares with what stands in the input, not with the last drawing. Without it a refused
    // size of 200 would stay there, as the value drawn, say 40, has not changed.
    return field(
      label,
      html`<input type="number" min=${min} max=${max} step=${step} .value=${live(String(value ?? ''))} ?disabled=${!current} @change=${typed}>`,
    )
  }
  const picker = (label: string, content: unknown, press: () => void) =>
    html`<div class="field"><span>${label}</span><button type="button" class="select-trigger" aria-label=${label} aria-haspopup="dialog"
      ?disabled=${!current} @click=${press}><span class="select-value">${content}</span></button></div>`

  // Places beyond their range are moved to its edge, so 95 for x becomes 90, while a size outside
  // 20 to 96 is not taken at all. The counter counts characters, not string units.
  return html`<section class="properties" aria-label="当前字幕属性">
    <header class="line"><h3>当前字幕</h3><small class="end">${current ? `${selected + 1} / ${cues.length}` : '暂无字幕'}</small></header>
    ${field(
      '字幕内容',
      html`<textarea rows="2" maxlength="16" .value=${live(current?.text ?? '')} ?disabled=${!current}
        @input=${({ target }: Event) => editing.change({ text: (target as HTMLTextAreaElement).value })}></textarea>`,
      { count: `${[...(current?.text ?? '')].length}/16` },
    )}
    <div class="pairs">
      ${picker('字幕模板', current ? captionSample(style) : '暂无字幕', () => choosePreset(editing, presets))}
      ${picker('字体', fonts.find(({ id }) => id === style.font)?.name ?? '现代黑体', () => chooseFont(editing, fonts))}
      ${number('开始时间', current?.start, [0, duration, 0.01], start => editing.change({ start }))}
      ${number('结束时间', current?.end, [0, duration, 0.01], end => editing.change({ end }))}
      ${number('水平位置 %', current?.x, [10, 90, 1], x => editing.change({ x: within(x, 10, 90) }))}
      ${number('垂直位置 %', current?.y, [5, 95, 1], y => editing.change({ y: within(y, 5, 95) }))}
      ${number('字号', current && style.size, [20, 96, 1], size => size >= 20 && size <= 96 && editing.restyle({ size }))}
      <button type="button" ?disabled=${!current} @click=${() => editing.restyleAll()}>应用样式到全部字幕</button>
    </div>
    ${error ? html`<p class="error" role="alert">${error}</p>` : nothing}
  </section>`
}

/**
 * Only the names are put in lower case, so the text must come that way. An empty text matches
 * every name.
 */
const found =
  <T extends { name: string }>(list: readonly T[]) =>
  (text: string) =>
    list.filter(({ name }) => name.toLocaleLowerCase().includes(text))

const wording = { placeholder: '搜索名称', none: '没有匹配的选项' }

function choosePreset(editing: SubtitleEditing, presets: SubtitlePreset[]) {
  openPicker<SubtitlePreset>({
    ...wording,
    title: '选择字幕模板',
    name: '字幕模板',
    find: found(presets),
    // editing.style falls back to the video's preset, so that one is marked for a subtitle without
    // a presetId of its own.
    isChosen: ({ id }) => id === editing.style.presetId,
    // Replaces the whole style: a font or size set earlier is gone.
    choose: preset => editing.change({ style: { ...subtitleStyle(preset), presetId: preset.id } }),
    row: (preset, pick) =>
      html`<button type="button" class="card" ${pick}><span class="swatch">${captionSample(preset)}</span>${preset.name}${icon('check')}</button>`,
  })
}

function chooseFont(editing: SubtitleEditing, fonts: readonly SubtitleFont[]) {
  openPicker<SubtitleFont>({
    ...wording,
    title: '选择字体',
    name: '字体',
    find: found(fonts),
    isChosen: ({ id }) => id === editing.style.font,
    // Only the font differs; restyle copies the rest of the style as shown into the cue.
    choose: ({ id }) => editing.restyle({ font: id }),
    row: ({ id, name }, pick) =>
      html`<button type="button" class="card" ${pick}><span class="swatch">${captionSample({ font: id })}</span>${name}${icon('check')}</button>`,
  })
}
