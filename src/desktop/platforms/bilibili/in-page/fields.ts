import { all, only, textOf } from '../../engine/in-page/elements.ts'
import { marked } from '../../engine/in-page/marks.ts'
import { seen } from '../../engine/in-page/reading.ts'

// What 哔哩哔哩's form consists of.

const isVideoInput = ({ accept }: HTMLInputElement): boolean =>
  /video|\.(mp4|mov|webm|mkv|avi)(?=[,\s]|$)/i.test(accept)

/** Where the page takes a video; such fields are never seen. */
export const videoInputs = (): HTMLInputElement[] =>
  (all('.bcc-upload-wrapper input[type=file], .upload-wrp .upload input[type=file]') as HTMLInputElement[]).filter(
    isVideoInput,
  )

const OFF = /(^|[\s_-])(disabled|btn-loading)($|[\s_-])/

export const isOff = (element: HTMLElement): boolean =>
  (element as HTMLButtonElement).disabled === true ||
  element.getAttribute('aria-disabled') === 'true' ||
  OFF.test(element.className)

/** False when the last look didn't find exactly one. */
export function clickMarked(name: string): boolean {
  const control = marked('data-kesto-bili', name)
  control?.click()
  return !!control
}

export const publishButtons = (): HTMLElement[] =>
  seen('.submit-container .submit-add').filter(button => textOf(button) === '立即投稿')

/** The place for a post. */
export const formRoot = (): HTMLElement | undefined =>
  location.pathname === '/york/videoup' ? only(seen('#video-up-app.video-up-app, #app')) : undefined
