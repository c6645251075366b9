/*
 * Reads the state of the cover and its editor from the page, and marks the controls for the clicks
 * and the upload that follow. findCover sees to preview and slots, findEditor to the file input,
 * the drawn shapes, the link between them, the question and the save button. Marks are set anew
 * with each reading, under the names that applyCover asks for.
 */
import { all, only, textOf } from '../../engine/in-page/elements.ts'
import { mark } from '../../engine/in-page/marks.ts'
import { seen } from '../../engine/in-page/reading.ts'
import type { CoverState } from '../page-state.ts'
import { isOff } from './fields.ts'

// The cover of a post, and its editor. Most accounts have it in 16:9 and in 4:3, and change both together or one alone.

const NAME = 'data-kesto-bili'
const PANEL = '.cover-editor-panel-canvas'

/**
 * A canvas without width or height can't hold a picture yet.
 */
const isDrawn = (shape: HTMLElement) =>
  seen('canvas', shape).some(
    canvas => (canvas as HTMLCanvasElement).width > 0 && (canvas as HTMLCanvasElement).height > 0,
  )

export function findCover(): CoverState {
  const pictures = seen('.cover-module-main .cover-slot .cover-img')
  const places = seen('.cover-module-main .cover-slot .cover-img, .cover-module-main .cover-slot .cover-empty')
  // An empty slot may open the editor as well as a filled one, unless it is switched off.
  const slots = places.filter(place => !isOff(place.closest<HTMLElement>('.cover-slot')!))
  mark(NAME, slots, 'cover-picker')
  const picture = only(pictures)
  const image = picture ? getComputedStyle(picture).backgroundImage : ''
  return { preview: image.startsWith('url(') ? image : '', ...findEditor() }
}

function findEditor(): Omit<CoverState, 'preview'> {
  const editor = only(seen('.cover-editor'))
  const inside = (selector: string) => (editor ? all(selector, editor) : [])
  const files = (inside('.cover-upload input[type=file]') as HTMLInputElement[]).filter(({ accept }) =>
    /image|\.(png|jpe?g)/i.test(accept),
  )
  const saves = inside('.cover-editor-button .button.submit').filter(one => textOf(one) === '完成' && !isOff(one))
  mark(NAME, files, 'cover-file')
  const save = mark(NAME, saves, 'cover-save')

  const shapes = inside(`${PANEL} [id^=editor_]`)
  const links = inside(`${PANEL} .sync-checkbox-wrapper`).filter(link => link.textContent?.includes('双比例同步改动'))
  const boxes = links.flatMap(link => all('input[type=checkbox]', link) as HTMLInputElement[])
  // Each shape can have its own link box; only the one in the active part is marked for clicking,
  // while boxes holds those of both.
  const box = only(links.filter(link => link.closest('.active')))
  mark(NAME, box ? seen('.sync-checkbox', box) : [], 'cover-link')

  const question = only(seen('.videoup-confirm-modal').filter(one => seen('.sync-confirm-content', one).length === 1))
  const answers = question ? seen('.modal-footer .button', question).filter(one => textOf(one) === '确认同步') : []
  // A single shape counts as together, having nothing to link; otherwise exactly two boxes must
  // both be checked. Loaded needs every shape drawn, not just the upload area filled. While the
  // question is open canSave is false, so that it gets answered first.
  return {
    editor: !!editor,
    fileCount: files.length,
    loaded: inside('.cover-upload .upload-area.has-image').length === 1 && shapes.length > 0 && shapes.every(isDrawn),
    together: shapes.length === 1 || (boxes.length === 2 && boxes.every(({ checked }) => checked)),
    asks: !!mark(NAME, answers, 'cover-answer'),
    canSave: !!save && !question,
  }
}
