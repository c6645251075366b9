import type { Message } from '../../../shared/video/message.ts'
import type { FocusRect, VisualAsset } from '../../../shared/video/render-plan.ts'
import type { MaterialStyle } from '../../../shared/video/visual-elements.ts'
import type { Cell } from './cells.ts'
import { type Box, bottomOf, hug, inset, rightOf, type Size } from './geometry.ts'
import { type Grid, type Place, subjectEnds } from './grid.ts'
import { rowCells } from './row-cells.ts'
import type { Standing } from './scene-plot.ts'

// Where a picture of the user's own stands. It is as large as its shape allows; the texts take what it leaves.

interface MaterialPlace {
  room: Box
  crop: boolean // the picture fills the room; else all of it is shown
  cells: Cell[] // what fills the rest
  words?: Place // over the picture
}

interface MaterialTexts {
  heading: string
  notes: Message['items']
  start: number
}

/** Notes that would get too small stay away; they are spoken anyway. */
const roomy = (notes: Message['items'], height: number, { unit }: Grid): Message['items'] =>
  height >= 8.5 * unit * notes.length ? notes : []

const NOTE = 13 // hundredths of the shorter side, for a line that is read at a glance

/** So much of a picture must be left for it to fill its place. */
const LEFT = 0.74
const SHEET = '(?:[账清菜订保]|验光|体检|化验|检查|成绩|报销|快递|价目|课程|时刻|排班|申请|报名|登记|统计|对照)'
const IS_READ = new RegExp(
  `screen ?shot|截图|截屏|录屏|界面|页面|网页|表格|文件|文档|合同|证书|报告|单据|聊天记录|说明书|处方|病历|发票|${SHEET}[单表]`,
  'i',
)
/** Is a picture read to its edges? */
export const isRead = (picture?: Partial<VisualAsset>): boolean =>
  IS_READ.test(`${picture?.name} ${picture?.description}`)

const textCell = (grid: Grid, tile: Box, text: string, most: number, at?: number): Cell => {
  const { unit, side, frame, shape, floor } = grid
  const top = Math.max(tile.top + 2 * unit, 0.045 * frame.height)
  const left = tile.left + (tile.left < unit ? side : 4 * unit)
  const right = rightOf(tile) > frame.width - unit ? side : 3 * unit
  const box = {
    left,
    top,
    width: rightOf(tile) - right - left,
    height: Math.min(bottomOf(tile), floor) - 2 * unit - top,
  }
  const whole = shape !== 'wide' && bottomOf(tile) > floor - 1 ? { ...tile, height: frame.height - tile.top } : tile
  return { tile: whole, texts: [{ text, box, most }], at, edge: 'left' }
}

const ground = (tile: Box): Cell => ({ tile, texts: [], edge: 'left' })

