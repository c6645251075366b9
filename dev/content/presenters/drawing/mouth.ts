/*
 * Draws a mouth from a few numbers, so that it can pass smoothly from one shape to the next. The
 * numbers and the smile first become corners, lip heights and the two edges of the opening, and
 * the paths are built from these. Painting goes from back to front: shade under the lip, inside of
 * the mouth with tongue and teeth, upper lip, lower lip, the line between them, corners. Alpha is
 * 1 again at the end, while fill and line styles stay changed.
 */
import { Path2D } from '@napi-rs/canvas'
import { type Context, ellipse, glow, gradient, lerp, mix } from './brush.ts'
import type { Person } from './person.ts'

/** Opening in head units; the others are shares. Every number may lie between those of two shapes. */
export interface Mouth {
  open: number
  /**
   * A factor on the width, so its neutral value is 1; at 0 the mouth would shrink to nothing.
   */
  wide: number
  round: number
  teeth: number
  tongue: number
  press: number
  tuck: number
}

export const REST: Mouth = { open: 0, wide: 1, round: 0, teeth: 0, tongue: 0, press: 0, tuck: 0 }

/** The mouth around its own middle. */
export function drawMouth(ctx: Context, { mouth, skin }: Person, m: Mouth, smile: number) {
  const { width, upper, lower, colour } = mouth
  const inside = '#4b1a1d'
  // `width` reaches from the middle to a corner; a full smile adds a tenth.
  const half = width * m.wide * (1 + smile * 0.1)
  const gap = m.open
  const corner = -smile * 5.2 + gap * 0.2
  const pout = 1 + m.round * 0.28
  // Lips thin out as the mouth opens: at a gap of 20 the upper keeps 0.88 of its height and the
  // lower 0.84.
  const upperLip = upper * pout * (1 - m.press * 0.42) * (1 - gap * 0.006)
  const lowerLip = lower * pout * (1 - m.press * 0.4) * (1 - m.tuck * 0.62) * (1 - gap * 0.008)
  // The lower edge takes the larger part of the opening, as a jaw does: open 10 without a smile
  // puts the top at -2.4 and the bottom at 8.
  const top = -gap * 0.3 + 0.6 + smile * 1.6
  const bottom = gap * 0.74 + 0.6 + smile * 1.6
  const k = lerp(0.62, 0.86, m.round)
  const fat = lerp(0.78, 1.1, m.round)
  const full = lerp(0.42, 0.66, m.round)
  // Runs from left to right and `innerLow` back again, so the two joined make a closed outline.
  const innerTop = `C ${-half * k} ${lerp(corner, top, 0.86)} ${-half * 0.2} ${top - 0.7} 0 ${top + 0.7} C ${half * 0.2} ${top - 0.7} ${half * k} ${lerp(corner, top, 0.86)} ${half} ${corner}`
  const innerLow = `C ${half * k} ${lerp(corner, bottom, 0.96)} ${half * 0.26} ${bottom + 0.3} 0 ${bottom + 0.3} C ${-half * 0.26} ${bottom + 0.3} ${-half * k} ${lerp(corner, bottom, 0.96)} ${-half} ${corner}`
  ctx.fillStyle = glow(ctx, 0, bottom + lowerLip + 5, half * 0.8, ['rgba(120,60,45,0.30)', 'rgba(120,60,45,0)'])
  ctx.save()
  // Squashes the round glow to a flat ellipse about its own centre; the second translate keeps
  // that centre in place.
  ctx.translate(0, bottom + lowerLip + 5)
  ctx.scale(1, 0.34)
  ctx.translate(0, -(bottom + lowerLip + 5))
  ctx.fillRect(-half, bottom + lowerLip + 5 - half, half * 2, half * 2)
  ctx.restore()
  if (gap > 0.6) {
    const hole = new Path2D(`M ${-half} ${corner} ${innerTop} ${innerLow} Z`)
    ctx.save()
    ctx.clip(hole)
    ctx.fillStyle = gradient(ctx, [0, top, 0, bottom], [mix(inside, '#000000', 0.35), inside])
    ctx.fillRect(-half, top - 4, half * 2, bottom - top + 8)
    if (m.tongue > 0.02) {
      // A tongue of 0 would lie 2 units below the opening, and 1 brings it 62 percent of the way
      // from the lower edge to the upper.
      const tip = lerp(bottom + 2, lerp(bottom, top, 0.62), m.tongue)
      ctx.fillStyle = gradient(ctx, [0, tip, 0, bottom + 4], ['#cf7a72', '#a84f4d'])
      ctx.fill(ellipse(0, tip + 11, half * 0.62, 11))
    }
    if (m.teeth > 0.02) {
      const low = top + 1 + m.teeth * 6.4
      ctx.fillStyle = gradient(
        ctx,
        [-half * 0.8, 0, half * 0.8, 0],
        ['#b9a79b', '#f3ebe2', '#f7f1ea', '#eadfd4', '#a8958a'],
      )
      ctx.fill(
        new Path2D(
          `M ${-half} ${top - 5} L ${half} ${top - 5} L ${half * 0.8} ${low - 1.6} C ${half * 0.4} ${low + 0.8} ${-half * 0.4} ${low + 0.8} ${-half * 0.8} ${low - 1.6} Z`,
        ),
      )
      ctx.fillStyle = 'rgba(60,20,20,0.28)'
      ctx.fillRect(-half, top - 5, half * 2, 6.4)
    }
    ctx.restore()
  }
  // The lip reaches a little into the opening, at the middle to `top + 1.3` where the hole ends at
  // `top + 0.7`, so no gap shows along the clipped edge.
  const upperShape =
    new Path2D(`M ${-half - 0.8} ${corner} C ${-half * 0.66} ${lerp(corner, top, 0.7) - upperLip * 0.62} ${-half * 0.34} ${top - upperLip * 1.12} ${-half * 0.17} ${top - upperLip} C ${-half * 0.08} ${top - upperLip * 0.94} ${-half * 0.05} ${top - upperLip * 0.78} 0 ${top - upperLip * 0.78}
    C ${half * 0.05} ${top - upperLip * 0.78} ${half * 0.08} ${top - upperLip * 0.94} ${half * 0.17} ${top - upperLip} C ${half * 0.34} ${top - upperLip * 1.12} ${half * 0.66} ${lerp(corner, top, 0.7) - upperLip * 0.62} ${half + 0.8} ${corner}
    C ${half * k} ${lerp(corner, top, 0.86) + 0.5} ${half * 0.2} ${top} 0 ${top + 1.3} C ${-half * 0.2} ${top} ${-half * k} ${lerp(corner, top, 0.86) + 0.5} ${-half - 0.8} ${corner} Z`)
  ctx.fillStyle = gradient(
    ctx,
    [0, top - upperLip, 0, top + 1],
    [mix(colour, skin.base, 0.3), mix(colour, '#4a1418', 0.3)],
  )
  ctx.fill(upperShape)
  const lowerShape =
    new Path2D(`M ${half + 0.4} ${corner} C ${half * fat} ${lerp(corner, bottom, 0.9) + lowerLip * 0.72} ${half * full} ${bottom + lowerLip * 1.04} 0 ${bottom + lowerLip} C ${-half * full} ${bottom + lowerLip * 1.04} ${-half * fat} ${lerp(corner, bottom, 0.9) + lowerLip * 0.72} ${-half - 0.4} ${corner}
    C ${-half * k} ${lerp(corner, bottom, 0.96) - 0.4} ${-half * 0.26} ${bottom - 0.4} 0 ${bottom - 0.4} C ${half * 0.26} ${bottom - 0.4} ${half * k} ${lerp(corner, bottom, 0.96) - 0.4} ${half + 0.4} ${corner} Z`)
  ctx.fillStyle = gradient(
    ctx,
    [0, bottom, 0, bottom + lowerLip],
    [mix(colour, '#5a1a1c', 0.12), mix(colour, skin.light, 0.24), mix(colour, skin.shade, 0.3)],
  )
  ctx.fill(lowerShape)
  ctx.fillStyle = glow(ctx, -half * 0.2, bottom + lowerLip * 0.42, half * 0.42, [
    'rgba(255,255,255,0.34)',
    'rgba(255,255,255,0)',
  ])
  ctx.save()
  ctx.clip(lowerShape)
  ctx.fillRect(-half, bottom - 2, half * 2, lowerLip + 4)
  ctx.restore()
  if (gap < 3) {
    ctx.strokeStyle = mix(colour, '#3a0f12', 0.72)
    // The line between the lips fades as they part: alpha 0.85 at gap 0, 0.425 at 1.5, none from 3
    // on.
    ctx.globalAlpha = 0.85 * (1 - gap / 3)
    ctx.lineWidth = 1.35
    ctx.stroke(
      new Path2D(
        `M ${-half} ${corner} C ${-half * k} ${lerp(corner, top, 0.86) + 0.5} ${-half * 0.2} ${top - 0.2} 0 ${top + 1} C ${half * 0.2} ${top - 0.2} ${half * k} ${lerp(corner, top, 0.86) + 0.5} ${half} ${corner}`,
      ),
    )
    ctx.globalAlpha = 1
  }
  ctx.fillStyle = skin.deep
  ctx.globalAlpha = 0.32
  for (const side of [-1, 1]) ctx.fill(ellipse(side * (half + 0.8), corner + 0.3, 1.9, 1.4))
  ctx.globalAlpha = 1
}
