/*
 * Paints an open hand and its sleeve once, then places them at any height. `paintHand` makes four
 * sheets, palm and sleeve and a shadow of each, and `drawHand` puts them together for the given
 * raise. They share one space with the wrist at the origin, so the palm can turn near the wrist
 * while the sleeve holds its own angle.
 */
import { Path2D } from '@napi-rs/canvas'
import { type Context, ease, ellipse, gradient, lerp, mix, path, type Sheet, sheet, soft, stamp } from './brush.ts'
import type { Cloth, Person, Skin } from './person.ts'

// The wrist is the origin, the fingers point up, the sleeve runs down out of the picture.
const SPACE = { left: 120, top: 190, right: 120, bottom: 480 }
type Point = [number, number]
/**
 * `knuckle` is the handle of a curve, so the finger bends towards it without reaching it: the
 * first one passes its middle at x -39.25, with the knuckle at -42.
 */
interface Finger {
  at: Point
  knuckle: Point
  tip: Point
  width: number
}
const FINGERS: Finger[] = [
  { at: [-33, -68], knuckle: [-42, -98], tip: [-40, -122], width: 17 },
  { at: [-13, -80], knuckle: [-19, -116], tip: [-15, -144], width: 19 },
  { at: [9, -81], knuckle: [7, -120], tip: [11, -151], width: 19.5 },
  { at: [31, -74], knuckle: [34, -110], tip: [37, -138], width: 19 },
]

function finger(s: Sheet, { at, knuckle, tip, width }: Finger, skin: Skin) {
  const { ctx } = s
  const line = new Path2D(`M ${at} Q ${knuckle} ${tip}`)
  // The darker stroke is 2.2 wider than the skin above it and leaves a rim of 1.1 on either side,
  // which sets neighbouring fingers apart.
  soft(s, line, skin.deep, 1.6, { on: 'source-over', alpha: 0.55, line: width + 2.2 })
  soft(s, line, mix(skin.base, skin.shade, 0.18), 0, { on: 'source-over', line: width })
  soft(
    s,
    `M ${at[0] - width * 0.2} ${at[1]} Q ${knuckle[0] - width * 0.2} ${knuckle[1]} ${tip[0] - width * 0.16} ${tip[1]}`,
    skin.light,
    2.6,
    { alpha: 0.75, line: width * 0.42 },
  )
  soft(s, ellipse(tip[0], tip[1] - 2, width * 0.36, width * 0.4), skin.blush, 3, { alpha: 0.4 })
  const mid = [lerp(at[0], tip[0], 0.62), lerp(at[1], tip[1], 0.62)]
  soft(
    s,
    `M ${mid[0] - width * 0.32} ${mid[1] + 1} Q ${mid[0]} ${mid[1] + 3} ${mid[0] + width * 0.32} ${mid[1]}`,
    skin.deep,
    0.7,
    { alpha: 0.36, line: 1.2 },
  )
  ctx.globalAlpha = 1
}

/** Blurred copy of a sheet in one colour: the shadow it throws on the clothes. */
function below(s: Sheet, colour: string): Sheet {
  const out = sheet(SPACE, s.scale)
  out.ctx.filter = `blur(${9 * s.scale}px)`
  stamp(out.ctx, s)
  // The blur has to be off before the fill; 'source-in' then changes the colour and keeps the
  // blurred alpha. The rectangle is larger than the space, so every pixel is recoloured.
  out.ctx.filter = 'none'
  out.ctx.globalCompositeOperation = 'source-in'
  out.ctx.fillStyle = colour
  out.ctx.fillRect(-200, -200, 500, 900)
  return out
}

export type Hand = Record<'palm' | 'arm' | 'palmShadow' | 'armShadow', Sheet>

export function paintHand({ skin, sleeve }: Person, scale: number): Hand {
  const palm = sheet(SPACE, scale)
  const arm = sheet(SPACE, scale)
  paintPalm(palm, skin)
  paintSleeve(arm, sleeve)
  return { palm, arm, palmShadow: below(palm, sleeve[3]), armShadow: below(arm, sleeve[3]) }
}