/** Fills an area of the frame with a picture and what is said about it. */
function fill(
  area: Box,
  whole: Box,
  picture: Partial<VisualAsset> | undefined,
  { heading, notes: all, start }: MaterialTexts,
  grid: Grid,
  style?: MaterialStyle,
): MaterialPlace {
  const shape = picture?.width && picture.height ? picture.height / picture.width : whole.height / whole.width
  const ratio = whole.height / whole.width
  if (isRead(picture) && heading && shape > 1 && ratio > 1) {
    const above = { ...area, height: 0.15 * grid.frame.height }
    const below = (box: Box) => ({ ...box, top: above.height, height: box.height - above.height })
    const cells = [ground(whole), textCell(grid, above, heading, 17)]
    if (shape < 0.95 * ratio) return { room: hug(below(area), picture), crop: false, cells }
    if (picture?.kind === '图片') return { room: below(whole), crop: true, cells }
  }
  const isAlike = Math.min(shape / ratio, ratio / shape) > LEFT
  // Beside a photo a wide frame has room for what would else lie on its subject; a film is clear as soon as that is read.
  const isBeside = isAlike && !!heading && picture?.kind === '图片' && grid.shape === 'wide' && ratio < 1
  if (isAlike && !isBeside) return { room: whole, crop: true, cells: [] }
  if (!heading) return { room: whole, crop: Math.min(shape / ratio, ratio / shape) > 0.5, cells: [] }
  const cells = [ground(whole)]
  if (shape < ratio && !isBeside) {
    const natural = area.width * shape
    const forHeading = Math.max(0.42 * (area.height - natural), 0.13 * grid.frame.height)
    // What is said about a picture may take a little of it.
    const left = area.height - forHeading - NOTE * grid.unit * all.length
    const notes = left >= LEFT * natural ? all : []
    const height = notes.length ? Math.min(natural, left) : natural
    const above = notes.length ? forHeading : 0
    const room = { ...area, top: area.top + above, height }
    const below = { ...area, top: bottomOf(room), height: area.height - height - above }
    if (!notes.length) return { room, crop: true, cells: [...cells, textCell(grid, below, heading, 34, start)] }
    return {
      room,
      crop: true,
      cells: [
        ...cells,
        textCell(grid, { ...area, height: above }, heading, 17),
        ...rowCells(grid, below, notes, { most: 20 }),
      ],
    }
  }
  const notes = roomy(all, 0.55 * area.height, grid)
  // A photo may have its subject at a side. A gallery shows it whole by itself, above the strip of all its pictures.
  const isWhole = isBeside && style !== 'gallery'
  // A tall picture in a low room is cut to its middle rather than shown as a stamp.
  const least = ratio < 0.5 ? 1.25 * whole.height : 0
  const width = Math.min(0.66 * area.width, isWhole ? area.height / shape : Math.max(whole.height / shape, least))
  const room = { ...whole, width, height: isWhole ? width * shape : whole.height }
  const right = { ...area, left: rightOf(room), width: area.width - width }
  const above = (notes.length ? 0.42 : 1) * right.height
  const title = textCell(grid, { ...right, height: above }, heading, 20, notes.length ? undefined : start)
  const below = { ...right, top: right.top + above, height: right.height - above }
  return {
    room,
    crop: true,
    cells: [...cells, title, ...(notes.length ? rowCells(grid, below, notes, { most: 14 }) : [])],
  }
}

/** A print that lies on the stage, with the heading and notes around it. */
function card(
  picture: Partial<Size> | undefined,
  { heading, notes: all, start }: MaterialTexts,
  grid: Grid,
): MaterialPlace {
  const { frame, floor, unit, side, shape } = grid
  const notes = roomy(all, { wide: 0.58, upright: 0.21, square: 0.16 }[shape] * frame.height, grid)
  const whole = { left: 0, top: 0, ...frame }
  if (shape === 'wide') {
    const left = { left: 0, top: 0, width: 0.6 * frame.width, height: floor }
    const right = { left: left.width, top: 0, width: 0.4 * frame.width, height: floor }
    const above = notes.length ? 0.42 * floor : floor
    return {
      room: hug(inset(left, side, side), picture),
      crop: false,
      cells: [
        ground(whole),
        ...(heading ? [textCell(grid, { ...right, height: above }, heading, 20)] : []),
        ...(notes.length ? rowCells(grid, { ...right, top: above, height: floor - above }, notes, { most: 14 }) : []),
      ],
    }
  }
  if (!notes.length) {
    const room = hug(
      { left: side, top: 0.05 * frame.height, width: frame.width - 2 * side, height: 0.5 * frame.height },
      picture,
    )
    const shown = { ...room, top: 0.05 * frame.height }
    const from = bottomOf(shown) + 3.5 * unit
    const said = heading ? [textCell(grid, { ...whole, top: from, height: floor - from }, heading, 34, start)] : []
    return { room: shown, crop: false, cells: [ground(whole), ...said] }
  }
  const top = (heading ? 0.18 : 0.04) * frame.height
  const room = hug(
    { left: side, top: top + unit, width: frame.width - 2 * side, height: 0.42 * frame.height - 3 * unit },
    picture,
  )
  const shown = { ...room, top: top + unit }
  const from = bottomOf(shown) + 3 * unit
  return {
    room: shown,
    crop: false,
    cells: [
      ground(whole),
      ...(heading ? [textCell(grid, { ...whole, height: top }, heading, 17)] : []),
      ...rowCells(grid, { ...whole, top: from, height: floor - from }, notes, { most: 20 }),
    ],
  }
}

