import type { Head } from '../../../shared/face/head.ts'
import { type Box, bottomOf, overlap, rightOf, type Size, unitOf } from './geometry.ts'

// Where texts stand in a frame: around the face of whoever speaks, or beside the round window.

export type Shape = 'upright' | 'square' | 'wide'
export type Edge = 'left' | 'right'

/** Strips run in from the edge of the picture that their place touches. */
export interface Place extends Box {
  edge: Edge
  indent?: number // of the text from that edge; the margin at the sides without one
  centred?: true // strips run through from edge to edge
}

export interface Grid {
  frame: Size
  unit: number
  shape: Shape
  side: number // the margin at the sides
  floor: number // below it only subtitles are read
  head: Box // as the talk's own picture has it
  fills: Filling
  face: Box // as it is seen while the talk fills the frame
  mayComeNearer: boolean // without the mouth behind the subtitles
  heading?: Place // over the talk, clear of the face; a very large one leaves no room for it
  words: Place
  lead: Place // of a heading that has nothing below it yet
  cover: Place // of the very first title, which stays whole in covers and in a profile's grid
  opening?: Opening // instead, where the head would leave that title small
  around?: Box // a face too near for any text in a square picture never fills it: this window takes the frame's place
  window: Box // round
  beside?: Box // the same as large as a wide picture has room for, beside what is said
  title: Box // of a stage that the window stands on
  body: Box
}

/** The first picture where a head takes the room of the title: the talk in a large round window, all texts above it. */
type Opening = Pick<Grid, 'words' | 'lead' | 'cover' | 'window'> & { heading: undefined }

const USUAL: Record<Shape, Head> = {
  upright: { x: 0.5, y: 0.41, width: 0.36, height: 0.3 },
  square: { x: 0.5, y: 0.34, width: 0.34, height: 0.46 },
  wide: { x: 0.5, y: 0.33, width: 0.16, height: 0.4 },
}

/** Now and then the picture comes so much nearer to the face. Its sides stay whole numbers of pixels. */
export const NEARER = 1.1

/** So much of a head is hair and air, over which a strip may lie. */
export const HAIR = 0.12

const shapeOf = ({ width, height }: Size): Shape =>
  height > 1.2 * width ? 'upright' : width > 1.2 * height ? 'wide' : 'square'

/** What the subtitles at the usual place leave free: all above `top`, and all beyond `right`. */
export interface Foot {
  top: number
  right: number
}

/** A presenter who may leave needn't fill the frame. */
export function gridOf(frame: Size, foot: Foot, face?: Head, mayLeave = false): Grid {
  const { width, height } = frame
  const subtitles = foot.top
  const unit = unitOf(frame)
  const shape = shapeOf(frame)
  const side = 6 * unit
  const floor = Math.min((shape === 'upright' ? 0.83 : 0.812) * height, subtitles - unit)
  const own = headBox(face ?? USUAL[shape], frame)
  const fills = toTheSide(own, frame) ?? fillingOf(own, frame, subtitles)
  const head = seenAt(own, fills)
  const wide = shape === 'wide'
  const places = wide ? beside(head, frame, unit) : aboveAndBelow(head, frame, unit, floor)
  const from = (wide ? 0.24 : 0.2) * height
  const cover = coverPlace(places.lead ?? places.words, frame, unit)
  const isTooNear = mayLeave && shape === 'square' && bottomOf(head) > subtitles
  return {
    frame,
    unit,
    shape,
    side,
    floor,
    head: own,
    fills,
    face: head,
    mayComeNearer:
      !isTooNear && mouthOf(head) + (NEARER - 1) * (mouthOf(head) - (head.top + head.height / 2)) < subtitles,
    lead: places.words,
    ...places,
    ...(isTooNear ? inWindow(frame, unit, subtitles) : firstTitle(cover, head, frame, unit, subtitles)),
    window: roundWindow(frame, foot),
    ...(wide && { beside: windowBeside(frame, from, floor) }),
    title: { left: side, top: (wide ? 0.06 : 0.05) * height, width: width - 2 * side, height: 0.14 * height },
    body: { left: 0, top: from, width, height: floor - from },
  }
}

