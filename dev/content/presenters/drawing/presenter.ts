import { createCanvas } from '@napi-rs/canvas'
import { type Context, type Sheet, shadow, sheet, stamp } from './brush.ts'
import { drawEye } from './eye.ts'
import { headSheet, paintBrow, paintFace, paintNose } from './face.ts'
import { drawHand, paintHand } from './hand.ts'
import { drawMouth, type Mouth, REST } from './mouth.ts'
import { jingxing } from './people/jingxing.ts'
import { ruoxi } from './people/ruoxi.ts'
import { songnian } from './people/songnian.ts'
import { wenqing } from './people/wenqing.ts'
import type { Person } from './person.ts'

export type PresenterId = 'ruoxi' | 'jingxing' | 'wenqing' | 'songnian'
const people: Record<PresenterId, Person> = { ruoxi, jingxing, wenqing, songnian }
export const presenterIds = Object.keys(people) as PresenterId[]

const UNIT = 1.6 // pixels to a head unit in a picture 1080 wide
const HEAD = { x: 540, y: 812 } // between the eyes
const NECK = 118 // the head turns about this point below them

export type Ratio = '9:16' | '3:4' | '1:1' | '4:3' | '16:9'
/** The part of the portrait's 1080 × 1920 pixels that each picture shows; the rooms reach beyond it to both sides. */
export const frames: Record<Ratio, { x: number; y: number; width: number; height: number }> = {
  '9:16': { x: 0, y: 0, width: 1080, height: 1920 },
  '3:4': { x: 0, y: 300, width: 1080, height: 1440 },
  '1:1': { x: 0, y: 400, width: 1080, height: 1080 },
  '4:3': { x: -90, y: 387, width: 1260, height: 945 },
  '16:9': { x: -225, y: 387, width: 1680, height: 945 },
}
/** Where a pose can change the portrait: anywhere on the stage, and what moves most in small parts of it. */
const AREAS = {
  picture: { left: -500, top: 0, right: 1600, bottom: 1920 },
  stage: { left: 20, top: 440, right: 1060, bottom: 1920 },
  head: { left: 270, top: 470, right: 810, bottom: 1170 },
  face: { left: 370, top: 724, right: 710, bottom: 1114 },
  hand: { left: 20, top: 1420, right: 540, bottom: 1920 },
}
export type AreaName = keyof typeof AREAS
export const areaNames = Object.keys(AREAS) as AreaName[]

/** A part of the picture in whole even pixels. */
export interface Area {
  left: number
  top: number
  width: number
  height: number
}

/** Everything about a presenter that can move; 0 is at rest unless said otherwise. */
export interface Pose {
  breath: number // 0 to 1, as all without a range
  shoulders: number
  sway: number // pixels
  turn: number // the head: -1 to 1, as are the next two
  tilt: number
  nod: number
  blink: number
  gaze: [number, number] // -1 to 1
  brows: number // -1 to 1
  smile: number
  mouth: Mouth
  hand: number // raised
  wrist: number // -1 to 1
}

const still: Pose = {
  breath: 0,
  shoulders: 0,
  sway: 0,
  turn: 0,
  tilt: 0,
  nod: 0,
  blink: 0,
  gaze: [0, 0],
  brows: 0,
  smile: 0.5,
  mouth: REST,
  hand: 0,
  wrist: 0,
}

export interface Presenter {
  width: number
  height: number
  draw(ctx: Context, pose: Partial<Pose>): void
}

const even = (value: number) => Math.round(value / 2) * 2

export function areaIn(name: AreaName, width: number, ratio: Ratio): Area {
  const { left, top, right, bottom } = AREAS[name]
  const frame = frames[ratio]
  const zoom = width / frame.width
  const across = (x: number) => Math.min(width, Math.max(0, even((x - frame.x) * zoom)))
  const down = (y: number) => Math.min(even(frame.height * zoom), Math.max(0, even((y - frame.y) * zoom)))
  return { left: across(left), top: down(top), width: across(right) - across(left), height: down(bottom) - down(top) }
}

