import { innermost, isDisabled, textOf } from '../../engine/in-page/elements.ts'
import { distinct } from '../../engine/in-page/reading.ts'
import { present, shown } from './everywhere.ts'

// The fields and buttons of the form, found by what they say to the user.

export const atForm = (): boolean => location.pathname === '/platform/post/create'

const hintOf = (field: HTMLElement) => field.dataset.placeholder ?? field.getAttribute('placeholder') ?? ''

export function descriptionFields(): HTMLElement[] {
  const known = shown('.post-desc-box .input-editor[contenteditable]')
  const asking = shown('[contenteditable][data-placeholder], textarea[placeholder]')
  return innermost(distinct([...known, ...asking.filter(field => hintOf(field).startsWith('添加描述'))]))
}

export const titleFields = (): HTMLElement[] =>
  shown('.post-mp-title-wrap input, input[placeholder*="填写标题"], input[placeholder*="填写短标题"]')

const VIDEO = /video|\.mp4(,|\s|$)/i

/** Covers have inputs of their own. */
export const videoInputs = (): HTMLElement[] =>
  present('input[type=file]').filter(input => {
    const { accept } = input as HTMLInputElement
    const fits = accept ? VIDEO.test(accept) : !!input.closest('.post-upload-wrap')
    return fits && !input.closest('.single-cover-uploader-wrap, [role=dialog]')
  })

export const BUTTONS = 'button, [role=button], .weui-desktop-btn'
export const publishButtons = (): HTMLElement[] =>
  innermost(shown(BUTTONS).filter(button => /^(发表|发布)$/.test(textOf(button))))

/** Here a button's looks alone may say that it can't be pressed. */
export const isIdle = (button: HTMLElement): boolean => isDisabled(button) || /disabled|loading/.test(button.className)

export const fieldText = (field?: HTMLElement): string =>
  (field && ((field as HTMLInputElement).value ?? textOf(field))) ?? ''
