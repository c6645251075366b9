/*
 * Describes one presenter as measurements, colours and paint methods that draw straight onto a
 * canvas context. The face marks, hair and body share coordinates centred on the face, while the
 * room is laid out in much larger page coordinates. Each method paints from back to front, so the
 * order of its statements is the layering, and no state is kept in the record between calls.
 * Methods that need skin or sleeve colours read them through this, so they must be called on the
 * record and not as detached functions.
 */
import { ellipse, glow, gradient, mix, path, shadow, sided, soft, strands } from '../brush.ts'
import { drape, fold } from '../clothes.ts'
import type { Person } from '../person.ts'
import { books } from '../room.ts'

/**
 * Runs from darkest to lightest. The same tones act as gradient stops for the hair shapes and as
 * colours for the strands on top, so changing one shifts both.
 */
const HAIR = { deep: '#0f0c0d', dark: '#1c1717', base: '#2e2624', light: '#5a4a43' }

/**
 * Heights on the face grow downwards from its middle: brows at -25, eyes at 1, nose tip at 51,
 * mouth at 88. The outlines in the methods below are fixed numbers fitted to these proportions and
 * do not follow when they change. The order of sleeve matters, because paintBody unpacks it as
 * light, coat, dark, deep.
 */
export const jingxing: Person = {
  skin: { light: '#f3cfae', base: '#e3b28d', shade: '#b97d5c', deep: '#83492f', blush: '#d98467' },
  face: { temple: 92, cheek: 93, jaw: 80, jawY: 98, chin: 28, length: 150 },
  blush: 0.2,
  eye: {
    x: 41,
    y: 1,
    width: 22.5,
    up: 10.6,
    down: 5.8,
    tilt: 1.6,
    radius: 11,
    lash: 2.2,
    crease: 3.6,
    iris: '#3c2418',
  },
  brow: { x: 43, y: -25, width: 28, thick: 8.6, arch: 3, colour: '#2a1e19' },
  nose: { width: 17, tip: 51 },
  mouth: { y: 88, width: 28, upper: 5, lower: 8, colour: '#bd6f5d' },
  sleeve: ['#56708c', '#3a5069', '#27384c', '#131d2a'],
  earsCovered: false,

  // Shades the jaw, chin and upper lip with a single shape at alpha 0.12, then adds a crease
  // running down past each corner of the mouth.
  marks(f) {
    const { skin } = this
    soft(
      f,
      'M -96 74 C -84 114 -50 156 0 158 C 50 156 84 114 96 74 C 76 92 52 84 34 74 C 12 66 -12 66 -34 74 C -52 84 -76 92 -96 74 Z',
      '#5b463e',
      11,
      { alpha: 0.12 },
    )
    for (const side of [-1, 1])
      soft(f, sided('M 26 58 C 34 66 39 76 39 86', side), skin.deep, 1.8, { alpha: 0.2, line: 2 })
  },

  paintRoom(s) {
    const { ctx } = s
    ctx.fillStyle = gradient(ctx, [-200, 0, 1100, 1920], ['#53696d', '#3f5459', '#2c3b41'])
    ctx.fillRect(-500, -50, 2100, 2050)
    // Centred at (170, 880), inside the lampshade drawn further down, so the lamp and its light
    // have to move together.
    ctx.fillStyle = glow(ctx, 170, 880, 760, ['rgba(255,205,140,0.62)', 'rgba(240,180,120,0.2)', 'rgba(230,170,110,0)'])
    ctx.fillRect(-500, -50, 2100, 2050)
    // Wall panels, a desk lamp, a shelf of records.
    for (const x of [-300, 20, 340, 660, 980, 1300])
      soft(s, `M ${x} -50 L ${x} 2000`, '#1f2c31', 5, { alpha: 0.4, line: 5 })
    // The stem ends at y = 1210, which is also the top edge of the desk and the base of the box
    // standing on it.
    soft(s, 'M 176 1210 L 176 1000', '#2a2a2a', 4, { line: 9 })
    soft(s, 'M 92 1000 L 128 850 L 224 850 L 260 1000 Z', '#ffdfa8', 8)
    soft(s, ellipse(176, 985, 60, 22), '#fff6dc', 10)
    soft(s, 'M -500 1210 L 420 1210 L 420 1245 L -500 1245 Z', '#7a553a', 7)
    soft(s, 'M -250 1210 L -250 1080 L -120 1080 L -120 1210 Z', '#8e5b45', 7)
    soft(s, 'M 820 940 L 1700 940 L 1700 968 L 820 968 Z', '#6a4a35', 7)
    // The 940 is the top edge of the board just drawn, so books and board share one height.
    books(s, 850, 940, 6, [
      [22, 150, '#a85d44'],
      [30, 168, '#d0a36a'],
      [18, 140, '#ddd3bf'],
      [26, 160, '#5f8084'],
      [34, 150, '#3b4f55'],
      [20, 172, '#c37c52'],
      [26, 132, '#e4d9c4'],
      [22, 160, '#7b9a98'],
      [30, 146, '#a85d44'],
      [30, 166, '#46606a'],
      [22, 150, '#d0a36a'],
    ])
    soft(s, 'M 820 1330 L 1700 1330 L 1700 1356 L 820 1356 Z', '#5b402f', 8)
    soft(s, ellipse(980, 1262, 72, 66), '#7b6a55', 9)
    soft(s, ellipse(960, 1240, 40, 34), '#9a876c', 14, { alpha: 0.7 })
  },

  // Paints both temples first and the crown last, so the crown covers the upper ends of the temple
  // shapes.
  paintFrontHair(s) {
    const { ctx } = s
    for (const side of [-1, 1]) {
      const temple = sided(
        'M 95 10 C 103 -20 108 -66 104 -104 L 70 -108 C 80 -86 86 -66 86 -42 C 87 -24 90 -8 95 10 Z',
        side,
      )
      soft(s, temple, HAIR.dark, 1.4, { on: 'source-over', alpha: 0.93 })
      // A clip can only shrink until it is restored. Without this pair the right temple would be
      // clipped to its overlap with the left one, which is empty, and nothing more would show.
      ctx.save()
      ctx.clip(temple)
      // The left curves are the right ones with x negated by hand, so edit both together. The seed
      // is 29 on the left and 31 on the right, which keeps the two sides from sharing one.
      strands(
        s,
        side < 0
          ? [
              [-74, -110, -88, -80, -90, -40, -92, 6],
              [-106, -110, -110, -60, -106, -30, -96, 10],
            ]
          : [
              [74, -110, 88, -80, 90, -40, 92, 6],
              [106, -110, 110, -60, 106, -30, 96, 10],
            ],
        60,
        [HAIR.light, HAIR.deep, HAIR.base],
        { alpha: 0.45, width: 1.3, seed: 30 + side },
      )
      ctx.restore()
    }
    const top = path(
      'M -100 -62 C -110 -104 -104 -140 -78 -160 C -66 -172 -46 -172 -38 -178 C -20 -188 4 -182 16 -186 C 36 -190 52 -176 64 -174 C 86 -168 102 -142 105 -112 C 106 -92 103 -76 99 -60 C 92 -78 84 -88 74 -96 C 62 -90 54 -98 40 -99 C 24 -94 12 -104 -4 -103 C -18 -98 -34 -104 -46 -96 C -60 -94 -72 -90 -80 -78 C -88 -74 -94 -70 -100 -62 Z',
    )
    ctx.fillStyle = gradient(ctx, [-80, -180, 70, -60], [HAIR.light, HAIR.base, HAIR.deep])
    ctx.fill(top)
    // The three strand batches and the highlight all stay under this clip, so no hair leaves the
    // crown outline.
    ctx.save()
    ctx.clip(top)
    strands(
      s,
      [
        [-92, -70, -104, -120, -80, -160, -30, -176],
        [-30, -98, -50, -130, -10, -170, 30, -184],
      ],
      80,
      [HAIR.light, HAIR.deep, HAIR.base, '#7a655a'],
      { alpha: 0.55, seed: 11, width: 3 },
    )
    strands(
      s,
      [
        [-40, -98, -54, -140, 0, -176, 40, -184],
        [74, -92, 60, -130, 84, -160, 66, -172],
      ],
      90,
      [HAIR.base, HAIR.deep, HAIR.light],
      { alpha: 0.55, seed: 12, width: 3 },
    )
    strands(
      s,
      [
        [60, -94, 60, -130, 90, -150, 84, -164],
        [98, -64, 108, -100, 106, -130, 90, -156],
      ],
      40,
      [HAIR.base, HAIR.deep],
      { alpha: 0.6, seed: 13, width: 2.6 },
    )
    soft(s, 'M -86 -112 C -76 -150 -40 -168 4 -172 C -30 -156 -60 -130 -74 -96 Z', '#a78c79', 7, { alpha: 0.4 })
    ctx.restore()
  },

  // Works outwards from the skin: neck, shadow of the face, T-shirt, jacket, then pockets, collar
  // and buttons.
  paintBody(s, face) {
    const { ctx } = s
    const { skin } = this
    ctx.fillStyle = gradient(ctx, [-56, 0, 66, 0], [skin.light, skin.base, skin.shade])
    ctx.fill(
      path(
        'M -56 50 L 56 50 C 56 120 56 160 74 184 C 104 202 140 212 160 224 L 70 330 L -70 330 L -160 224 C -140 212 -104 202 -74 184 C -56 160 -56 120 -56 50 Z',
      ),
    )
    // Has to follow the neck and precede the clothes, so the face darkens the skin without
    // darkening the shirt.
    shadow(s, face, skin.deep, { y: 24, x: 5, blur: 7, alpha: 0.62 })
    soft(s, 'M -34 150 C -30 176 -20 200 -8 214 M 36 150 C 32 176 22 200 10 214', skin.deep, 3, {
      alpha: 0.26,
      line: 4,
    })
    soft(s, ellipse(0, 150, 9, 12), skin.deep, 5, { alpha: 0.2 })

    // The neckline is a curve from y = 182 with control points at 238, so its lowest point is 182
    // * 0.25 + 238 * 0.75 = 224. The skin below reaches y = 330 and leaves no gap.
    const tee = path('M -74 182 C -44 238 44 238 74 182 L 140 214 L 150 840 L -150 840 L -140 214 Z')
    ctx.fillStyle = gradient(ctx, [-110, 200, 130, 620], ['#ffffff', '#ece9e4', '#cfcac4'])
    ctx.fill(tee)
    ctx.save()
    ctx.clip(tee)
    // This wide line follows the neckline while the clip is active, so the part that falls outside
    // the shirt is cut away and a ribbed edge remains.
    soft(s, 'M -74 184 C -44 240 44 240 74 184', '#f7f5f1', 0, { line: 14 })
    soft(s, 'M -79 191 C -48 249 48 249 79 191', '#a7a19b', 0.6, { line: 1.4 })
    fold(s, [-50, 270, -26, 420, -50, 560, -22, 760], 20, '#9a948f', 6, 0.42)
    fold(s, [44, 260, 16, 400, 50, 560, 22, 780], 22, '#9a948f', 6, 0.42)
    fold(s, [2, 250, 14, 330, -8, 430, 4, 540], 13, '#9a948f', 6, 0.42)
    ctx.restore()

    const [light, coat, dark, deep] = this.sleeve
    for (const side of [-1, 1]) {
      const panel = sided(
        'M 70 174 C 104 192 160 204 204 220 C 254 238 276 284 288 360 C 302 480 308 650 314 840 L 40 840 C 52 640 60 420 82 236 Z',
        side,
      )
      // The outline is mirrored but the gradient is not. Both panels share one light from the
      // upper left, so the left one gets the paler end.
      ctx.fillStyle = gradient(ctx, [-300, 200, 320, 760], [light, coat, dark])
      ctx.fill(panel)
    }
    drape(s, this.sleeve, 205)
    for (const side of [-1, 1]) {
      const m = (d: string) => sided(d, side)
      const pocket = m('M 96 400 L 184 400 L 184 486 L 140 504 L 96 486 Z')
      // The deep copy goes down first, and the fill of the same outline then hides all but its
      // soft fringe, which reads as a shadow. The collar below uses the same order.
      soft(s, pocket, deep, 4, { alpha: 0.45 })
      ctx.fillStyle = gradient(ctx, [-190, 400, 190, 520], [mix(light, coat, 0.4), coat, mix(coat, dark, 0.6)])
      ctx.fill(pocket)
      soft(s, m('M 96 426 L 140 440 L 184 426'), deep, 0.5, { alpha: 0.6, line: 1.4 })
      soft(s, m('M 82 236 C 60 420 52 640 40 840 L 62 840 C 72 640 80 420 102 250 Z'), mix(coat, dark, 0.4), 0)
      soft(s, m('M 103 250 C 82 420 73 640 63 840'), '#8ea6c0', 0.3, { alpha: 0.3, line: 1 })
      const collar = m('M 68 168 C 84 184 112 196 132 200 L 150 290 L 84 262 C 74 232 68 200 62 178 Z')
      soft(s, collar, deep, 6, { alpha: 0.7 })
      // These tones are literals, so a new sleeve palette leaves the collar unchanged.
      ctx.fillStyle = gradient(ctx, [-150, 170, 150, 300], ['#67829f', '#486079', '#344a61'])
      ctx.fill(collar)
      soft(s, m('M 128 206 L 143 281 L 88 257'), '#9fb6cd', 0.3, { alpha: 0.35, line: 1 })
    }
    // The buttons drift with the jacket edge: x is -72 at y = 360, -64 at 520 and -56 at 680. Each
    // has a slightly larger dark disc 1.5 lower as its shadow.
    for (const y of [360, 520, 680]) {
      soft(s, ellipse(-72 + (y - 360) * 0.05, y + 1.5, 6.5), deep, 1.5, { alpha: 0.6 })
      soft(s, ellipse(-72 + (y - 360) * 0.05, y, 5.5), '#c9b79b', 0.2)
    }
  },
}
