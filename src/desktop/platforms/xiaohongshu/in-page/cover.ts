/*
 * Finds the cover of a note and its editor in the page, reports their state and clicks the
 * editor's controls. findCover does the looking: it picks the editor by its heading, its done
 * button and its parts, then marks the controls with attributes. clickCoverControl calls it again
 * and clicks by those marks, so an element that the page has since replaced isn't used. coverPoint
 * serves the step before, when the pointer has to be over the cover.
 */
import { all, innermost, only, textOf } from '../../engine/in-page/elements.ts'
import { mark, marked } from '../../engine/in-page/marks.ts'
import { seen } from '../../engine/in-page/reading.ts'
import type { CoverState } from '../page-state.ts'
import { isEnabled } from './publish.ts'

// The one cover of a note, and the editor for it. The way in is there only while the pointer is on the cover.

const BUTTONS = 'button, [role=button]'
const HEADINGS = 'h1, h2, h3, h4, h5, h6, [role=heading]'
const LEAVES = 'div, span, p'
const CONTROLS = `${BUTTONS}, [role=tab], label`
const THUMBNAIL = '.uploaded-thumbnail'
/**
 * Takes the word only between separators: "d-modal" and "modal_box" match, "modality" doesn't.
 */
const BOUNDARY = /(^|[\s_-])(dialog|modal)($|[\s_-])/i
const BUSY = /封面上传中|上传中|正在上传|图片加载中|生成中/

const isLeaf = (element: Element) => !element.childElementCount
const finishes = (within: HTMLElement) => seen(BUTTONS, within).filter(button => textOf(button) === '完成')
const pictureInputs = () =>
  (all('input[type=file][aria-label="上传封面图片"]') as HTMLInputElement[]).filter(({ accept }) =>
    /image|jpe?g|png/i.test(accept),
  )

/**
 * Goes outward from the parent, so that a find on the result gives the nearest match; body itself
 * is left out.
 */
function above(element: Element, levels = Number.POSITIVE_INFINITY): HTMLElement[] {
  const found: HTMLElement[] = []
  for (let one = element.parentElement; one && one !== document.body && found.length < levels; one = one.parentElement)
    found.push(one)
  return found
}

/** Each is found from its field for a picture or from its heading: without a field until the user chooses to upload. */
function editors(): HTMLElement[] {
  const anchors = [...pictureInputs(), ...seen(THUMBNAIL)]
  // Headings may be plain elements too, but then without children, or each wrapper around the same
  // text would count.
  const headings = [...seen(HEADINGS), ...seen(LEAVES).filter(isLeaf)].filter(one =>
    /^(设置|编辑)封面$/.test(textOf(one)),
  )
  const holds = (editor: HTMLElement, parts: Element[]) => parts.some(part => editor.contains(part))
  const isShown = (editor: HTMLElement) => editor.checkVisibility() && finishes(editor).length > 0
  const isBounded = (editor: HTMLElement) =>
    editor.matches('[role=dialog], [aria-modal=true]') ||
    BOUNDARY.test(editor.className) ||
    !!editor.querySelector('canvas, video') ||
    holds(editor, anchors)
  // From a field or thumbnail the nearest box with a done button and a heading is enough. A
  // heading alone says less, so there the search stops after six levels and the box must also look
  // like a dialog or hold a picture part.
  const found = [
    ...anchors.map(anchor => above(anchor).find(one => isShown(one) && holds(one, headings))),
    ...headings.map(heading => above(heading, 6).find(one => isShown(one) && isBounded(one))),
  ]
  // Several anchors can lead to the same box, so repeats are dropped first.
  return innermost([...new Set(found.filter(editor => editor !== undefined))])
}

/** Where the cover is shown, and the way into its editor. */
function previewParts() {
  const root = only(seen('.cover-plugin-preview'))
  return {
    pickers: root ? all('.cover-edit-entry', root) : [],
    picture: root && only(seen('.cover > .default', root)),
  }
}