function paintPalm(s: Sheet, skin: Skin) {
  const { ctx } = s
  for (const f of FINGERS) finger(s, f, skin)
  const thumb = 'M 24 -26 C 44 -34 54 -52 58 -80'
  soft(s, thumb, skin.deep, 1.6, { on: 'source-over', alpha: 0.5, line: 25 })
  soft(s, thumb, mix(skin.base, skin.shade, 0.12), 0, { on: 'source-over', line: 22 })
  soft(s, 'M 30 -32 C 44 -40 50 -56 54 -80', skin.light, 3, { alpha: 0.7, line: 8 })
  const palm = path(
    'M -17 18 C -34 2 -46 -40 -43 -70 C -38 -84 -26 -86 -13 -88 C 0 -92 14 -92 26 -86 C 38 -84 42 -74 41 -62 C 46 -46 42 -22 28 -4 C 24 6 22 12 16 18 C 6 25 -8 25 -17 18 Z',
  )
  ctx.fillStyle = gradient(ctx, [-44, -80, 44, 10], [skin.light, skin.base, mix(skin.base, skin.shade, 0.5)])
  // Covers the roots of the fingers and of the thumb, so it has to follow them.
  ctx.fill(palm)
  ctx.save()
  ctx.clip(palm)
  soft(s, ellipse(24, -34, 20, 28, 0.5), skin.light, 7, { alpha: 0.7 })
  soft(s, ellipse(-2, -46, 17, 20), skin.shade, 9, { alpha: 0.4 })
  soft(
    s,
    'M 14 -78 C 0 -66 -2 -40 8 -12 M -42 -58 C -22 -70 4 -66 26 -78 M -40 -44 C -18 -52 8 -46 22 -60',
    skin.deep,
    1,
    { alpha: 0.2, line: 1.5 },
  )
  soft(s, ellipse(0, -84, 36, 7), skin.blush, 5, { alpha: 0.3 })
  ctx.restore()
}

function paintSleeve(s: Sheet, [light, coat, dark, deep]: Cloth) {
  const { ctx } = s
  const arm = path('M -38 6 C -20 14 20 14 38 6 C 52 90 66 220 82 470 L -92 470 C -72 220 -52 90 -38 6 Z')
  ctx.fillStyle = gradient(ctx, [-80, 60, 80, 120], [light, coat, dark])
  ctx.fill(arm)
  ctx.save()
  ctx.clip(arm)
  soft(s, 'M -42 34 C -20 44 22 44 44 34', deep, 0.8, { alpha: 0.6, line: 1.8 })
  soft(
    s,
    'M -50 110 C -20 120 10 112 30 90 M 50 160 C 30 190 0 200 -30 190 M -60 250 C -30 270 10 264 40 240',
    deep,
    6,
    { alpha: 0.42, line: 9 },
  )
  soft(s, 'M -34 40 C -44 120 -56 240 -64 420', light, 8, { alpha: 0.7, line: 12 })
  ctx.restore()
}

/** `raise` 0 leaves the hand below the picture, 1 holds it open before the chest; `wrist` turns it a little. */
export function drawHand(ctx: Context, { palm, arm, palmShadow, armShadow }: Hand, raise: number, wrist: number) {
  if (raise < 0.01) return
  const k = ease(raise)
  ctx.save()
  // At raise 0.5 the eased value is 0.5 too, and the wrist lies at x -182.5, y 776 before `wrist`
  // shifts it by up to 5 units for a full 1.
  ctx.translate(lerp(-215, -150, k), lerp(960, 592, k) + wrist * 5)
  ctx.rotate(lerp(-0.1, 0.42, k))
  const turned = (paint: () => void) => {
    ctx.save()
    ctx.translate(-3, 10)
    // The palm turns against the arm: fully raised and with `wrist` at 0, 0.42 - 0.98 gives -0.56
    // radians, a lean to the left; lowered, the two angles cancel out.
    ctx.rotate(lerp(0.1, -0.98, k) + wrist * 0.16)
    ctx.scale(0.78, 0.88)
    paint()
    ctx.restore()
  }
  ctx.globalAlpha = 0.4
  // Both shadows are drawn, shifted by 6 and 12, before either shape, so that the palm does not
  // darken its own sleeve.
  ctx.translate(6, 12)
  stamp(ctx, armShadow)
  turned(() => stamp(ctx, palmShadow))
  ctx.translate(-6, -12)
  ctx.globalAlpha = 1
  turned(() => stamp(ctx, palm))
  // The sleeve goes last, and its cuff hides the lower end of the palm.
  stamp(ctx, arm)
  ctx.restore()
}