/** How the talk's picture fills the frame: where its corner lies, and how much larger it is. */
export interface Filling {
  x: number
  y: number
  scale: number
}

const MOUTH = 0.135 // of a head's height lies below the mouth
const mouthOf = (head: Box): number => bottomOf(head) - MOUTH * head.height

const NEAREST = 1.35
const SIDE = 0.72 // of the width

/** In a wide picture who speaks comes nearer and to the side, with all texts beside them; nothing where there is no room. */
function toTheSide(head: Box, frame: Size): Filling | undefined {
  if (shapeOf(frame) !== 'wide') return undefined
  const { width, height } = frame
  const within = (from: number, size: number) => 2 * Math.round(Math.max(size * (1 - NEAREST), Math.min(0, from)) / 2)
  const x = within(SIDE * width - NEAREST * (head.left + head.width / 2), width)
  const fills = { x, y: within(0.14 * height - NEAREST * head.top, height), scale: NEAREST }
  const face = seenAt(head, fills)
  const isWhole = bottomOf(face) < 0.75 * height && rightOf(face) < 0.97 * width
  return isWhole && face.left > 0.48 * width ? fills : undefined
}

/** Subtitles would lie on a mouth that is low in the picture: it comes nearer, and so higher. */
function fillingOf(head: Box, { width, height }: Size, subtitles: number): Filling {
  const mouth = mouthOf(head)
  const middle = Math.max(0, Math.min(width, head.left + head.width / 2))
  const ways = [1, 1.1, 1.2, 1.3].map(scale => {
    return { x: 2 * Math.round((middle * (1 - scale)) / 2), y: 2 * Math.round((height * (1 - scale)) / 2), scale }
  })
  const clear = ways.find(({ y, scale }) => y + scale * mouth < subtitles)
  // A head is told as large as it gets when it moves: most of the time the nearest way is enough.
  return clear ?? (mouth < 0.95 * height ? ways.at(-1)! : ways[0]!)
}

const seenAt = ({ left, top, width, height }: Box, { x, y, scale }: Filling): Box => ({
  left: x + scale * left,
  top: y + scale * top,
  width: scale * width,
  height: scale * height,
})

function headBox({ x, y, width, height }: Head, frame: Size): Box {
  const [across, down] = [width * frame.width, height * frame.height]
  return { left: x * frame.width - across / 2, top: y * frame.height - down / 2, width: across, height: down }
}

/** The face when the picture has come nearer, with a little air. */
function kept({ left, top, width, height }: Box, unit: number): Box {
  const more = (NEARER - 1) / 2
  return {
    left: left - more * width - unit,
    top: top - more * height - unit,
    width: width * NEARER + 2 * unit,
    height: height * NEARER + 2 * unit,
  }
}

const withoutHair = (head: Box): Box => ({
  ...head,
  top: head.top + HAIR * head.height,
  height: (1 - HAIR) * head.height,
})

type Places = Pick<Grid, 'heading' | 'words'> & Partial<Pick<Grid, 'lead'>>

const FOREHEAD = 0.3 // of a head's height, above the brows
const NEAR = 36 // hundredths of the shorter side: what strips take of a forehead
const SMALLEST = 6 // hundredths of the shorter side: lower strips can't be read

/** Of the width, beside who sits at the edge of the picture: there is more room than below the face. */
const BESIDE = 0.55

/** Down to here are faces, and what other pictures show, unless the frame is wide; in fractions of its height. */
export const subjectEnds = (shape: Shape): number => (shape === 'upright' ? 0.585 : 0.62)

