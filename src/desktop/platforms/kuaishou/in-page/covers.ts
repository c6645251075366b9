import { all, innermost, isDisabled, isVisible, normalized, only } from '../../engine/in-page/elements.ts'
import { clickOnly, mark } from '../../engine/in-page/marks.ts'
import { shownPicture } from '../../engine/in-page/pictures.ts'
import { platforms } from '../../engine/in-page/platforms.ts'
import { seen } from '../../engine/in-page/reading.ts'
import type { CoverDialog, KuaishouPageState } from '../page-state.ts'
import { fileInputs, formRoot, IMAGE, saying } from './form.ts'

// The cover on the upload page, and the dialog in which it is chosen.

export function findCover(): KuaishouPageState['cover'] {
  const shown = only(seen('[class*=default-cover]', formRoot()))
  const pickers = shown ? saying('button, [role=button], span, div', ['封面设置', '替换'], shown) : []
  mark('data-kesto-ks-cover-picker', pickers)
  return { preview: shown ? shownPicture(shown, platforms.kuaishou.domain) : '', pickers: pickers.length }
}

const CONFIRM = ['完成', '保存', '确认']
const TITLE = /封面编辑|上传封面|封面选取|封面截取/
const BUSY = '.ant-spin-spinning, .ant-btn-loading, [aria-busy=true]'

export function findCoverDialog(): CoverDialog | undefined {
  const dialogs = seen('[role=dialog], .ant-modal').filter(
    dialog => TITLE.test(normalized(dialog)) && saying('button', CONFIRM, dialog).length > 0,
  )
  const dialog = only(innermost(dialogs))
  if (!dialog) return
  const inputs = fileInputs(IMAGE, dialog)
  const tabs = saying('[role=tab], span, div', ['上传封面'], dialog)
  const buttons = saying('button', CONFIRM, dialog).filter(button => !isDisabled(button))
  mark('data-kesto-ks-cover-input', inputs)
  mark('data-kesto-ks-cover-upload-tab', tabs)
  const button = mark('data-kesto-ks-cover-confirm', buttons)
  const ready = showsPicture(dialog)
  const confirm = !!button && ready && !dialog.querySelector(BUSY)
  return { inputs: inputs.length, tabs: tabs.length, ready, confirm }
}

/** The picture that was given is there, decoded and drawn. */
function showsPicture(dialog: HTMLElement): boolean {
  const isDrawn = (picture: HTMLElement) =>
    isVisible(picture) &&
    (picture instanceof HTMLCanvasElement
      ? picture.width > 0 && picture.height > 0
      : (picture as HTMLImageElement).naturalWidth > 0)
  const preview = only(seen('[class*=cropper-upload-preview]', dialog))
  if (preview && all('canvas, img', preview).some(isDrawn)) return true
  // The other page's canvas gets its size when the picture is drawn.
  const clear = only(saying('[class*=cropper-upload-clear]', ['清空上传'], dialog))
  const canvas = clear?.parentElement && only(all('canvas[class*=cutter-raw]', clear.parentElement))
  return !!canvas && isDrawn(canvas) && parseFloat(canvas.style.width) > 0 && parseFloat(canvas.style.height) > 0
}

const CHANGED = '快手封面控件已变化，请在快手窗口完成这一步'

/** Looks anew before it clicks: the page may have drawn its controls once more. */
export function clickCoverControl(control: 'picker' | 'upload-tab' | 'confirm'): void {
  findCover()
  findCoverDialog()
  clickOnly(all(`[data-kesto-ks-cover-${control}]`), CHANGED)
}
