/*
 * Builds an eye around its own origin from two lid curves, the upper one moving with how far the
 * eye is open. The skin of the lowered lid comes first, then the eyeball clipped to the gap
 * between the lids, then lashes and crease over its edges. Styles set on the shared context stay
 * changed afterwards; alpha goes back to 1 at the end.
 */
import { Path2D } from '@napi-rs/canvas'
import { type Context, clamp, ellipse, glow, gradient, lerp, mix } from './brush.ts'
import type { Person } from './person.ts'

/**
 * `open` goes from 0, shut, to 1 and is clamped. A positive gaze x turns the iris to the outer
 * corner and a positive y turns it down, by 5 and 3 units for a full 1.
 */
interface Look {
  open: number
  gaze: [number, number]
  side: number
  squint: number
}

/** One eye, drawn for the right side of the picture; the caller mirrors it for the left. */
export function drawEye(ctx: Context, { eye, skin }: Person, { open, gaze: [gx, gy], side, squint }: Look) {
  const { width: w, up, down, tilt, iris, radius, crease } = eye
  const white = '#f3ebe4'
  const o = clamp(open)
  const shut = 1 - o
  const lash = eye.lash * (1.35 - 0.35 * o)
  const dn = down * (1 - squint * 0.35)
  // The handles of the upper lid sink from above the eye to below the corners, so a shut eye ends
  // as a line bowed downwards. The pairs turn into `x,y` when they are put into the path text.
  const c1 = [-w * 0.62, lerp(-up * 1.02, dn * 1.2, shut)]
  const c2 = [w * 0.34, lerp(-up * 1.42, dn * 1.3, shut)]
  const inner = [-w, 3]
  const outer = [w, -tilt + shut * 1.5]
  const lower = `C ${w * 0.6} ${dn * 1.05} ${-w * 0.3} ${dn * 1.3} ${inner}`
  const upper = `M ${inner} C ${c1} ${c2} ${outer}`
  const ball = new Path2D(`${upper} ${lower} Z`)
  // The lid's skin.
  if (shut > 0.02) {
    ctx.fillStyle = mix(skin.base, skin.shade, 0.35)
    // At open 0.5 the lid has alpha 0.8; from open 0.375 down it is opaque.
    ctx.globalAlpha = clamp(shut * 1.6)
    ctx.fill(
      new Path2D(
        `M ${inner} C ${-w * 0.62} ${-up * 1.02} ${w * 0.34} ${-up * 1.42} ${w} ${-tilt} L ${outer} C ${c2} ${c1} ${inner} Z`,
      ),
    )
    ctx.globalAlpha = 1
  }
  if (o > 0.04) {
    ctx.save()
    ctx.clip(ball)
    ctx.fillStyle = gradient(ctx, [0, -up, 0, down], [mix(white, skin.shade, 0.45), white, mix(white, skin.base, 0.25)])
    ctx.fillRect(-w - 2, -up - 6, w * 2 + 4, up + down + 14)
    const x = gx * 5 - side * 0.2
    const y = -2.6 + gy * 3
    ctx.fillStyle = glow(ctx, x, y + 3, radius * 1.15, [mix(iris, '#c98a52', 0.5), iris, mix(iris, '#000000', 0.55)])
    ctx.fill(ellipse(x, y, radius))
    ctx.fillStyle = '#140b09'
    ctx.fill(ellipse(x, y, radius * 0.46))
    ctx.fillStyle = gradient(ctx, [0, -up - 1, 0, 0], ['rgba(50,24,20,0.62)', 'rgba(50,24,20,0)'])
    ctx.fillRect(-w - 2, -up - 6, w * 2 + 4, up + 8)
    // The glints come after the lid's shade so that it does not dull them.
    ctx.fillStyle = 'rgba(255,255,255,0.95)'
    ctx.fill(ellipse(x - 3.6, y - 3.6, 2.5))
    ctx.fillStyle = 'rgba(255,255,255,0.4)'
    ctx.fill(ellipse(x + 3.4, y + 4.2, 1.6))
    ctx.restore()
    ctx.fillStyle = mix(skin.blush, '#d98a7c', 0.4)
    ctx.globalAlpha = 0.75 * o
    ctx.fill(ellipse(-w + 2.2, 2.6, 2.3, 1.6))
    ctx.globalAlpha = 1
  }
  // The lash line hugs the lid and ends in a small wing.
  ctx.fillStyle = eye.lashColour ?? '#2a1712'
  const wing = [w + lash * 0.95, outer[1] - lash * 0.5]
  ctx.fill(
    new Path2D(
      `M ${inner} C ${c1[0]} ${c1[1] - lash * 0.8} ${c2[0]} ${c2[1] - lash * 1.25} ${wing} C ${w} ${outer[1] + 0.9} ${w * 0.92} ${outer[1] + 0.6} ${outer} C ${c2} ${c1} ${inner} Z`,
    ),
  )
  ctx.lineCap = 'round'
  ctx.strokeStyle = skin.deep
  ctx.globalAlpha = 0.5
  ctx.lineWidth = 0.9
  ctx.stroke(new Path2D(`M ${w - 2} ${-tilt + 2.4} C ${w * 0.6} ${dn * 1.08} ${-w * 0.3} ${dn * 1.32} ${-w + 6} 5.2`))
  if (crease) {
    // As the eye shuts, the crease comes down with the lid and its distance from it halves. A
    // crease of 0 draws none.
    const up2 = crease * (1 - shut * 0.5)
    ctx.globalAlpha = 0.62
    ctx.lineWidth = 1.25
    ctx.stroke(
      new Path2D(
        `M ${-w + 3} ${-1 - up2 * 0.5} C ${c1[0] * 0.9} ${lerp(-up * 1.02, -1, shut) - up2} ${c2[0]} ${lerp(-up * 1.42, -1.5, shut) - up2} ${w + 2.5} ${-tilt - up2 * 0.62}`,
      ),
    )
  }
  ctx.globalAlpha = 1
}