function aboveAndBelow(head: Box, frame: Size, unit: number, floor: number): Places {
  const { width, height } = frame
  const face = kept(head, unit)
  const upright = shapeOf(frame) === 'upright'
  const subject = subjectEnds(shapeOf(frame)) * height
  const across = Math.max(face.left, width - rightOf(face))
  if (across >= BESIDE * width) {
    const edge: Edge = face.left === across ? 'left' : 'right'
    const column = { edge, left: edge === 'left' ? 0 : width - across, width: across }
    const from = (upright ? 0.18 : 0.2) * height
    const to = upright ? Math.max(subject, Math.min(bottomOf(face), floor)) : floor - 0.5 * unit
    return {
      heading: { ...column, top: 0.045 * height, height: 0.12 * height },
      words: { ...column, top: from, height: to - from },
    }
  }
  const place = (top: number, bottom: number): Place => ({
    edge: 'left',
    left: 0,
    width: width - 6 * unit,
    top,
    height: bottom - top,
  })
  const highest = (upright ? 0.045 : 0.035) * height
  const lowest = floor - 0.5 * unit
  const chin = Math.max(subject, Math.min(bottomOf(face), 0.95 * height))
  const above = face.top + HAIR * face.height - highest
  const below = lowest - chin
  const usual = Math.min(above, (upright ? 0.115 : 0.09) * height)
  if (below >= 12 * unit && usual >= 5 * unit)
    return { heading: place(highest, highest + usual), words: place(chin, lowest) }
  // A low or very large face leaves room on one side only: both stand there. Near the camera that is the forehead.
  const forehead = head.top + FOREHEAD * head.height - highest
  const under = below >= Math.max(above, Math.min(forehead, NEAR * unit))
  const room = Math.max(12 * unit, under ? below : Math.max(above, Math.min(forehead, NEAR * unit)))
  const from = under ? lowest - room : highest
  if (0.28 * room < SMALLEST * unit) return { words: place(from, from + room) }
  const lead = place(from, from + room)
  return { heading: place(from, from + 0.28 * room), words: place(from + 0.3 * room, from + room), lead }
}

function beside(head: Box, { width, height }: Size, unit: number): Places {
  const face = kept(head, unit)
  const [left, right] = [face.left, width - rightOf(face)]
  const edge: Edge = left >= Math.min(right, 0.28 * width) ? 'left' : 'right'
  const across = Math.max(0.16 * width, Math.min(0.56 * width, edge === 'left' ? left : right))
  const place = (top: number, bottom: number): Place => ({
    edge,
    left: edge === 'left' ? 0 : width - across,
    width: across,
    top: top * height,
    height: (bottom - top) * height,
  })
  return { heading: place(0.06, 0.2), words: place(0.23, 0.79) }
}

/** Covers are cut from the middle: four to three of a wide picture, three to four of any other. */
function inCovers(frame: Size): Box {
  const { width, height } = frame
  const ratio = shapeOf(frame) === 'wide' ? 4 / 3 : 3 / 4
  const [across, down] = [Math.min(width, ratio * height), Math.min(height, width / ratio)]
  return { left: (width - across) / 2, top: (height - down) / 2, width: across, height: down }
}

/** Where texts stand beside or below the face, a title is whole in covers, too. */
function coverPlace(words: Place, frame: Size, unit: number): Place {
  const { left, top: highest } = inCovers(frame)
  const top = Math.max(words.top, highest + unit)
  const place = { ...words, top, height: bottomOf(words) - top }
  if (!left) return place
  const indent = left + 4 * unit
  return words.width < 0.8 * frame.width
    ? { ...place, indent }
    : { ...place, edge: 'left', indent, left: 0, width: frame.width - indent }
}

// Hundredths of the shorter side: in a lower or narrower place the first title would be small.
const LOWEST = 28
const NARROWEST = 50

/** It stands above a face, never over it. */
function firstTitle(
  cover: Place,
  head: Box,
  frame: Size,
  unit: number,
  subtitles: number,
): Pick<Grid, 'cover' | 'opening'> {
  const face = withoutHair(head)
  const height = overlap(cover, face) ? face.top - cover.top : cover.height
  const isLow = height < Math.max(LOWEST * unit, frame.height / 6)
  const isNarrow = cover.width - (cover.indent ?? 0) < NARROWEST * unit
  return isLow || isNarrow ? { cover, opening: windowed(frame, unit, subtitles) } : { cover: { ...cover, height } }
}

