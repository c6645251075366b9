/*
 * Describes an older, bearded presenter through proportions, colours and canvas paint methods. The
 * beard belongs to the face marks and is built like the hair: a base shape first, then layers of
 * strands in mixed greys. The marks, hair and body use coordinates centred on the face, the room
 * uses its own. Statement order is the layering everywhere, and methods that change the clip or
 * filter restore the context before going on. Skin and sleeve colours are read through this, so
 * the methods need the record as their receiver.
 */
import { type Curve, ellipse, glow, gradient, mirrored, mix, path, shadow, sided, soft, strands } from '../brush.ts'
import { drape } from '../clothes.ts'
import type { Person } from '../person.ts'

/**
 * White is lighter than light, and strands mix it with the darker greys. That contrast makes the
 * hair look streaked instead of flat.
 */
const HAIR = { deep: '#6d6a6a', dark: '#8f8b89', base: '#b9b4b0', light: '#e4dfd9', white: '#faf7f2' }

/**
 * The beard, wrinkles and hair are separate fixed outlines fitted to these numbers, so moving the
 * mouth or jaw means redrawing them. Sleeve is ordered from lightest to darkest and unpacked by
 * position in paintBody.
 */
export const songnian: Person = {
  skin: { light: '#f0cbaa', base: '#dfae8a', shade: '#b57b5b', deep: '#7d4630', blush: '#d27a60' },
  face: { temple: 92, cheek: 94, jaw: 82, jawY: 97, chin: 30, length: 151 },
  blush: 0.28,
  eye: {
    x: 41,
    y: 2,
    width: 21.5,
    up: 10.4,
    down: 6,
    tilt: 0,
    radius: 10.6,
    lash: 1.8,
    crease: 3.4,
    iris: '#3a261c',
    lashColour: '#40302a',
  },
  brow: { x: 43, y: -25, width: 28, thick: 8, arch: 3.4, colour: '#827a76' },
  nose: { width: 18, tip: 52 },
  mouth: { y: 89, width: 27, upper: 4.4, lower: 7.4, colour: '#b5685a' },
  sleeve: ['#6d6f6a', '#4c4f4b', '#343734', '#171a18'],
  earsCovered: false,

  // Goes from skin to hair: forehead lines, then creases around nose and eyes, then the beard over
  // the lower face, and last a shadow across the beard.
  marks(f) {
    const { skin } = this
    // Both forehead lines arch upwards, because the control points sit 5 above the ends. The first
    // runs from y = -62 with controls at -67, and the upper one is fainter.
    for (const [y, a] of [
      [-62, 0.28],
      [-76, 0.2],
    ])
      soft(f, `M -44 ${y} C -20 ${y - 5} 20 ${y - 5} 46 ${y}`, skin.deep, 1.5, { alpha: a, line: 1.8 })
    for (const side of [-1, 1]) {
      soft(f, sided('M 24 58 C 36 64 43 74 45 88', side), skin.deep, 1.8, { alpha: 0.5, line: 2.4 })
      soft(f, sided('M 26 17 C 36 24 50 24 60 16', side), skin.deep, 2, { alpha: 0.36, line: 2.4 })
      soft(f, sided('M 67 -5 L 78 -11 M 68 1 L 80 1 M 67 6 L 77 12', side), skin.deep, 0.9, { alpha: 0.36, line: 1.2 })
    }
    const beard = path(
      'M -96 20 C -90 60 -84 76 -66 84 C -56 88 -50 80 -44 74 C -36 68 -16 66 0 70 C 16 66 36 68 44 74 C 50 80 56 88 66 84 C 84 76 90 60 96 20 L 110 170 L -110 170 Z',
    )
    // At alpha 0.86 a little skin shows through this base, which softens the edge where the beard
    // meets the cheek.
    soft(f, beard, HAIR.base, 4, { alpha: 0.86 })
    const { ctx } = f
    for (const side of [-1, 1]) {
      const g = (curve: Curve) => mirrored(curve, side)
      // The first batch fills the cheek and jaw, the second the moustache, fanning out from the
      // middle of the upper lip. Their seeds come to 59 and 61, then 63 and 65, so none is shared
      // with another batch or with the 67 and 68 used below.
      strands(
        f,
        [g([92, 30, 92, 70, 78, 110, 60, 134]), g([48, 76, 50, 100, 34, 130, 4, 152])],
        130,
        [HAIR.light, HAIR.dark, HAIR.white, HAIR.deep],
        { alpha: 0.55, seed: 60 + side, width: 2, spread: 0.2 },
      )
      strands(
        f,
        [g([2, 68, 16, 64, 34, 68, 46, 84]), g([2, 78, 14, 76, 28, 78, 40, 92])],
        34,
        [HAIR.light, HAIR.white, HAIR.dark],
        { alpha: 0.8, seed: 64 + side, width: 2.2 },
      )
    }
    // Chin strands run from one side to the other in a single batch, so no seam shows in the
    // middle.
    strands(
      f,
      [
        [-46, 88, -42, 116, -28, 138, -16, 153],
        [46, 88, 42, 116, 28, 138, 16, 153],
      ],
      170,
      [HAIR.light, HAIR.white, HAIR.dark, HAIR.base],
      { alpha: 0.75, seed: 67, width: 2.2 },
    )
    // A small tuft that starts at y = 101, just under the lower lip.
    strands(
      f,
      [
        [-20, 101, -18, 108, -12, 114, -8, 122],
        [20, 101, 18, 108, 12, 114, 8, 122],
      ],
      40,
      [HAIR.white, HAIR.light],
      { alpha: 0.8, seed: 68, width: 2 },
    )
    // Painted after all strands so that it darkens them too, on the side away from the light.
    soft(f, 'M 96 20 C 90 80 70 130 20 160 L 120 170 Z', '#5d4a44', 10, { alpha: 0.4 })
    // Hands the context back at full opacity, whatever alpha the calls above left behind.
    ctx.globalAlpha = 1
  },

  paintRoom(s) {
    const { ctx } = s
    ctx.fillStyle = gradient(ctx, [0, 0, 0, 1920], ['#d9d2bf', '#cdc3ab', '#a8987b'])
    ctx.fillRect(-500, -50, 2100, 2050)
    // Bamboo behind a lattice window.
    ctx.fillStyle = gradient(ctx, [-420, 420, 300, 1150], ['#eef3dc', '#c9d8ae', '#9db688'])
    ctx.save()
    // Canvas filters ignore the current transform, so the radius is multiplied by the drawing
    // scale to look the same at any size: a scale of 2 gives 10px. The restore below removes the
    // filter before the bamboo is drawn.
    ctx.filter = `blur(${5 * s.scale}px)`
    ctx.fillRect(-460, 480, 700, 700)
    ctx.restore()
    // Each cane runs from y = 480 to 1180, exactly the height of the pane, and sways slightly on
    // the way: one at x = 110 passes control points at 120 and 104 and ends at 114.
    const cane = (x: number, line: number, colour: string) =>
      soft(s, `M ${x} 480 C ${x + 10} 700 ${x - 6} 900 ${x + 4} 1180`, colour, 9, { alpha: 0.7, line })
    cane(-380, 26, '#86a26c')
    cane(-250, 20, '#a4bb86')
    cane(-130, 28, '#7c9963')
    cane(-10, 20, '#96b07a')
    cane(110, 26, '#84a06a')
    cane(190, 16, '#aac18e')
    for (const [x, y, a] of [
      [-300, 600, 0.5],
      [-200, 700, 0.9],
      [-60, 560, 0.4],
      [40, 690, 0.8],
      [90, 600, 2.6],
      [-90, 840, 2.4],
      [150, 790, 0.5],
      [20, 930, 2.7],
      [-240, 900, 0.6],
      [180, 980, 2.5],
    ])
      soft(s, ellipse(x, y, 62, 12, a), '#6f8d57', 7, { alpha: 0.7 })
    const wood = '#75543b'
    // The frame comes after canes and leaves, so it hides the cut ends of the canes and puts the
    // bamboo outside.
    soft(s, 'M -480 468 L 252 468 M -480 1186 L 252 1186 M 246 460 L 246 1194', wood, 5, { line: 26 })
    soft(
      s,
      'M -480 700 L 246 700 M -480 950 L 246 950 M 80 470 L 80 1186 M -90 470 L -90 1186 M -260 470 L -260 1186',
      wood,
      5,
      { line: 11 },
    )
    // A tea shelf.
    soft(
      s,
      'M 836 1060 L 1700 1060 L 1700 1086 L 836 1086 Z M 836 800 L 1700 800 L 1700 822 L 836 822 Z M 836 790 L 860 790 L 860 1400 L 836 1400 Z',
      '#6b4b34',
      7,
    )
    // The pot and cups stand on y = 1060 and the jars further down on y = 800, the top edges of
    // the two boards.
    soft(
      s,
      'M 900 1060 C 886 1020 892 984 930 974 L 992 974 C 1030 984 1036 1020 1022 1060 Z M 944 972 L 978 972 L 972 956 L 950 956 Z',
      '#7a3f2e',
      7,
    )
    soft(
      s,
      'M 1080 1060 L 1070 1010 L 1136 1010 L 1126 1060 Z M 1160 1060 L 1150 1010 L 1216 1010 L 1206 1060 Z',
      '#e9e2d2',
      7,
    )
    soft(s, 'M 906 800 L 900 700 C 900 680 920 676 940 676 C 960 676 980 680 980 700 L 974 800 Z', '#50695f', 7)
    soft(s, 'M 1030 800 L 1030 716 L 1100 716 L 1100 800 Z', '#b98b57', 7)
    soft(s, 'M 1130 800 C 1120 740 1130 700 1160 690 C 1190 700 1200 740 1190 800 Z', '#ddd3bd', 7)
    // Added after the window and shelf, so the light washes over them as well as the wall. The
    // darker band below it comes later and is not brightened.
    ctx.fillStyle = glow(ctx, 60, 760, 900, ['rgba(255,252,228,0.5)', 'rgba(255,252,228,0)'])
    ctx.fillRect(-500, -50, 2100, 2050)
    soft(s, 'M -500 1480 L 1700 1480 L 1700 2000 L -500 2000 Z', '#6f5b40', 70, { alpha: 0.35 })
  },

  // Paints the temples, then the crown over their upper ends. The crown strands sweep both ways
  // from a parting near x = -44.
  paintFrontHair(s) {
    const { ctx } = s
    for (const side of [-1, 1]) {
      const temple = sided(
        'M 94 24 C 104 0 112 -50 106 -98 L 72 -104 C 82 -84 88 -64 87 -42 C 87 -20 89 0 94 24 Z',
        side,
      )
      soft(s, temple, HAIR.dark, 1.2, { on: 'source-over' })
      // Save and restore belong inside the loop: clips intersect, and the two temples have no area
      // in common.
      ctx.save()
      ctx.clip(temple)
      const g = (curve: Curve) => mirrored(curve, side)
      strands(
        s,
        [g([76, -106, 90, -80, 91, -30, 93, 20]), g([108, -106, 112, -60, 106, -10, 95, 22])],
        70,
        [HAIR.light, HAIR.deep, HAIR.white],
        { alpha: 0.6, width: 1.7, seed: 50 + side },
      )
      ctx.restore()
    }
    const top = path(
      'M -104 -60 C -114 -106 -104 -142 -74 -160 C -48 -176 -20 -176 8 -178 C 48 -180 86 -166 102 -134 C 112 -108 108 -84 102 -58 C 96 -76 90 -92 80 -102 C 66 -116 46 -118 26 -112 C 0 -108 -22 -122 -44 -114 C -66 -106 -84 -92 -90 -78 C -96 -72 -100 -66 -104 -60 Z',
    )
    ctx.fillStyle = gradient(ctx, [-90, -170, 90, -70], [HAIR.light, HAIR.base, HAIR.deep])
    ctx.fill(top)
    ctx.save()
    ctx.clip(top)
    strands(
      s,
      [
        [-42, -112, -76, -112, -96, -92, -101, -62],
        [-44, -114, -60, -176, -108, -168, -109, -70],
      ],
      120,
      [HAIR.white, HAIR.deep, HAIR.light],
      { alpha: 0.6, seed: 52, width: 2.6 },
    )
    // One guide curve bulges up to y = -206, well above the crown outline. The clip cuts off what
    // goes over, so the curve can be steep without changing the silhouette.
    strands(
      s,
      [
        [-46, -114, -44, -186, 84, -206, 108, -90],
        [26, -112, 50, -124, 84, -116, 101, -62],
      ],
      190,
      [HAIR.white, HAIR.deep, HAIR.light, HAIR.dark],
      { alpha: 0.6, seed: 53, width: 2.8 },
    )
    strands(
      s,
      [
        [-46, -116, -50, -150, -20, -176, 20, -178],
        [10, -110, 10, -140, 40, -166, 70, -166],
      ],
      60,
      [HAIR.white, HAIR.dark, HAIR.light],
      { alpha: 0.5, seed: 54, width: 2.6 },
    )
    ctx.restore()
  },

  // Dresses the figure from the inside out: neck, shirt, shirt collar, jacket panels, front bands,
  // buttons.
  paintBody(s, face) {
    const { ctx } = s
    const { skin } = this
    ctx.fillStyle = gradient(ctx, [-56, 0, 66, 0], [skin.light, skin.base, skin.shade])
    ctx.fill(path('M -55 50 L 55 50 C 55 120 55 160 72 184 L 60 330 L -60 330 L -72 184 C -55 160 -55 120 -55 50 Z'))
    // Placed between neck and shirt so that the face shades the skin but leaves the white collar
    // clean.
    shadow(s, face, skin.deep, { y: 24, x: 5, blur: 7, alpha: 0.66 })
    soft(s, 'M -24 160 C -20 186 -14 206 -6 226 M 26 160 C 22 186 16 206 8 226', skin.deep, 2.6, {
      alpha: 0.36,
      line: 3.4,
    })

    // The opening is a V ending at y = 262. The front seam starts at that point, and the two
    // collar halves come down to 264 to cover it.
    const shirt = path('M -72 182 L 0 262 L 72 182 L 130 214 L 120 840 L -120 840 L -130 214 Z')
    ctx.fillStyle = gradient(ctx, [-100, 200, 110, 640], ['#ffffff', '#eef0ef', '#cfd5d6'])
    ctx.fill(shirt)
    soft(s, 'M 0 262 L 2 840', '#8c9698', 0.8, { alpha: 0.7, line: 1.6 })
    for (const side of [-1, 1]) {
      const collar = sided('M 62 164 C 76 178 90 188 100 192 L 84 286 L 0 264 C 30 236 54 204 62 164 Z', side)
      soft(s, collar, '#59646a', 5, { alpha: 0.45 })
      ctx.fillStyle = gradient(ctx, [-100, 170, 100, 290], ['#ffffff', '#f4f5f4', '#d6dbdc'])
      ctx.fill(collar)
      soft(s, sided('M 95 196 L 79 279 L 12 262', side), '#9aa5a8', 0.3, { alpha: 0.5, line: 1 })
    }
    // Both buttons lie above y = 520, where the jacket fronts come together, so they stay visible.
    for (const y of [310, 380]) soft(s, ellipse(1, y, 4.6), '#a9b2b4', 0.3)

    const [light, coat, dark, deep] = this.sleeve
    for (const side of [-1, 1]) {
      const m = (d: string) => sided(d, side)
      const panel = m(
        'M 84 188 C 112 200 164 210 206 226 C 252 244 272 288 284 362 C 298 482 304 650 310 840 L 4 840 L 2 520 C 40 440 76 330 84 188 Z',
      )
      ctx.fillStyle = gradient(ctx, [-300, 200, 320, 760], [light, coat, dark])
      // This soft dark copy goes under the fill, which covers all of it but the fringe around the
      // edge.
      soft(s, panel, deep, 6, { alpha: 0.4 })
      ctx.fill(panel)
      ctx.save()
      ctx.clip(panel)
      // Draws the cloth's ribs 9 apart at the hem and closer at the shoulder: the one ending at x
      // = 100 starts at 82. They cover a plain rectangle of width, and the clip shapes them to the
      // panel.
      for (let x = 10; x < 320; x += 9)
        soft(s, m(`M ${x * 0.82} 190 C ${x * 0.95} 400 ${x} 620 ${x} 840`), '#a3a69f', 0, { alpha: 0.1, line: 1.6 })
      ctx.restore()
    }
    drape(s, this.sleeve, 202)
    // The bands repeat the inner edge of the panels and come after drape, so they lie on top of
    // its work and hide the raw edge.
    for (const side of [-1, 1]) {
      const m = (d: string) => sided(d, side)
      const band = m('M 84 186 C 76 330 40 440 2 520 L 4 840 L 30 840 L 28 530 C 66 446 100 340 108 194 Z')
      ctx.fillStyle = gradient(ctx, [-110, 190, 110, 800], [mix(light, '#9b9d95', 0.3), light, coat])
      ctx.fill(band)
      soft(s, m('M 108 196 C 100 342 66 448 28 532 L 30 840'), deep, 1, { alpha: 0.6, line: 1.8 })
    }
    // Three discs per button: a shadow 2 lower, the button itself, and a smaller pale one shifted
    // up and left as the highlight.
    for (const y of [590, 700]) {
      soft(s, ellipse(-14, y + 2, 9), deep, 2, { alpha: 0.7 })
      soft(s, ellipse(-14, y, 8), '#8a6a4c', 0.2)
      soft(s, ellipse(-15, y - 1, 5), '#a98662', 0.8)
    }
  },
}
