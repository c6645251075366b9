import {
  all,
  innermost,
  isDisabled,
  normalized,
  only,
  surroundings,
  textOf,
  visible,
} from '../../engine/in-page/elements.ts'
import { clickOnly, mark } from '../../engine/in-page/marks.ts'
import { shownPicture } from '../../engine/in-page/pictures.ts'
import { platforms } from '../../engine/in-page/platforms.ts'
import type { CoverKind, CoverState } from '../page-state.ts'
import { imageInputs } from './fields.ts'

// The two covers on the upload page, the editor that opens for each, and the one question that may follow.

const captions: Record<CoverKind, RegExp> = {
  portrait: /竖封面|竖版封面|3[:：]4/,
  landscape: /横封面|横版封面|4[:：]3/,
}
export const coverKinds = Object.keys(captions) as CoverKind[]

const LABELS = 'label, span, p, div, section, fieldset, [role=group]'
const DIALOGS = '[role=dialog], [class*=modal], [class*=dialog]'
const CHOOSE = /^(选择封面|设置封面|编辑封面)$/
const CONFIRM = /^(完成|确认|确定|保存)$/

const buttons = (text: RegExp, within: HTMLElement) =>
  visible('button, [role=button]', within).filter(button => text.test(textOf(button)))

export function findCover(kind: CoverKind): CoverState {
  const controls = visible('[class*="coverControl-"]').filter(control => isCaption(control, kind, 50))
  const area = only(innermost(controls.length ? controls : areasOf(kind)))
  if (!area) return { inputCount: 0, pickerCount: 0, preview: '', file: '' }
  const inputs = imageInputs(area)
  const input = mark(`data-kesto-cover-${kind}`, inputs) as HTMLInputElement | undefined
  const pickers = pickersIn(area, kind, controls.length === 1)
  mark(`data-kesto-cover-picker-${kind}`, pickers)
  return {
    inputCount: inputs.length,
    pickerCount: pickers.length,
    preview: shownPicture(area, platforms.douyin.domain),
    file: input?.files?.[0]?.name ?? '',
  }
}

function isCaption(element: HTMLElement, kind: CoverKind, longest: number): boolean {
  if (!captions[kind].test(element.textContent ?? '')) return false
  const text = normalized(element)
  return text.length < longest && captions[kind].test(text)
}

function areasOf(kind: CoverKind): HTMLElement[] {
  const holdsCover = (area: HTMLElement) =>
    !!area.querySelector('input[type=file], img') || /选择封面|设置封面/.test(textOf(area))
  const labels = visible(LABELS).filter(label => isCaption(label, kind, 30))
  return [...new Set(labels.flatMap(label => surroundings(label, 4, 100).find(holdsCover) ?? []))]
}

function pickersIn(area: HTMLElement, kind: CoverKind, isControl: boolean): HTMLElement[] {
  const named = innermost(all(`button, [role=button], ${LABELS}`, area).filter(one => CHOOSE.test(textOf(one))))
  if (named.length) return named
  const text = textOf(area)
  if (text.includes('选择封面') && captions[kind].test(text)) return [area]
  const own = only([...area.children].filter(child => child.className.startsWith?.('cover-')))
  return isControl && own ? [own as HTMLElement] : []
}

/** The cover editor, when exactly one is open. */
export function findCoverDialog() {
  const editors = visible(DIALOGS).filter(one => textOf(one).includes('封面') && buttons(CONFIRM, one).length)
  const editor = only(innermost(editors))
  if (!editor)
    return { coverDialog: false, coverDialogKind: '' as const, coverDialogFileCount: 0, coverDialogConfirm: false }
  const inputs = editorInputs(editor)
  mark('data-kesto-cover-dialog-input', inputs)
  const ready = innermost(buttons(CONFIRM, editor).filter(button => !isDisabled(button)))
  return {
    coverDialog: true,
    coverDialogKind: editorKind(editor),
    coverDialogFileCount: inputs.length,
    coverDialogConfirm: !!mark('data-kesto-cover-dialog-confirm', ready),
  }
}

function editorKind(editor: HTMLElement): CoverKind | '' {
  const titles = visible(LABELS, editor).map(label => textOf(label).replace(/\s/g, ''))
  const kinds = coverKinds.filter(kind => titles.includes(kind === 'portrait' ? '设置竖封面' : '设置横封面'))
  return only(kinds) ?? ''
}

const UPLOAD = /^上传封面 点击上传文件或拖拽文件到这里( |$)/

/** Of several inputs the one for a first picture counts, not the one that replaces a picture. */
function editorInputs(editor: HTMLElement): HTMLElement[] {
  const inputs = imageInputs(editor)
  if (!inputs.length) return imageInputs().length === 1 ? imageInputs() : []
  if (inputs.length === 1) return inputs
  const first = inputs.filter(
    input =>
      !input.classList.contains('semi-upload-hidden-input-replace') &&
      surroundings(input, 6, 180).some(place => editor.contains(place) && UPLOAD.test(normalized(place))),
  )
  return first.length ? first : inputs
}

/** After a portrait cover the page may ask for a landscape one, which nobody has to choose. */
export function findCoverPrompt() {
  const asks = '设置横封面获更多流量'
  const prompts = visible(DIALOGS).filter(
    dialog =>
      dialog.textContent?.includes(asks) &&
      normalized(dialog).length < 600 &&
      visible(`${LABELS}, h1, h2, h3, [role=heading]`, dialog).some(label => normalized(label) === asks) &&
      buttons(/^设置横封面$/, dialog).length > 0,
  )
  const prompt = only(innermost(prompts))
  const skip = prompt ? buttons(/^暂不设置$/, prompt).filter(button => !isDisabled(button)) : []
  return { coverPrompt: !!prompt, coverPromptSkip: !!mark('data-kesto-cover-prompt-skip', skip) }
}

const CONTROLS = {
  'picker-portrait': { look: () => findCover('portrait'), changed: '封面选择入口已变化' },
  'picker-landscape': { look: () => findCover('landscape'), changed: '封面选择入口已变化' },
  'dialog-confirm': { look: findCoverDialog, changed: '封面保存控件已变化' },
  'prompt-skip': { look: findCoverPrompt, changed: '封面提示控件已变化' },
}

/** Looks anew before it clicks: the page may have drawn its controls once more. */
export function clickCoverControl(control: keyof typeof CONTROLS): void {
  const { look, changed } = CONTROLS[control]
  look()
  clickOnly(all(`[data-kesto-cover-${control}]`), changed)
}