function inWindow(frame: Size, unit: number, subtitles: number): Omit<Opening, 'window'> & Pick<Grid, 'around'> {
  const { window, ...places } = windowed(frame, unit, subtitles)
  return { ...places, around: window }
}

function windowed(frame: Size, unit: number, subtitles: number): Opening {
  const { width, height } = frame
  const size = Math.min(0.7 * width, 0.36 * height)
  const top = subtitles - size - 1.5 * unit
  const shown = inCovers(frame)
  const from = Math.max(0.035 * height, shown.top + unit)
  const indent = shown.left + 4 * unit
  const place = { left: 0, width: width - indent, top: from, height: top - 2.5 * unit - from }
  const title: Place = { edge: 'left', indent, centred: true, ...place }
  const words = { ...title, indent: 6 * unit, width: width - 6 * unit } // no cover shows what comes after the title
  return {
    heading: undefined,
    words,
    lead: title,
    cover: title,
    window: { left: (width - size) / 2, top, width: size, height: size },
  }
}

/**
 * Where no subtitle is read, the large texts of a square picture stand below the face and reach its foot. That of an
 * upright one is covered by players, and a wide one has them beside the face.
 */
export function toFoot(place: Place, { frame, shape, side, unit, face, around }: Grid): Place {
  const top = bottomOf(kept(face, unit))
  const height = frame.height - side - top
  const least = overlap(place, withoutHair(face)) ? 0.5 * LOWEST * unit : place.height
  if (shape !== 'square' || around || height < least) return place
  return { edge: 'left', left: 0, width: frame.width - side, top, height }
}

const WINDOW_TOP = 0.67 // of the height: artwork leaves it room from there on
const WINDOW_WIDTH = 0.22 // phones show all films equally wide

/** The presenter's round window stands above the subtitles, or in the corner beside them where it is larger there. */
function roundWindow({ width, height }: Size, { top: subtitles, right }: Foot): Box {
  const usual = Math.min(WINDOW_WIDTH * width, 0.16 * height)
  const room = subtitles - 0.675 * height
  const above = room < 0.7 * usual ? usual : Math.min(usual, room)
  const edge = 0.94 * width
  const beside = Math.min(WINDOW_WIDTH * width, (0.94 - WINDOW_TOP) * height, edge - right - 0.03 * height)
  const size = Math.max(above, beside)
  const highest = WINDOW_TOP * height
  const top = beside > above ? highest : Math.max(0.04 * height, Math.min(highest, subtitles - 0.025 * height - size))
  return { left: edge - size, top, width: size, height: size }
}

/** In a wide picture the usual window would be lost: who speaks stands as large as the rows beside them are high. */
function windowBeside({ width }: Size, from: number, floor: number): Box {
  const size = 0.9 * (floor - from)
  return { left: 0.97 * width - size, top: (from + floor - size) / 2, width: size, height: size }
}

/** What the round window leaves of a box: the part beside it and the part above it, which in a wide picture is only an edge. */
export function clearOfWindow(box: Box, { window, unit, shape }: Grid): Box[] {
  const gap = 4 * unit
  const touches =
    bottomOf(box) > window.top - gap &&
    box.top < bottomOf(window) + gap &&
    rightOf(box) > window.left - gap &&
    box.left < rightOf(window) + gap
  if (!touches) return [box]
  const beside = { ...box, width: window.left - 7 * unit - box.left }
  const above = { ...box, height: window.top - gap - box.top }
  const isEdge = shape === 'wide' && above.height < 0.5 * box.height && beside.width > 0.5 * box.width
  return (isEdge ? [beside] : [above, beside]).filter(({ width, height }) => width > 8 * unit && height > 4 * unit)
}