export function findCover(): CoverState {
  const { pickers, picture } = previewParts()
  const editor = only(editors())
  const inside = (elements: HTMLElement[]) => elements.filter(element => editor?.contains(element))
  const files = inside(pictureInputs())
  const clears = editor ? seen('.uploaded-thumbnail-clear[aria-label="清除已上传封面"]', editor) : []
  const labels = editor ? seen(`${CONTROLS}, ${LEAVES}`, editor) : []
  const tabs = labels.filter(
    one => /^(上传封面|上传图片|本地上传)$/.test(textOf(one)) && (isLeaf(one) || one.matches(CONTROLS)),
  )
  // A button and the span in it may both read 上传封面. The span is traced to its button, and the set
  // leaves one tab, not two.
  const ownTabs = [...new Set(tabs.map(tab => tab.closest<HTMLElement>(CONTROLS) ?? tab))]
  const done = editor ? finishes(editor) : []
  // These attributes are what clickCoverControl and the file step in cover-step.ts select by, so a
  // look has to come before either.
  mark('data-kesto-xhs-cover-picker', pickers)
  mark('data-kesto-xhs-cover-file', files)
  mark('data-kesto-xhs-cover-clear', clears)
  mark('data-kesto-xhs-cover-upload-tab', inside(ownTabs))
  const finish = mark('data-kesto-xhs-cover-done', done)
  return {
    preview: picture ? getComputedStyle(picture).backgroundImage : '',
    pickerCount: pickers.length,
    pickerVisible: pickers.length === 1 && pickers[0]!.checkVisibility(),
    editor: !!editor,
    fileCount: files.length,
    clearCount: clears.length,
    tabCount: inside(ownTabs).length,
    ready: !!editor && !isBusy(editor) && !!finish && isEnabled(finish),
    rendered: editor ? renderedIn(editor) : '',
  }
}

const isBusy = (editor: HTMLElement) =>
  BUSY.test(textOf(editor)) || seen('[aria-busy=true], .uploaded-thumbnail-spinner', editor).length > 0

/**
 * A fingerprint of the pictures drawn in the editor, compared before and after an upload. Images
 * still loading and unreadable canvases add nothing, so the result may be ''.
 */
function renderedIn(editor: HTMLElement): string {
  const pictures = seen('canvas, img', editor).map(one => {
    if (one instanceof HTMLImageElement) return one.complete && one.naturalWidth ? one.currentSrc : ''
    try {
      return (one as HTMLCanvasElement).toDataURL()
    } catch {
      return '' // it shows a picture of another site
    }
  })
  return pictures.filter(Boolean).join('|')
}

/**
 * Each name is the end of a data-kesto-xhs-cover- attribute set in findCover; the two have to
 * change together.
 */
export type CoverControl = 'picker' | 'done' | 'clear' | 'upload-tab'

/** Looks anew before it clicks. False while the control isn't ready. */
export function clickCoverControl(control: CoverControl): boolean {
  const { ready } = findCover()
  const element = marked(`data-kesto-xhs-cover-${control}`)
  // The done button may look enabled while a picture is still being worked on, hence the extra
  // test of ready.
  if (!element?.checkVisibility() || !isEnabled(element) || (control === 'done' && !ready)) return false
  element.click()
  return true
}

/** Where the pointer has to be for the way into the editor to show. */
export function coverPoint(): { x: number; y: number } | undefined {
  const { pickers, picture } = previewParts()
  if (!picture || pickers.length !== 1) return
  picture.scrollIntoView({ block: 'center', inline: 'nearest' })
  const { left, top, width, height } = picture.getBoundingClientRect()
  // The middle in whole pixels of the viewport: left 100 and width 201 give 200.5, so x is 201. A
  // point outside the window or a cover without size gives undefined.
  const [x, y] = [Math.round(left + width / 2), Math.round(top + height / 2)]
  const isInside = x >= 0 && x < innerWidth && y >= 0 && y < innerHeight
  return width && height && isInside ? { x, y } : undefined
}
