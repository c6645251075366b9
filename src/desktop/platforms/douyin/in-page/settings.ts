/*
 * Reads the settings of the upload page and changes them one at a time. `findSettings` looks up
 * the choices and controls and marks them; `fillPageSetting` runs it first and then reaches its
 * target through the mark. A dropdown takes two calls: `fillPageSetting` opens it, and
 * `choosePageOption` picks from the open menu. Problems come back as text, and undefined means
 * that none was noticed.
 */
import {
  all,
  innermost,
  isChosen,
  isVisible,
  normalized,
  only,
  setValue,
  surroundings,
  textOf,
  visible,
} from '../../engine/in-page/elements.ts'
import { mark, marked } from '../../engine/in-page/marks.ts'
import {
  acceptedTexts,
  declarationTexts,
  type MenuSetting,
  menuLabels,
  type SettingState,
  type WantedSetting,
} from '../settings.ts'
import { candidates, hintOf } from './fields.ts'

// The settings of a post on the upload page: three choices between named options, and five single controls.

const MARK = 'data-kesto-setting'

/**
 * `areas` are the captions to look for, and the keys of `options` are the values a draft uses.
 * Texts are compared whole, so 不允许 is never taken for 允许.
 */
const groups = {
  visibility: {
    areas: ['谁可以看', '可见范围'],
    label: '可见范围',
    options: { public: ['公开'], friends: ['好友可见', '朋友可见'], private: ['仅自己可见', '私密'] },
  },
  allowDownload: {
    areas: ['保存权限', '下载权限', '允许下载'],
    label: '保存权限',
    options: { true: ['允许', '允许保存', '允许下载'], false: ['不允许', '不允许保存', '不允许下载'] },
  },
  publishMode: {
    areas: ['发布时间', '发布方式'],
    label: '发布时间',
    options: { now: ['立即发布'], scheduled: ['定时发布'] },
  },
} satisfies Record<string, { areas: string[]; label: string; options: Record<string, string[]> }>

const allDeclarations = Object.values(declarationTexts).flat()
/**
 * `hint` is tested against what a control says of itself while empty, `menu` against its whole
 * text. The declarations are listed too, so that their dropdown is still found after a choice has
 * replaced its prompt.
 */
const controls = {
  scheduleAt: { hint: /发布时间|定时.*时间|日期.*时间/s, menu: [] },
  declaration: { hint: /自主声明|声明内容/, menu: ['请选择自主声明', ...allDeclarations] },
  location: { hint: /地理位置|输入位置|地点/, menu: ['输入地理位置', '请选择位置'] },
  collection: { hint: /请选择合集|选择合集/, menu: ['请选择合集'] },
  hotspot: { hint: /热点词|关联热点/, menu: ['点击输入热点词'] },
} satisfies Record<string, { hint: RegExp; menu: string[] }>

const LABELS = 'label, span, p, div, section, fieldset, [role=group]'
const OPTIONS = '[type=radio], [type=checkbox], [role=radio], [role=checkbox], label, button, [class*=radio]'
const MENUS = '[role=combobox], button, [role=button], [class*=select], [class*=dropdown]'

export function findSettings(): Record<string, SettingState> {
  const found: Record<string, SettingState> = {}
  for (const [name, group] of Object.entries(groups)) found[name] = findChoice(name, group)
  for (const [name, control] of Object.entries(controls)) found[name] = findControl(name, control)
  return found
}

/**
 * Styled radios and checkboxes are often hidden inputs, so one visible label is enough.
 */
const isOption = (element: HTMLElement) =>
  isVisible(element) || (element instanceof HTMLInputElement && [...(element.labels ?? [])].some(isVisible))

/**
 * An input has no text of its own, so without an `aria-label` its labels speak for it.
 */
function optionText(element: HTMLElement): string {
  const own = element.getAttribute('aria-label')
  if (own) return own
  if (!(element instanceof HTMLInputElement)) return normalized(element)
  return [...(element.labels ?? [])].map(normalized).join(' ').trim()
}

/** The elements in an area that stand for each option. */
function optionsIn(area: HTMLElement, options: Record<string, string[]>): [key: string, elements: HTMLElement[]][] {
  const elements = all(OPTIONS, area).filter(isOption)
  return Object.entries(options).map(([key, texts]) => [key, elements.filter(one => texts.includes(optionText(one)))])
}