/** Over the presenter, below the face or beside it. */
function panel(picture: Partial<Size> | undefined, { words, heading, unit, side, shape }: Grid): MaterialPlace {
  const area =
    shape === 'wide'
      ? inset(words, 2 * unit, 0)
      : { ...words, left: words.edge === 'left' ? side : words.left, width: words.width - side }
  return { room: hug(area, picture), crop: false, cells: [], words: heading }
}

export function placeMaterial(
  style: MaterialStyle,
  standing: Standing,
  room: Box | undefined, // what a presenter who shares the frame has taken
  asset: VisualAsset | undefined,
  texts: MaterialTexts,
  grid: Grid,
): MaterialPlace {
  const { frame, floor, words, window, unit } = grid
  const whole = { left: 0, top: 0, ...frame }
  if (standing === 'right') {
    const part = { ...whole, width: frame.width - room!.width }
    return overlaid(fill({ ...part, height: floor }, part, asset, texts, grid), texts, grid)
  }
  if (standing === 'below') {
    const part = { ...whole, height: frame.height - room!.height }
    return fill(part, part, asset, { ...texts, notes: [] }, grid)
  }
  if (style === 'card' && standing === 'full') return panel(asset, grid)
  const isTall = asset?.width && asset.height && asset.height > 1.3 * asset.width // as a print it would be a stamp
  // Nothing lies over what is read.
  if ((style === 'card' || isRead(asset)) && !isTall) return card(asset, texts, grid)
  if (standing === 'circle' && style === 'split') {
    const left = { ...whole, width: 0.5 * frame.width }
    const right = { left: left.width, top: 0, width: frame.width - left.width, height: floor }
    const cells = texts.heading ? [textCell(grid, right, texts.heading, 24)] : []
    return { room: left, crop: true, cells: [ground(whole), ...cells] }
  }
  if (standing === 'circle' && style === 'topbottom') {
    const upper = { ...whole, height: 0.48 * frame.height }
    const below = { ...whole, top: upper.height, height: floor - upper.height }
    const cells = texts.heading ? [textCell(grid, below, texts.heading, 34, texts.start)] : []
    return { room: upper, crop: true, cells: [ground(whole), ...cells] }
  }
  const placed = fill({ ...whole, height: floor }, whole, asset, texts, grid, style)
  if (placed.cells.length || !texts.heading) return placed
  const across = window.left - 3 * unit
  if (grid.shape === 'wide')
    return { ...placed, words: { ...words, edge: 'left', left: 0, width: Math.min(1.3 * words.width, across) } }
  // Whoever speaks is in the window: their face moves no heading onto the picture's subject.
  const top = subjectEnds(grid.shape) * frame.height
  return { ...placed, words: { edge: 'left', left: 0, width: across, top, height: floor - 0.5 * unit - top } }
}

/** A picture that fills its part has its heading on it, below its subject. */
function overlaid(placed: MaterialPlace, { heading }: MaterialTexts, { floor, unit }: Grid): MaterialPlace {
  const { room, cells } = placed
  if (cells.length || !heading) return placed
  return {
    ...placed,
    words: {
      edge: 'left',
      left: room.left,
      width: room.width - 2 * unit,
      top: 0.8 * floor,
      height: 0.2 * floor - unit,
    },
  }
}

/** Where on a picture its main thing is, from 0 at the top to 1, as far as anybody has said it. */
function subjectOf({ subject = '' }: VisualAsset): number | undefined {
  const named = ['上', '中', '下'].filter(place => subject.includes(place))
  return { 上: 1 / 6, 中: 1 / 2, 上中: 1 / 3, 中下: 2 / 3 }[named.join('')]
}

const BARS = 0.2 // of a page's width: what every phone shows at its top

/** How far a page that is longer than its room scrolls: until its main thing is in the middle, else to its end. */
export function scrollOf(room: Box, asset: VisualAsset | undefined, { floor, unit }: Grid, detail?: FocusRect): number {
  if (asset?.kind !== '图片' || !asset.width || !asset.height || !isRead(asset)) return 0
  const height = (room.width * asset.height) / asset.width
  const seen = Math.min(bottomOf(room), floor) - room.top // the subtitles hide the rest
  const hidden = height - seen
  if (hidden <= 4 * unit) return 0
  return Math.min(hidden, Math.max(BARS * room.width, (detail?.y ?? subjectOf(asset) ?? 1) * height - seen / 2))
}
