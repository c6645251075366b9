/*
 * Describes a presenter with long parted hair as a set of proportions, colours and canvas paint
 * methods. The hair is split in two: one method paints the mass meant to sit behind the head, the
 * other the two locks that frame the face, so the head has to be painted between them. Body and
 * hair share coordinates centred on the face, and the room has its own larger ones. Within a
 * method later shapes cover earlier ones, and clips are opened and restored in place so that they
 * don't reach the next shape.
 */
import { ellipse, glow, gradient, path, shadow, sided, soft, strands } from '../brush.ts'
import { drape, fold } from '../clothes.ts'
import type { Person } from '../person.ts'

/**
 * From deep to shine the tones get steadily lighter. The palest is kept for the highlight and the
 * thin strands on the left lock.
 */
const HAIR = { deep: '#1f1413', dark: '#2f201c', base: '#47322a', light: '#7d5a47', shine: '#b98a6c' }

/**
 * Both hair outlines fall well below eye level at the sides, which goes with earsCovered being
 * true. They are drawn for these face widths and have to be redrawn by hand if the widths change.
 * The four sleeve tones are read by position in paintBody, from lightest to darkest.
 */
export const ruoxi: Person = {
  skin: { light: '#fce6d5', base: '#f2ccb0', shade: '#d69f81', deep: '#9c5f49', blush: '#ea9080' },
  face: { temple: 90, cheek: 92, jaw: 71, jawY: 94, chin: 20, length: 142 },
  blush: 0.34,
  eye: {
    x: 41.5,
    y: 2,
    width: 25,
    up: 14.6,
    down: 8,
    tilt: 2.6,
    radius: 12.6,
    lash: 3.2,
    crease: 4.6,
    iris: '#4a2d1d',
  },
  brow: { x: 43, y: -29, width: 26, thick: 6.4, arch: 3.4, colour: '#4d342a' },
  nose: { width: 14.5, tip: 47 },
  mouth: { y: 83, width: 28, upper: 6.6, lower: 9.6, colour: '#cd645d' },
  sleeve: ['#b4c2ae', '#93a591', '#6d806f', '#3d4b41'],
  earsCovered: true,

  // Builds the room from the wall forwards, with the light laid on before the window and shelf so
  // that it brightens the wall alone.
  paintRoom(s) {
    const { ctx } = s
    ctx.fillStyle = gradient(ctx, [0, 0, 0, 1920], ['#e8e4d8', '#e3dccd', '#d2c6b2'])
    ctx.fillRect(-500, -50, 2100, 2050)
    ctx.fillStyle = glow(ctx, 200, 420, 900, ['rgba(255,250,236,0.85)', 'rgba(255,250,236,0)'])
    ctx.fillRect(-500, -50, 2100, 2050)
    // Morning light through a window, off to the left.
    for (const [x, y] of [
      [-250, 250],
      [-60, 290],
      [-250, 590],
      [-60, 630],
    ])
      soft(s, `M ${x} ${y} l 160 34 l 0 300 l -160 -34 Z`, '#fffaf0', 16, { alpha: 0.65 })
    // A shelf with vases and a branch.
    soft(s, 'M 800 1050 L 1700 1050 L 1700 1078 L 800 1078 Z', '#b08d68', 7)
    // A faint band just under the board, deeper on the left (to y = 1130) than on the right
    // (1110), gives the shelf its shadow.
    soft(s, 'M 800 1080 L 1700 1080 L 1700 1130 L 800 1110 Z', '#8a7355', 18, { alpha: 0.3 })
    // This vase and the pieces after it stand on y = 1050, the top edge of the board.
    soft(
      s,
      'M 902 1050 C 880 1000 880 950 906 920 C 914 906 910 890 908 872 L 950 872 C 948 890 944 906 952 920 C 980 950 980 1000 956 1050 Z',
      '#c98f6f',
      7,
    )
    soft(s, 'M 1010 1050 L 1004 940 L 1086 940 L 1078 1050 Z', '#f4eee2', 7)
    soft(
      s,
      'M 1160 1050 L 1160 850 L 1196 850 L 1196 1050 Z M 1204 1050 L 1204 874 L 1234 874 L 1234 1050 Z M 1242 1050 L 1242 840 L 1284 840 L 1284 1050 Z',
      '#7f917d',
      7,
    )
    soft(
      s,
      'M 1300 1050 L 1300 880 L 1330 880 L 1330 1050 Z M 1340 1050 L 1340 860 L 1366 860 L 1366 1050 Z',
      '#d9b48c',
      7,
    )
    // Shifting the centre by l along the angle puts one tip of the ellipse at (x, y), where the
    // leaf meets the branch. For (936, 800, -0.5, 47) the centre is about (977, 777). The parity
    // of l picks the colour: odd lengths get the paler green, so changing a length by one also
    // changes the shade.
    const leaf = (x: number, y: number, a: number, l: number) =>
      soft(s, ellipse(x + Math.cos(a) * l, y + Math.sin(a) * l, l, l * 0.34, a), l % 2 ? '#8b9f80' : '#73896c', 6, {
        alpha: 0.95,
      })
    // Starts at y = 876, just inside the vase mouth at 872, and is drawn before the leaves so that
    // they cover it.
    soft(s, 'M 928 876 C 930 790 948 700 986 620', '#7b6a4e', 4, { line: 5 })
    for (const [x, y, a, l] of [
      [934, 820, -2.5, 44],
      [936, 800, -0.5, 47],
      [945, 750, -2.4, 46],
      [952, 720, -0.4, 49],
      [966, 670, -2.2, 42],
      [978, 640, -0.6, 45],
      [986, 622, -1.3, 40],
    ])
      leaf(x, y, a, l)
    soft(s, 'M -500 1500 L 1700 1500 L 1700 2000 L -500 2000 Z', '#b9a78d', 60, { alpha: 0.35 })
  },

  // Fills one wide shape and adds strands in four batches: two over the whole mass, then two
  // heavier ones down the side lengths. The left and right curves are near mirror images written
  // out by hand, so a change on one side needs its partner changed too.
  paintBackHair(s) {
    const { ctx } = s
    const d = path(
      'M 0 -150 C -76 -152 -112 -100 -113 -36 C -115 20 -124 66 -126 112 C -127 146 -122 166 -104 180 C -84 192 -52 178 -30 176 L 30 176 C 60 178 82 190 100 180 C 118 168 125 148 124 116 C 122 70 115 22 113 -36 C 112 -100 76 -152 0 -150 Z',
    )
    // The deepest tone is listed twice to keep the middle, behind the neck, dark while the outer
    // edges stay lighter.
    ctx.fillStyle = gradient(ctx, [-124, 0, 124, 0], [HAIR.base, HAIR.deep, HAIR.deep, HAIR.dark])
    ctx.fill(d)
    strands(
      s,
      [
        [-40, -150, -126, -90, -112, 60, -108, 184],
        [-20, -140, -80, -60, -80, 60, -46, 180],
      ],
      80,
      [HAIR.light, HAIR.deep, HAIR.base],
      { alpha: 0.4, seed: 3 },
    )
    strands(
      s,
      [
        [40, -150, 126, -90, 112, 60, 108, 184],
        [20, -140, 80, -60, 80, 60, 46, 180],
      ],
      80,
      [HAIR.base, HAIR.deep, HAIR.dark],
      { alpha: 0.5, seed: 4 },
    )
    // These side strands are nearly opaque and name source-over explicitly, so they cover the
    // finer strands beneath them.
    strands(
      s,
      [
        [-112, 40, -122, 90, -126, 140, -112, 182],
        [-84, 60, -92, 110, -92, 160, -70, 188],
      ],
      26,
      [HAIR.dark, HAIR.base],
      { alpha: 0.9, seed: 14, on: 'source-over', width: 3 },
    )
    strands(
      s,
      [
        [112, 40, 121, 90, 122, 136, 108, 180],
        [84, 60, 92, 110, 92, 156, 70, 187],
      ],
      26,
      [HAIR.dark, HAIR.deep],
      { alpha: 0.9, seed: 15, on: 'source-over', width: 3 },
    )
  },

  // Paints the right lock, then the left. The right one begins at x = 22 and the left one reaches
  // x = 34, so the left overlaps it at the parting and no gap opens there.
  paintFrontHair(s) {
    const { ctx } = s
    const right = path(
      'M 22 -158 C 82 -166 119 -108 116 -36 C 115 22 124 66 123 118 C 121 146 112 162 102 166 C 107 130 98 96 91 64 C 86 38 88 12 85 -14 C 80 -58 58 -92 22 -116 Z',
    )
    ctx.fillStyle = gradient(ctx, [20, -150, 124, 60], [HAIR.base, HAIR.dark, HAIR.deep])
    ctx.fill(right)
    strands(
      s,
      [
        [22, -156, 88, -162, 117, -96, 112, 150],
        [22, -120, 62, -94, 85, -40, 94, 76],
      ],
      110,
      [HAIR.light, HAIR.deep, HAIR.base],
      { alpha: 0.5, seed: 9 },
    )
    const left = path(
      'M 34 -156 C -50 -174 -119 -116 -116 -38 C -115 22 -125 64 -125 114 C -124 146 -114 164 -102 168 C -108 132 -97 92 -91 62 C -87 38 -90 10 -85 -12 C -78 -46 -40 -76 8 -104 C 28 -116 38 -134 34 -156 Z',
    )
    // A shallow copy: it holds the same ctx as s, so the clip set below applies to strands drawn
    // through either.
    const lock = { ...s }
    ctx.fillStyle = gradient(ctx, [-120, -150, 40, 60], [HAIR.light, HAIR.base, HAIR.dark])
    ctx.fill(left)
    // Confines the strands and the shine to the left lock. The right lock above has no clip, so
    // its strands depend on their guide curves alone to stay in shape.
    ctx.save()
    ctx.clip(left)
    strands(
      lock,
      [
        [30, -154, -60, -164, -114, -108, -114, 150],
        [32, -138, 0, -94, -82, -68, -94, 76],
      ],
      150,
      [HAIR.light, HAIR.deep, HAIR.base, HAIR.light],
      { alpha: 0.45, seed: 7 },
    )
    soft(s, 'M -113 -34 C -106 -108 -54 -142 12 -146 C -30 -128 -80 -96 -97 -30 Z', HAIR.shine, 7, { alpha: 0.5 })
    strands(
      lock,
      [
        [20, -148, -60, -150, -104, -100, -108, 0],
        [24, -138, -10, -110, -84, -78, -92, 20],
      ],
      40,
      [HAIR.shine, HAIR.light],
      { alpha: 0.35, seed: 17, width: 1.4 },
    )
    ctx.restore()
    // Runs after the restore on purpose. These 14 thin strands may cross the outline of both locks
    // and break up the smooth edge of the crown.
    strands(
      s,
      [
        [30, -156, -30, -172, -90, -150, -118, -70],
        [30, -158, 40, -166, 100, -150, 118, -60],
      ],
      14,
      [HAIR.base],
      { alpha: 0.5, seed: 21, on: 'source-over', width: 1.1, spread: 0.5 },
    )
  },

  // Layers neck, face shadow, knitted top, cardigan and lapels in that order. The neck reaches y =
  // 330, far below the neckline, so the top always has skin behind its opening.
  paintBody(s, face) {
    const { ctx } = s
    const { skin } = this
    ctx.fillStyle = gradient(ctx, [-46, 0, 56, 0], [skin.light, skin.base, skin.shade])
    ctx.fill(
      path(
        'M -42 60 L 42 60 C 42 130 42 168 56 186 C 84 204 120 212 140 224 L 60 330 L -60 330 L -140 224 C -120 212 -84 204 -56 186 C -42 168 -42 130 -42 60 Z',
      ),
    )
    shadow(s, face, skin.deep, { y: 24, x: 5, blur: 7, alpha: 0.6 })
    soft(s, 'M -26 196 C -14 204 -8 212 -4 222 M 30 194 C 16 204 10 212 6 222', skin.deep, 1.6, {
      alpha: 0.3,
      line: 2.4,
    })

    const knit = path('M -62 190 C -38 226 38 226 62 190 L 120 214 L 140 840 L -140 840 L -120 214 Z')
    ctx.fillStyle = gradient(ctx, [-100, 200, 120, 520], ['#fdf8ef', '#f1e8da', '#ddcfbb'])
    ctx.fill(knit)
    ctx.save()
    ctx.clip(knit)
    // Draws 38 ribs, 7 apart at the hem. Each starts at 0.8 of its hem position, so the one ending
    // at x = -130 begins at -104 and the ribs fan out downwards. The clip trims those that start
    // outside the neckline or shoulders.
    for (let x = -130; x <= 130; x += 7)
      soft(s, `M ${x * 0.8} 214 C ${x * 0.95} 400 ${x} 600 ${x} 840`, '#b9a68d', 0, { alpha: 0.16, line: 1.3 })
    fold(s, [-34, 250, -18, 400, -30, 520, -8, 700], 18, '#b39c80', 7, 0.42)
    fold(s, [38, 250, 22, 400, 32, 520, 12, 700], 18, '#b39c80', 7, 0.42)
    ctx.restore()
    // Drawn after the restore, so the neckband keeps its full width instead of losing the part
    // above the knit's edge.
    soft(s, 'M -62 191 C -38 227 38 227 62 191', '#fffaf2', 0, { line: 9 })
    soft(s, 'M -65 197 C -40 233 40 233 65 197', '#bda88e', 0.5, { line: 1.3, alpha: 0.8 })

    const [light, coat, dark, deep] = this.sleeve
    for (const side of [-1, 1]) {
      const panel = sided(
        'M 56 182 C 86 200 130 210 168 224 C 214 240 232 280 242 350 C 256 470 264 640 270 840 L 6 840 C 18 700 40 480 56 182 Z',
        side,
      )
      // Gradient coordinates stay the same for both sides, which lights the cardigan as one
      // garment from the upper left.
      ctx.fillStyle = gradient(ctx, [-260, 200, 280, 760], [light, coat, dark])
      ctx.fill(panel)
    }
    // Comes between panels and lapels, so the lapels lie on top of whatever it draws.
    drape(s, this.sleeve, 172)
    for (const side of [-1, 1]) {
      const m = (d: string) => sided(d, side)
      const lapel = m('M 56 180 L 100 196 L 118 262 L 97 276 L 110 300 C 84 410 50 520 27 600 C 38 470 48 330 56 180 Z')
      soft(s, lapel, deep, 6, { alpha: 0.55 })
      // Fixed greens a little paler than the sleeve palette. They need changing by hand if sleeve
      // does.
      ctx.fillStyle = gradient(ctx, [-120, 190, 120, 600], ['#c0cdb9', '#a0b19c', '#7e917f'])
      ctx.fill(lapel)
      soft(s, m('M 97 276 L 60 268'), deep, 0.6, { alpha: 0.5, line: 1.3 })
      soft(s, m('M 96 203 L 112 260 L 90 275 L 104 301 C 80 400 50 500 31 580'), '#dfe8d8', 0.3, {
        alpha: 0.35,
        line: 1,
      })
    }
  },
}