function findChoice(
  name: string,
  { areas, options }: { areas: string[]; options: Record<string, string[]> },
): SettingState {
  const says = (element: HTMLElement) => areas.some(area => element.textContent?.includes(area))
  // The plain `textContent` test runs first to spare most elements the costlier checks. The exact
  // match then drops containers that merely hold the caption among other text.
  const labels = all(LABELS).filter(label => says(label) && areas.includes(normalized(label)) && isVisible(label))
  const complete = (area: HTMLElement) => optionsIn(area, options).every(([, elements]) => elements.length)
  // For each caption, takes the first of its surroundings in which every option has an element. A
  // caption without such a place adds nothing.
  const around = labels.flatMap(label => surroundings(label, 6, 220).find(complete) ?? [])
  // Several captions can lead to the same area, hence the set. If more than one area is left after
  // that, the setting counts as not available.
  const area = only(innermost([...new Set(around)]))
  if (!area) return { available: false, value: null }
  // The marks read like "visibility-public"; `choose` puts together the same string to find the
  // option again.
  const marked = optionsIn(area, options).map(
    ([key, elements]) => [key, mark(MARK, innermost(elements), `${name}-${key}`)] as const,
  )
  // With no option chosen, or more than one, the value is null though the setting may be
  // available.
  const chosen = only(marked.filter(([, element]) => element && isChosen(element)))
  return { available: marked.every(([, element]) => element), value: chosen?.[0] ?? null }
}

function findControl(name: string, { hint, menu }: { hint: RegExp; menu: string[] }): SettingState {
  const isTime = (field: HTMLElement) => name === 'scheduleAt' && field.matches('[type=datetime-local]')
  // A native date field may carry no hint, so for `scheduleAt` its type is enough.
  const fields = candidates().filter(field => hint.test(hintOf(field)) || isTime(field))
  const menus = () => visible(MENUS).filter(one => hint.test(hintOf(one)) || menu.includes(normalized(one)))
  // Dropdowns are searched only if no field fits, so a real field wins over a button with the same
  // words.
  const control = mark(MARK, fields.length ? fields : innermost(menus()), name)
  if (!control) return { available: false, value: null }
  const list = control instanceof HTMLSelectElement
  const field = control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement
  // For a select the value is the option's shown text, not its `value` attribute. An empty value
  // falls back to the control's text.
  return {
    available: true,
    value: (list ? control.selectedOptions[0]?.text : field ? control.value : '') || textOf(control),
    kind: list ? 'select' : field ? 'input' : 'dropdown',
    expanded: control.getAttribute('aria-expanded') === 'true',
  }
}

/** Makes one setting what the draft asks for, or opens its menu. Answers why not, if it can't. */
export function fillPageSetting({ name, value }: WantedSetting): string | undefined {
  findSettings() // each change may have drawn the others anew
  if (name in groups) return choose(name as keyof typeof groups, value)
  if (name === 'scheduleAt') return setTime(value) ? undefined : '定时日期控件未能唯一识别'
  return openMenu(name as MenuSetting, value)
}

function choose(name: keyof typeof groups, key: string): string | undefined {
  const option = marked(MARK, `${name}-${key}`)
  if (!option) return `${groups[name].label}控件未能唯一识别`
  // A chosen option is left alone, since a second click could switch a checkbox off. The click
  // goes to the label if there is one around it, as the input itself may be hidden.
  if (!isChosen(option)) (option.closest('label') ?? option).click()
}

function setTime(time: string): boolean {
  const field = marked(MARK, 'scheduleAt')
  if (!(field instanceof HTMLInputElement)) return false
  // The field takes local time without a zone, so the parts are read in the machine's zone: at
  // UTC+8, 01:05Z is entered as 09:05. Months count from 0, hence the 1 added, and seconds are
  // dropped.
  const date = new Date(time)
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  field.focus()
  return setValue(field, `${day}T${two(date.getHours())}:${two(date.getMinutes())}`)
}

function openMenu(name: MenuSetting, value: string): string | undefined {
  const label = menuLabels[name]
  const accepted = acceptedTexts(name, value)
  const control = marked(MARK, name)
  if (!control) return `${label}控件未能唯一识别`
  if (control instanceof HTMLSelectElement) {
    const option = only([...control.options].filter(({ text }) => accepted.includes(text.trim())))
    // The option is found by its text but set by its `value`. Two options with an accepted text
    // are as bad as none.
    return option && setValue(control, option.value) ? undefined : `${label}没有唯一匹配选项`
  }
  if (control.matches('input, textarea')) return setValue(control, value) ? undefined : `${label}无法填写`
  // If the control already shows an accepted text the menu stays closed. Otherwise this click only
  // opens it.
  if (!accepted.includes(textOf(control))) control.click()
}

/** Chooses from a menu that was opened before. */
export function choosePageOption({ name, value }: WantedSetting): string | undefined {
  const accepted = acceptedTexts(name as MenuSetting, value)
  const fitting = visible('[role=option], li, [class*=option]').filter(option => accepted.includes(textOf(option)))
  // `innermost` keeps an option nested in a list item from counting twice. If nothing fits,
  // nothing is clicked and the answer is undefined all the same.
  const [option, ...others] = innermost(fitting)
  if (others.length) return `${menuLabels[name as MenuSetting]}候选内容不唯一`
  option?.click()
}
