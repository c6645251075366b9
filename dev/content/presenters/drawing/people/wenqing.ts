/*
 * Describes a presenter with a short bob and spectacles as proportions, colours and canvas paint
 * methods. The hair is painted in two parts, one for behind the head and one for in front, and the
 * spectacles have a method of their own, fitted to the eye positions. Face, hair and body share
 * coordinates centred on the face, while the room uses larger ones. Shapes are painted from back
 * to front, and each clip is restored in the method that sets it. Colours taken from the record
 * are read through this.
 */
import { ellipse, glow, gradient, mix, path, shadow, sided, soft, strands } from '../brush.ts'
import { drape } from '../clothes.ts'
import type { Person } from '../person.ts'
import { books } from '../room.ts'

/**
 * Silver is by far the lightest tone and is kept for strands and a highlight, which suggests
 * greying without changing the base colour.
 */
const HAIR = { deep: '#231a1a', dark: '#3a2d2b', base: '#574540', light: '#8b7469', silver: '#c9bdb4' }

/**
 * The eye position matters beyond the eyes: the lenses in paintOver are centred on a literal 41
 * that matches eye.x here, so both need the same change. Sleeve must stay ordered from lightest to
 * darkest, as paintBody unpacks it by position.
 */
export const wenqing: Person = {
  skin: { light: '#f9decb', base: '#edc3a4', shade: '#cd9878', deep: '#965c46', blush: '#e18a78' },
  face: { temple: 91, cheek: 94, jaw: 76, jawY: 95, chin: 25, length: 146 },
  blush: 0.3,
  eye: { x: 41, y: 2, width: 23, up: 12.2, down: 7, tilt: 1.4, radius: 11.4, lash: 2.5, crease: 4.2, iris: '#3f281c' },
  brow: { x: 43, y: -27, width: 26, thick: 5.4, arch: 4.4, colour: '#5b4740' },
  nose: { width: 15.5, tip: 49 },
  mouth: { y: 85, width: 28, upper: 5.4, lower: 8.4, colour: '#b9524c' },
  sleeve: ['#d98a70', '#c06a52', '#94483a', '#5a241d'],
  earsCovered: true,

  // Adds three light lines per side: beside the mouth, under the eye and at its outer corner. The
  // one under the eye uses the milder shade tone, so it can be more opaque without looking harsh.
  marks(f) {
    const { skin } = this
    for (const side of [-1, 1]) {
      soft(f, sided('M 22 57 C 31 64 36 71 37 79', side), skin.deep, 1.8, { alpha: 0.24, line: 1.8 })
      soft(f, sided('M 26 18 C 36 23 48 23 58 17', side), skin.shade, 1.6, { alpha: 0.6, line: 2 })
      soft(f, sided('M 68 -3 L 76 -7 M 69 1 L 78 2', side), skin.deep, 0.9, { alpha: 0.26, line: 1.1 })
    }
  },

  paintRoom(s) {
    const { ctx } = s
    ctx.fillStyle = gradient(ctx, [0, 0, 300, 1920], ['#ecd3bd', '#e0bda0', '#c79878'])
    ctx.fillRect(-500, -50, 2100, 2050)
    ctx.fillStyle = glow(ctx, 260, 500, 900, ['rgba(255,240,222,0.8)', 'rgba(255,240,222,0)'])
    ctx.fillRect(-500, -50, 2100, 2050)
    // An arched niche with books and a bowl.
    soft(s, 'M 838 1240 L 838 700 C 838 540 960 460 1090 460 C 1220 460 1342 540 1342 700 L 1342 1240 Z', '#b97f5f', 8)
    // The inner arch is inset by 24 on the left and 26 at the top but shares the right edge at x =
    // 1342. The darker strip left over looks like the thickness of the wall, seen from one side.
    soft(s, 'M 862 1240 L 862 712 C 862 566 972 486 1090 486 C 1220 486 1342 566 1342 700 L 1342 1240 Z', '#cf9a79', 9)
    soft(
      s,
      'M 850 1000 L 1342 1000 L 1342 1020 L 850 1020 Z M 850 1232 L 1342 1232 L 1342 1256 L 850 1256 Z',
      '#8f5d43',
      6,
    )
    // The 1232 is the top edge of the lower board drawn just before, and the bowl's base at y =
    // 1000 matches the upper one.
    books(s, 884, 1232, 5, [
      [24, 150, '#7c3f33'],
      [30, 170, '#f1e3d0'],
      [22, 140, '#566b66'],
      [28, 160, '#d8a24e'],
      [26, 152, '#9d5a45'],
      [20, 168, '#e9d5bd'],
      [30, 146, '#6e8079'],
    ])
    soft(s, 'M 912 920 C 916 980 950 1000 984 1000 C 1018 1000 1052 980 1056 920 Z', '#f5ece0', 7)
    soft(s, ellipse(956, 912, 26, 24), '#dd8d3e', 7)
    soft(s, ellipse(1006, 908, 27, 25), '#e39b4b', 7)
    // A paper lamp and the edge of a curtain.
    soft(s, 'M 96 -60 L 96 300', '#8d6a52', 3, { line: 4 })
    // The lamp reaches up to 420 - 128 = 292, so it covers the last stretch of the cord, which
    // ends at 300.
    soft(s, ellipse(96, 420, 150, 128), '#fff3e0', 10, { alpha: 0.95 })
    // Ribs sit 35 apart. Control points 16 lower than the ends make each one sag by 12 in the
    // middle, giving the paper a rounded look.
    for (const y of [330, 365, 400, 435, 470, 505])
      soft(s, `M -50 ${y} C 20 ${y + 16} 170 ${y + 16} 242 ${y}`, '#e2c5a6', 3, { alpha: 0.5, line: 3 })
    soft(s, 'M -500 1420 L 1700 1420 L 1700 2000 L -500 2000 Z', '#a87455', 60, { alpha: 0.4 })
  },

  // A plain gradient shape without strands. Its darkest tone fills the middle and right, so it
  // recedes behind the face and neck.
  paintBackHair(s) {
    const { ctx } = s
    ctx.fillStyle = gradient(ctx, [-120, 0, 120, 0], [HAIR.dark, HAIR.deep, HAIR.deep])
    ctx.fill(
      path(
        'M 0 -154 C -76 -156 -112 -104 -114 -46 C -118 0 -126 44 -116 84 C -108 112 -86 118 -64 112 L 64 112 C 90 118 110 110 117 84 C 126 44 118 0 114 -46 C 112 -104 76 -156 0 -154 Z',
      ),
    )
  },

  // The left part goes first and the right part, which carries the crown, second. The right begins
  // at x = -34 and the left reaches x = -22, so they overlap at the parting and the right one lies
  // on top.
  paintFrontHair(s) {
    const { ctx } = s
    const left = path(
      'M -22 -166 C -78 -172 -120 -126 -121 -56 C -122 -26 -127 2 -128 32 C -126 66 -122 94 -104 110 C -94 112 -86 106 -82 98 C -92 76 -92 52 -88 30 C -94 8 -90 -16 -82 -36 C -72 -66 -54 -92 -24 -118 Z',
    )
    ctx.fillStyle = gradient(ctx, [-120, -150, -40, 90], [HAIR.light, HAIR.base, HAIR.dark])
    ctx.fill(left)
    ctx.save()
    ctx.clip(left)
    strands(
      s,
      [
        [-24, -160, -110, -166, -118, -30, -116, 110],
        [-24, -120, -80, -80, -96, 0, -86, 100],
      ],
      110,
      [HAIR.light, HAIR.deep, HAIR.base, HAIR.silver],
      { alpha: 0.42, seed: 41, width: 2.4 },
    )
    ctx.restore()
    const right = path(
      'M -34 -160 C -10 -186 60 -186 92 -154 C 118 -128 122 -90 122 -50 C 122 -20 128 6 129 36 C 128 70 122 96 104 110 C 94 112 86 106 82 96 C 92 74 92 52 88 30 C 95 6 92 -18 86 -40 C 78 -64 58 -76 36 -86 C 8 -98 -18 -108 -30 -130 Z',
    )
    ctx.fillStyle = gradient(ctx, [-30, -170, 122, 60], [HAIR.light, HAIR.base, HAIR.deep])
    ctx.fill(right)
    // Guide curves below go out to x = 140 and up to y = -206, both past the outline. The clip
    // lets them sweep widely while the silhouette stays as drawn.
    ctx.save()
    ctx.clip(right)
    strands(
      s,
      [
        [-34, -156, 40, -206, 140, -110, 116, 20],
        [-30, -126, 10, -92, 76, -90, 92, -10],
      ],
      150,
      [HAIR.light, HAIR.deep, HAIR.base, HAIR.base],
      { alpha: 0.5, seed: 42, width: 2.6 },
    )
    strands(
      s,
      [
        [112, -20, 130, 20, 130, 70, 108, 110],
        [90, -20, 98, 20, 96, 60, 86, 100],
      ],
      50,
      [HAIR.deep, HAIR.base, HAIR.dark],
      { alpha: 0.6, seed: 43, width: 2.6 },
    )
    // Sparse silver strands follow the darker batches so that they stay visible. The soft
    // highlight after them takes the same tone.
    strands(
      s,
      [
        [-32, -146, 20, -170, 96, -140, 112, -50],
        [-32, -138, 14, -140, 80, -118, 102, -40],
      ],
      26,
      [HAIR.silver],
      { alpha: 0.6, seed: 44, width: 2.4 },
    )
    soft(s, 'M -26 -142 C 10 -168 70 -160 96 -110 C 66 -136 16 -142 -20 -126 Z', HAIR.silver, 7, { alpha: 0.34 })
    ctx.restore()
  },

  /** Spectacles. */
  paintOver(s) {
    // Works on each lens in turn, from shadow to glare to rim, and joins them with the bridge at
    // the end.
    const { ctx } = s
    // As const keeps the literal type 'source-over', which a plain object would widen to string.
    const o = { on: 'source-over' } as const
    for (const side of [-1, 1]) {
      // A centre of 41 and a radius of 28 make the lens run from x = 13 to 69. The bridge ends at
      // 13.5 and the side arm starts at 69, so a new lens size means adjusting both.
      const lens = ellipse(side * 41, 6, 28, 25.5)
      soft(s, ellipse(side * 41 + 1, 10, 28, 25.5), '#6b3b2a', 1.6, { ...o, alpha: 0.25, line: 2.4 })
      ctx.save()
      ctx.clip(lens)
      // Both glare shapes are drawn on each pass, but alpha 0 hides the one that belongs to the
      // other lens: 0.1 applies on the right, 0.12 on the left. The clip keeps the glare inside
      // the glass.
      soft(s, sided('M 20 -24 L 40 -24 L 24 36 L 4 36 Z', 1), '#ffffff', 3, { ...o, alpha: side > 0 ? 0.1 : 0 })
      soft(s, 'M -46 -26 L -32 -26 L -50 38 L -64 38 Z', '#ffffff', 3, { ...o, alpha: side < 0 ? 0.12 : 0 })
      ctx.restore()
      // Follows the restore because the rim is a line centred on the lens edge; under the clip its
      // outer half would be lost.
      soft(s, lens, '#7d5a2c', 0, { ...o, line: 2.1 })
      soft(s, sided('M 21 -12 C 28 -20 42 -22 54 -16', side), '#f0d59a', 0.3, { ...o, alpha: 0.85, line: 1 })
      soft(s, sided('M 69 2 L 90 -3', side), '#7d5a2c', 0, { ...o, line: 2.2 })
    }
    soft(s, 'M -13.5 2 C -7 -4 7 -4 13.5 2', '#7d5a2c', 0, { ...o, line: 2.1 })
  },

  // Paints skin and necklace first, then a blouse in one piece, with its folds and collar on top.
  paintBody(s, face) {
    const { ctx } = s
    const { skin } = this
    ctx.fillStyle = gradient(ctx, [-48, 0, 58, 0], [skin.light, skin.base, skin.shade])
    // The skin goes down to y = 420 because the blouse opening ends at 366. A shorter shape would
    // let the background through at the bottom of the V.
    ctx.fill(
      path(
        'M -45 60 L 45 60 C 45 130 45 166 60 186 C 88 204 124 214 150 226 L 60 420 L -60 420 L -150 226 C -124 214 -88 204 -60 186 C -45 166 -45 130 -45 60 Z',
      ),
    )
    shadow(s, face, skin.deep, { y: 24, x: 5, blur: 7, alpha: 0.58 })
    soft(s, 'M -34 204 C -18 214 -10 226 -6 240 M 38 202 C 20 214 12 226 8 240', skin.deep, 2, {
      alpha: 0.32,
      line: 2.6,
    })
    // The chain and pendant go on before the blouse, so its edges can cover them. The pendant at y
    // = 300 stays above the end of the opening.
    soft(s, 'M -50 200 C -36 262 -14 290 0 296 C 14 290 36 262 50 200', '#b98a3c', 0.2, { line: 1.5 })
    soft(s, ellipse(0, 300, 5, 6.5), '#d7a84e', 0.3)

    const [light, coat, dark, deep] = this.sleeve
    const blouse = path(
      'M -60 180 C -96 200 -140 212 -176 226 C -222 242 -240 284 -250 354 C -264 474 -270 640 -276 840 L 276 840 C 270 640 264 474 250 354 C 240 284 222 242 176 226 C 140 212 96 200 60 180 C 52 250 22 330 0 366 C -22 330 -52 250 -60 180 Z',
    )
    ctx.fillStyle = gradient(ctx, [-270, 200, 280, 760], [light, coat, dark])
    ctx.fill(blouse)
    // From here to the restore everything is held to the blouse outline: seam, drape, folds and
    // collar cannot spill onto the skin or past the sleeves.
    ctx.save()
    ctx.clip(blouse)
    soft(s, 'M 0 366 C 4 500 2 700 4 840', deep, 1.2, { alpha: 0.5, line: 2 })
    soft(s, 'M 4 366 C 10 500 8 700 12 840 L 30 840 C 26 700 24 500 8 366 Z', deep, 6, { alpha: 0.25 })
    drape(s, this.sleeve, 176)
    for (const side of [-1, 1]) {
      const m = (d: string) => sided(d, side)
      // Dark folds come first and pale ones are set beside them, so each pair reads as a ridge in
      // the cloth.
      soft(
        s,
        m('M 60 330 C 50 440 70 560 58 760 M 104 300 C 96 420 118 540 110 740 M 150 430 C 140 540 152 640 148 780'),
        deep,
        7,
        { alpha: 0.3, line: 9 },
      )
      soft(s, m('M 78 300 C 70 420 90 560 80 760 M 128 320 C 122 420 138 560 130 740'), '#f0b49d', 7, {
        alpha: 0.32,
        line: 9,
      })
      const collar = m(
        'M 54 168 C 68 186 92 198 116 204 C 122 244 112 288 92 322 C 64 306 30 330 2 372 C 26 320 50 250 56 196 Z',
      )
      soft(s, collar, deep, 7, { alpha: 0.6 })
      // The collar is mixed from the sleeve tones and so mostly follows a palette change, apart
      // from the fixed pink in its lightest stop.
      ctx.fillStyle = gradient(ctx, [-120, 180, 120, 340], [mix(light, '#f6c9b4', 0.45), light, mix(coat, dark, 0.3)])
      ctx.fill(collar)
      soft(s, m('M 112 208 C 116 246 106 284 90 315 C 62 301 34 322 14 348'), '#ffdccb', 0.3, { alpha: 0.4, line: 1 })
    }
    ctx.restore()
    // The first button at y = 440 lies below the opening, which closes at 366, so all three sit on
    // the closed seam.
    for (const y of [440, 560, 680]) {
      soft(s, ellipse(1, y + 1.5, 6), deep, 1.5, { alpha: 0.6 })
      soft(s, ellipse(1, y, 5.2), '#f3dfcd', 0.2)
    }
  },
}