/** Paints everything that only moves as a whole once; `draw` then puts the pieces together. */
export function loadPresenter(id: PresenterId, width = 1080, ratio: Ratio = '9:16'): Presenter {
  const person = people[id]
  const frame = frames[ratio]
  const zoom = width / frame.width
  const height = even(frame.height * zoom)

  const room = createCanvas(width, height)
  const roomContext = room.getContext('2d')
  roomContext.scale(zoom, zoom)
  roomContext.translate(-frame.x, -frame.y)
  person.paintRoom({ ctx: roomContext, scale: zoom })

  const fine = UNIT * zoom * 1.6
  const coarse = UNIT * zoom * 1.25
  const back = person.paintBackHair && headSheet(fine)
  if (back) person.paintBackHair?.(back)
  const front = headSheet(fine)
  person.paintFrontHair(front)
  const face = paintFace(person, fine)
  shadow(face, front, person.skin.deep, { x: 2, y: 6, blur: 5, alpha: 0.5 })
  const nose = paintNose(person, fine)
  const brow = paintBrow(person, fine)
  const over = person.paintOver && headSheet(fine)
  if (over) person.paintOver?.(over)
  const body = sheet({ left: 400, top: -60, right: 400, bottom: 830 }, coarse)
  person.paintBody(body, face)
  const hand = paintHand(person, coarse)

  function draw(ctx: Context, pose: Partial<Pose>) {
    const p = { ...still, ...pose }
    ctx.drawImage(room, 0, 0)
    ctx.save()
    ctx.scale(zoom, zoom)
    ctx.translate(HEAD.x - frame.x + p.sway, HEAD.y - frame.y)
    ctx.scale(UNIT, UNIT)
    const lift = -p.breath * 1.6 - p.shoulders * 6
    /** Parts that lie further to the front move further when the head turns. */
    const inHead = (depth: number, paint: () => void) => {
      ctx.save()
      ctx.translate(p.turn * 2.5, NECK + lift * 0.8)
      ctx.rotate(p.tilt * 0.06)
      ctx.translate(p.turn * depth * 0.13, -NECK + p.nod * (4 + depth * 0.1))
      paint()
      ctx.restore()
    }
    if (back) inHead(-45, () => stamp(ctx, back))
    ctx.save()
    ctx.translate(0, 780)
    ctx.scale(1 + p.breath * 0.0016, 1 + p.breath * 0.0024)
    ctx.translate(0, -780 - p.shoulders * 6)
    stamp(ctx, body)
    ctx.restore()
    inHead(0, () => stampFace(ctx, face, p.mouth.open * 0.3))
    inHead(26, () => {
      ctx.translate(0, person.mouth.y)
      drawMouth(ctx, person, p.mouth, p.smile)
    })
    for (const side of [-1, 1]) {
      const near = 1 - side * p.turn * 0.035
      inHead(14, () => {
        ctx.translate(side * person.eye.x, person.eye.y)
        ctx.scale(side * near, 1)
        const gaze: [number, number] = [p.gaze[0] * side, p.gaze[1]]
        drawEye(ctx, person, { open: 1 - p.blink, gaze, side, squint: p.smile * 0.6 })
      })
      inHead(18, () => {
        ctx.translate(side * person.brow.x, person.brow.y - p.brows * 3.5 + p.blink * 0.9)
        ctx.scale(side * near, 1)
        stamp(ctx, brow)
      })
    }
    inHead(42, () => stamp(ctx, nose))
    if (over) inHead(24, () => stamp(ctx, over))
    inHead(8, () => stamp(ctx, front))
    drawHand(ctx, hand, p.hand, p.wrist)
    ctx.restore()
  }

  return { width, height, draw }
}

/** The face with its lower half stretched by a falling jaw. */
function stampFace(ctx: Context, face: Sheet, jaw: number) {
  if (jaw < 0.2) return stamp(ctx, face)
  const { canvas, left, top, scale, width } = face
  const seam = 62
  const row = (seam + top) * scale
  const over = row + 4 // below the other half, whose edge is soft
  ctx.drawImage(canvas, 0, 0, canvas.width, over, -left, -top, width, over / scale)
  const below = 150 - seam
  const rest = canvas.height - row
  ctx.drawImage(canvas, 0, row, canvas.width, rest, -left, seam, width, ((rest / scale) * (below + jaw)) / below)
}
