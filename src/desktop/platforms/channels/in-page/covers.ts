import { all, innermost, only, surroundings, textOf } from '../../engine/in-page/elements.ts'
import { scopes } from '../../engine/in-page/file-input.ts'
import { mark } from '../../engine/in-page/marks.ts'
import { shownPicture } from '../../engine/in-page/pictures.ts'
import { platforms } from '../../engine/in-page/platforms.ts'
import { distinct, seen } from '../../engine/in-page/reading.ts'
import type { CoverState } from '../page-state.ts'
import { buttonsIn, dialogs, dialogsNamed } from './dialogs.ts'
import { shown } from './everywhere.ts'
import { isIdle } from './fields.ts'

// The cover that everybody sees is the upright one. Its editor opens on a real click only, and takes a picture that it
// wants to cut first.

const PICKER = /^(编辑|编辑封面|设置封面|选择封面|上传封面|更换封面)$/
const EDITOR = /^(编辑视频封面|编辑封面|设置封面|选择封面|封面设置|编辑个人主页卡片)$/
const OTHER_EDITOR = /^编辑分享卡片$/
const CROP = /^裁剪封面图$/
const TAKE = /^(确定|确认|完成)$/
const IMAGE = /image|jpe?g|png/i
const PICTURES = 'img, canvas, video[poster], [style*=background], input[type=file]'

const pickersIn = (within: ParentNode[]) =>
  innermost(
    within.flatMap(place => seen('button, a, span, div, .btn', place)).filter(one => PICKER.test(textOf(one))),
  ).filter(picker => !isIdle(picker))

/** Where the form shows its cover. Some accounts have one card, others an upright one beside a wide one. */
function coverArea(): HTMLElement | undefined {
  const cards = shown('.vertical-cover-wrap')
  const areas = cards.length === 1 ? cards : shown('.post-video-cover-wrap')
  if (areas.length) return only(areas)
  // A page that calls them otherwise still has a picture near the word that opens the editor.
  const isCover = (place: HTMLElement) => /(?<!dis)cover/i.test(place.className) && !!place.querySelector(PICTURES)
  return only(distinct(pickersIn(scopes()).map(picker => surroundings(picker, 4, 180).find(isCover))))
}

const picker = (area = coverArea()) => area && only(pickersIn([area]))
const editor = () => only(dialogsNamed(EDITOR))
const crop = () => only(dialogsNamed(CROP))

const imageInputs = (within?: HTMLElement) =>
  within
    ? all('.single-cover-uploader-wrap input[type=file]', within).filter(input =>
        IMAGE.test((input as HTMLInputElement).accept),
      )
    : []

export function findCover(): CoverState {
  const { domain } = platforms.channels
  const [area, open] = [coverArea(), editor()]
  const inputs = imageInputs(open)
  mark('data-kesto-cover', inputs)
  const given = open && only(seen('.finish-wrap, .crop-wrapper', open))
  return {
    preview: area ? shownPicture(area, domain) : '',
    pickerReady: !!picker(area) && !dialogs().length,
    editor: !!open,
    crop: !!crop(),
    asksForMore: dialogsNamed(OTHER_EDITOR).length > 0,
    inputCount: inputs.length,
    given: given ? shownPicture(given, domain) : '',
  }
}

/** Where a real click opens the editor. The word there may let the pointer through to the picture behind it. */
export function coverPickerPoint(): { x: number; y: number } {
  const area = coverArea()
  const found = picker(area)
  if (!found || dialogs().length) throw new Error('视频号封面编辑入口尚未就绪，请检查后继续')
  found.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  const { left, top, width, height } = found.getBoundingClientRect()
  const point = { x: Math.round(left + width / 2), y: Math.round(top + height / 2) }
  const hit = (found.getRootNode() as ShadowRoot).elementFromPoint(point.x, point.y)
  if (!area!.contains(hit)) throw new Error('视频号封面编辑入口不在画面内，请检查后继续')
  return point
}

export type CoverLayer = 'crop' | 'editor'

/** False as long as it can't be confirmed. */
export function confirmCover(layer: CoverLayer): boolean {
  const dialog = layer === 'crop' ? crop() : editor()
  const button = dialog && only(buttonsIn(dialog, TAKE))
  button?.click()
  return !!button
}

/** Nobody has to choose a cover for the wide card. */
export function declineCover(): void {
  const buttons = dialogsNamed(OTHER_EDITOR).flatMap(dialog => buttonsIn(dialog, /^取消$/))
  only(buttons)?.click()
}
