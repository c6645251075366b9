/*
 * Paints the parts of a face on separate sheets: ears and skin together, the nose, and a brow.
 * Ears and skin start on two sheets of the same space and are joined at the end. Shading on the
 * skin uses a mode that keeps to paint already there, while the nose starts from an empty sheet
 * and lays its colours down plainly. Light comes from the left, so paired shadows are often
 * stronger on the right.
 */
import { Path2D } from '@napi-rs/canvas'
import { ellipse, gradient, mix, path, type Sheet, sheet, soft, stamp, strands } from './brush.ts'
import type { Person } from './person.ts'

export const headSheet = (scale: number) => sheet({ left: 138, top: 196, right: 138, bottom: 202 }, scale)
/**
 * Both sheets in paintFace come from here and so cover the same space, 240 by 306 units or 480 by
 * 612 pixels at scale 2; `stamp` then lays one exactly over the other.
 */
const faceSheet = (scale: number) => sheet({ left: 120, top: 138, right: 120, bottom: 168 }, scale)

function outline({ temple, cheek, jaw, jawY, chin, length }: Person['face']) {
  // Yields a half from cheek to chin and stops inside the last curve; the caller adds its end
  // point, `0 length`. The right half runs upwards, so its handles are written out in reverse
  // order.
  const side = (s: number) =>
    `C ${s * (cheek + 1)} 34 ${s * (jaw + 11)} ${jawY - 26} ${s * jaw} ${jawY} C ${s * (jaw - 12)} ${jawY + 26} ${s * (chin + 14)} ${length} `
  return new Path2D(`M ${-cheek} -8 ${side(-1)} 0 ${length} C ${chin + 14} ${length} ${jaw - 12} ${jawY + 26} ${jaw} ${jawY}
    C ${jaw + 11} ${jawY - 26} ${cheek + 1} 34 ${cheek} -8 C ${cheek} -60 ${temple} -130 0 -134 C ${-temple} -130 ${-cheek} -60 ${-cheek} -8 Z`)
}

function ear(s: Sheet, side: number, { skin, face }: Person) {
  // The inner edge of the ear lies 8 units inside the cheek line, where the face covers it later.
  const x = side * (face.cheek + 1)
  const d = path(
    `M ${x - side * 9} -14 C ${x + side * 6} -27 ${x + side * 17} -14 ${x + side * 13} 8 C ${x + side * 11} 24 ${x + side * 6} 42 ${x - side * 6} 40 Z`,
  )
  s.ctx.fillStyle = gradient(
    s.ctx,
    [0, -20, 0, 44],
    [mix(skin.base, skin.blush, 0.25), mix(skin.base, skin.shade, 0.55)],
  )
  s.ctx.fill(d)
  s.ctx.save()
  s.ctx.clip(d)
  soft(
    s,
    `M ${x + side * 9} -12 C ${x - side * 2} -14 ${x - side * 2} 4 ${x + side * 3} 8 C ${x + side * 6} 16 ${x - side * 1} 22 ${x - side * 2} 30`,
    skin.deep,
    1,
    { alpha: 0.45, line: 2.4 },
  )
  s.ctx.restore()
}

/** Ears, skin and all shading that does not move by itself. */
export function paintFace(person: Person, scale: number): Sheet {
  const s = faceSheet(scale)
  const { skin, face } = person
  const L = face.length
  if (!person.earsCovered) for (const side of [-1, 1]) ear(s, side, person)
  // A second sheet for the skin: on the sheet with the ears, the shadows and the blush would
  // spread onto them too.
  const f = faceSheet(scale)
  f.ctx.fillStyle = gradient(f.ctx, [-90, -60, 96, 90], [skin.light, skin.base, mix(skin.base, skin.shade, 0.42)])
  f.ctx.fill(outline(face))
  // Light falls from the left: one large soft shadow models the right side.
  soft(
    f,
    `M 130 -160 L 58 -150 C 66 -90 70 -40 76 0 C 80 34 62 60 52 92 C 44 120 26 140 8 ${L + 6} L 140 ${L + 20} Z`,
    skin.shade,
    11,
    { alpha: 0.5 },
  )
  soft(
    f,
    `M -130 30 L -94 18 C -90 60 -76 96 -52 122 C -36 138 -18 146 0 ${L - 4} L 0 ${L + 30} L -140 ${L + 30} Z`,
    skin.shade,
    8,
    { alpha: 0.34 },
  )
  soft(f, ellipse(0, L + 6, 46, 12), skin.deep, 7, { alpha: 0.26 })
  for (const side of [-1, 1]) {
    soft(f, ellipse(side * 40, -9, 27, 13), skin.shade, 6, { alpha: side < 0 ? 0.3 : 0.42 })
    soft(f, ellipse(side * 19, -3, 8, 14), skin.deep, 5, { alpha: side < 0 ? 0.14 : 0.24 })
    soft(f, ellipse(side * 54, 46, 25, 17, side * -0.3), skin.blush, 11, { alpha: person.blush })
  }
  soft(f, ellipse(-30, -70, 36, 22), skin.light, 16, { alpha: 0.7 })
  soft(f, ellipse(-54, 27, 17, 9, 0.3), skin.light, 8, { alpha: 0.75 })
  soft(f, ellipse(-6, 132, 15, 7), skin.light, 6, { alpha: 0.5 })
  soft(f, ellipse(0, 71, 5, 8), skin.shade, 3, { alpha: 0.3 })
  // Marks come after the shading and before the stamp, so a mark painted with `soft` in its
  // default mode still ends at the outline of the face.
  person.marks?.(f)
  stamp(s.ctx, f)
  return s
}

