import type { PublishSettings } from '../../../../shared/publishing/draft.ts'
import { isDisabled, normalized, only, textOf } from '../../engine/in-page/elements.ts'
import { mark, marked } from '../../engine/in-page/marks.ts'
import { seen } from '../../engine/in-page/reading.ts'
import type { SettingName, SettingState } from '../page-state.ts'
import { aiTexts, wantedSettings } from '../settings.ts'
import { formRoot, row, saying } from './form.ts'

// The settings of a post on the upload page: two choices, three boxes, a list and a time.

const MARK = 'data-kesto-ks-setting'

const choices = {
  visibility: { rows: ['查看权限', '可见范围'], options: { public: '1', friends: '4', private: '2' } },
  publishMode: { rows: ['发布时间'], options: { now: '1', scheduled: '2' } },
}

/** Some accounts are asked what to allow, others what not to. */
const boxes = {
  allowDownload: { label: /^(不)?允许下载此作品$/, refuses: '不允许' },
  allowSameFrame: { label: /^(不)?允许(别人|其他人)?跟我拍同框$/, refuses: '不允许' },
  showNearby: { label: /^作品(不)?展示在同城页$/, refuses: '不展示' },
}

const nothing: SettingState = { available: false, value: null }
const labelOf = (input: HTMLInputElement): HTMLElement => input.labels?.[0] ?? input
const isShown = (input: HTMLInputElement) => labelOf(input).checkVisibility()

function findChoice(name: keyof typeof choices): SettingState {
  const { rows, options } = choices[name]
  const found = row(...rows)
  if (!found) return nothing
  const radios = [...found.querySelectorAll<HTMLInputElement>('input[type=radio]')].filter(isShown)
  const inputs = Object.entries(options).map(([key, value]) => {
    const fitting = radios.filter(radio => radio.value === value)
    return { key, input: mark(MARK, fitting, `${name}-${key}`) as HTMLInputElement | undefined }
  })
  const chosen = only(inputs.filter(({ input }) => input?.checked))
  return { available: inputs.every(({ input }) => input), value: chosen?.key ?? null }
}

function findBox(name: keyof typeof boxes): SettingState {
  const { label, refuses } = boxes[name]
  const inputs = row('互动设置')?.querySelectorAll<HTMLInputElement>('input[type=checkbox]') ?? []
  const fitting = [...inputs].filter(input => isShown(input) && label.test(normalized(labelOf(input))))
  const box = mark(MARK, fitting, name) as HTMLInputElement | undefined
  if (!box) return nothing
  return { available: true, value: String(box.checked !== normalized(labelOf(box)).includes(refuses)) }
}

function findDeclaration(): SettingState {
  const found = row('作者声明', '自主声明')
  const select = found && mark(MARK, seen('.ant-select', found), 'declaration')
  if (!select) return nothing
  const label = seen('label', found)[0]
  return {
    available: true,
    value: only(seen('.ant-select-selection-item', select).map(textOf)) ?? '',
    expanded: select.matches('.ant-select-open') || !!select.querySelector('[aria-expanded=true]'),
    required: (label && normalized(label).startsWith('*')) || /pronouncement-v2/.test(found.className),
  }
}

function findTime(): SettingState {
  const field = mark(MARK, seen('input[placeholder=选择日期时间]', formRoot()), 'scheduleAt') as HTMLInputElement
  if (!field) return nothing
  const expanded = field.ariaExpanded === 'true' || !!field.closest('.ant-picker-open')
  return { available: true, value: field.value, expanded }
}

export const findSettings = (): Record<SettingName, SettingState> => ({
  visibility: findChoice('visibility'),
  publishMode: findChoice('publishMode'),
  allowDownload: findBox('allowDownload'),
  allowSameFrame: findBox('allowSameFrame'),
  showNearby: findBox('showNearby'),
  declaration: findDeclaration(),
  scheduleAt: findTime(),
})

/** Makes choices and boxes what the draft asks for, and opens the list of declarations. The check follows later. */
export function fillSettings(settings: PublishSettings): void {
  for (const [name, value] of Object.entries(wantedSettings(settings)) as [SettingName, string][]) {
    const shown = findSettings()[name] // each change may have drawn the others anew
    if (!shown.available || shown.value === value) continue
    if (name === 'declaration') {
      const select = marked(MARK, name)!
      if (!shown.expanded) (select.querySelector<HTMLElement>('.ant-select-selector') ?? select).click()
    } else if (name !== 'scheduleAt') {
      const control = marked(MARK, name in choices ? `${name}-${value}` : name) as HTMLInputElement | undefined
      if (control && !isDisabled(control)) labelOf(control).click()
    }
  }
}

/** Chooses from the list that was opened before. */
export const chooseDeclaration = (): void =>
  only(saying('[role=option]:not([aria-disabled=true]), .ant-select-item-option', aiTexts))?.click()

/** Makes the field ready for a time to be typed. */
export function focusTime(): boolean {
  findSettings()
  const field = marked(MARK, 'scheduleAt') as HTMLInputElement | undefined
  if (!field || isDisabled(field) || field.readOnly) return false
  field.click()
  field.focus()
  field.select()
  return true
}

/** A typed time counts once it is confirmed. */
export const confirmTime = (): void => {
  const open = only(seen('.ant-picker-dropdown:not(.ant-picker-dropdown-hidden)'))
  const button = open && only(saying('.ant-picker-ok button', ['确定', '确认', 'OK'], open))
  if (button && !isDisabled(button)) button.click()
}
