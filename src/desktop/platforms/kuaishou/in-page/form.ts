import { innermost, normalized, only, textOf } from '../../engine/in-page/elements.ts'
import { seen } from '../../engine/in-page/reading.ts'

// The parts of the upload page, found by what they say to the user.

/** The form itself, by either of its names. */
export const formRoot = (): HTMLElement =>
  document.querySelector<HTMLElement>('#root-video-publish') ??
  document.querySelector<HTMLElement>('#onvideo_creator_platform') ??
  document.createElement('div')

/** A script of the page is missing; there is no form then, and nothing that the user wrote. */
export const loadFailed = (): boolean => !editors().length && textOf(formRoot()).includes('应用加载失败，请刷新重试')

/** Seen elements that say exactly this. */
export const saying = (selector: string, texts: string[], within?: ParentNode): HTMLElement[] =>
  innermost(seen(selector, within).filter(element => texts.includes(normalized(element))))

/** The row of the form with one of these names. */
export function row(...names: string[]): HTMLElement | undefined {
  const labels = seen('label', formRoot()).filter(label => names.includes(normalized(label).replace(/^\* */, '')))
  return only(innermost([...new Set(labels.flatMap(label => label.parentElement ?? []))]))
}

export const editors = (): HTMLElement[] => seen('#work-description-edit[contenteditable=true]', formRoot())

export const fileInputs = (kind: RegExp, within: ParentNode = formRoot()): HTMLInputElement[] =>
  [...within.querySelectorAll<HTMLInputElement>('input[type=file]')].filter(({ accept }) => kind.test(accept))
export const VIDEO = /video|\.(mp4|mov|webm|mkv|avi)(?=[,\s]|$)/i
export const IMAGE = /image|\.(png|jpe?g|webp)(?=[,\s]|$)/i

export function publishButtons(): HTMLElement[] {
  const footer = only(seen('[class*=edit-section-btns]', formRoot()))
  return footer ? saying('button, [role=button], [class*=button]', ['发布'], footer) : []
}