export function paintNose({ skin, nose: { width: w, tip } }: Person, scale: number): Sheet {
  const s = sheet({ left: 30, top: 30, right: 30, bottom: 72 }, scale)
  // The sheet is empty, and the default 'source-atop' would leave nothing on it.
  const on = { on: 'source-over' } as const
  soft(
    s,
    `M 6 -18 C 9 4 9 22 13 ${tip - 14} C 18 ${tip - 6} ${w + 2} ${tip + 2} ${w - 1} ${tip + 6} L 3 ${tip + 4} C 7 ${tip - 20} 3 8 4 -18 Z`,
    skin.shade,
    3.4,
    { ...on, alpha: 0.62 },
  )
  soft(s, ellipse(1, tip + 8, w * 0.86, 4), skin.deep, 2.6, { ...on, alpha: 0.42 })
  soft(s, `M -3 -14 C -4 10 -4 24 -5 ${tip - 12} L 0 ${tip - 12} C 1 20 1 6 1 -14 Z`, skin.light, 2.4, {
    ...on,
    alpha: 0.8,
  })
  soft(s, ellipse(-2.5, tip - 4, 5.5, 4.5), skin.light, 2.4, { ...on, alpha: 0.95 })
  for (const side of [-1, 1]) {
    soft(s, ellipse(side * w * 0.5, tip + 5.2, 4, 1.9, side * -0.35), mix(skin.deep, '#2a1010', 0.45), 0.7, {
      ...on,
      alpha: 0.75,
    })
    soft(
      s,
      `M ${side * (w - 3)} ${tip - 9} C ${side * (w + 2)} ${tip - 5} ${side * (w + 2)} ${tip + 3} ${side * (w - 3)} ${tip + 5}`,
      skin.deep,
      1,
      { ...on, alpha: side < 0 ? 0.32 : 0.5, line: 1.6 },
    )
  }
  return s
}

export function paintBrow({ brow }: Person, scale: number): Sheet {
  const s = sheet({ left: 40, top: 24, right: 40, bottom: 24 }, scale)
  const { width: w, thick: h, arch, colour } = brow
  const d =
    path(`M ${-w} ${2 + h * 0.35} C ${-w * 0.9} ${-h * 0.55} ${-w * 0.1} ${-arch - h * 0.5} ${w * 0.35} ${-arch - h * 0.28} C ${w * 0.7} ${-arch * 0.8} ${w * 0.92} ${-1} ${w} 3.5
    C ${w * 0.7} ${-arch * 0.35} ${w * 0.3} ${-arch + h * 0.42} ${-w * 0.1} ${-arch + h * 0.6} C ${-w * 0.5} ${-arch * 0.2 + h * 0.5} ${-w * 0.85} ${h * 0.9} ${-w} ${2 + h * 0.35} Z`)
  soft(s, d, colour, 0.9, { on: 'source-over', alpha: 0.82 })
  // The hairs go on after the brow's shape because they show just where it has paint. The fixed
  // seed gives the same 26 hairs on every run.
  strands(
    s,
    [
      [-w, h * 0.9, -w * 0.8, -h * 0.1, -w * 0.5, -arch * 0.8, -w * 0.1, -arch - h * 0.4],
      [0, -arch + h * 0.5, w * 0.4, -arch, w * 0.7, -arch * 0.6, w, 3],
    ],
    26,
    [mix(colour, '#000000', 0.35), colour],
    { width: 1.5, alpha: 0.6, seed: 5 },
  )
  return s
}
