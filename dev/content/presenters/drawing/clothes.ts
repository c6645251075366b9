/*
 * Shades a torso that is already painted: `drape` lays arm edges, creases and lit folds on both
 * sides, mostly through `fold`, which blurs a tapering stroke. The strokes use the default mode of
 * `soft`, which paints just where the sheet already has colour, so the torso has to be there first
 * and its outline stays as it is. Curves are written for the right side and mirrored about x = 0.
 */
import { type Curve, mirrored, type Sheet, sided, soft, taper } from './brush.ts'
import type { Cloth } from './person.ts'

/** A soft stroke of light or shade where cloth falls. */
export const fold = (s: Sheet, curve: Curve, width: number, colour: string, blur: number, alpha: number) =>
  soft(s, taper(curve, width, 0, 1, 1), colour, blur, { alpha })

/** Arms, seams and folds on a painted torso; `x` is where the armpit lies. */
export function drape(s: Sheet, [light, , , deep]: Cloth, x: number) {
  for (const side of [-1, 1]) {
    const crease = (curve: Curve, width: number, blur: number, alpha: number, colour = deep) =>
      fold(s, mirrored(curve, side), width, colour, blur, alpha)
    // The arm against the body.
    soft(
      s,
      sided(
        `M ${x} 322 C ${x + 8} 460 ${x + 14} 640 ${x + 12} 840 L ${x + 38} 840 C ${x + 36} 640 ${x + 22} 470 ${x + 3} 322 Z`,
        side,
      ),
      deep,
      6,
      { alpha: 0.42 },
    )
    crease([x + 1, 312, x + 12, 470, x + 20, 660, x + 18, 900], 6, 1.4, 0.55)
    crease([x - 26, 222, x + 4, 246, x + 10, 300, x + 1, 352], 2.6, 0.7, 0.5)
    // Some folds on the right lie 26 units lower, so the sleeves are not mirror images: one that
    // starts at y 560 on the left starts at 586 on the right.
    const low = side < 0 ? 0 : 26
    crease([x, 328, x - 16, 362, x - 40, 398, x - 74, 420], 10, 3.5, 0.22)
    crease([x + 1, 334, x - 6, 384, x - 20, 436, x - 44, 480 + low], 11, 4, 0.2)
    crease([x + 5, 344, x + 20, 374, x + 38, 396, x + 60, 404], 9, 3, 0.24)
    crease([x + 22, 560 + low, x + 40, 582 + low, x + 56, 586 + low, x + 80, 572 + low], 10, 3.5, 0.32)
    crease([x + 22, 612 + low, x + 42, 640 + low, x + 58, 646 + low, x + 78, 640 + low], 11, 4, 0.26)
    crease([x - 22, 470, x - 52, 560, x - 58, 680, x - 44, 800], 22, 7, 0.24)
    crease([x - 34, 480, x - 66, 570, x - 74, 680, x - 62, 800], 16, 6, side < 0 ? 0.4 : 0.2, light)
    // Light comes from the left, so the left sleeve gets the stronger highlight, 0.75 against
    // 0.22.
    crease([x + 42, 254, x + 62, 330, x + 70, 420, x + 72, 530], 22, 7, side < 0 ? 0.75 : 0.22, light)
    crease(
      [x + 24, 594 + low, x + 44, 614 + low, x + 60, 618 + low, x + 80, 608 + low],
      9,
      3.5,
      side < 0 ? 0.4 : 0.16,
      light,
    )
  }
}
