// A figure as wide as the frame, on a ground that rises like what it counts.
const price = scene => {
  const room = open(scene)
  const { start, end, round, alone, items, told, layer, whole, board } = room
  const [figure, ...more] = items
  const notes = more.filter(note => note !== scene.heading)
  const { y, h } = whole
  const beside = wide || !round
  const own = notes.length ? (beside ? { w: 0.62 * W, h } : { w: W, h: h * 0.62 }) : { w: W, h }
  const place = { x: 0, y, ...own }
  const back = board(place)
  // The scale runs, slows down, and creeps on.
  const step = 3.4 * u
  const scale = add(back, 'g', {})
  for (let i = 0; i < Math.ceil(place.h / step) + 46; i++)
    add(scale, 'path', {
      d: `M0 ${place.h - i * step}h${(i % 5 ? 3 : 5.5) * u}`,
      'stroke-width': 0.8 * u,
      stroke: theme.text,
      opacity: i % 5 ? 0.35 : 0.9,
    })
  tl.fromTo(scale, { y: 0 }, { y: 30 * step, duration: told[0] + 0.9 - start, ease: 'power2.out' }, start)
  tl.to(scale, { y: 44 * step, duration: end - told[0] - 0.9, ease: 'none' }, told[0] + 0.9)

  const rises = ground(layer, place, 'loud')
  paint(rises, 'loud')
  come(rises, told[0], 'bottom', alone ? 0 : 0.8)
  if (!round) go(rises, end - 0.3)
  const right = round && !notes.length && !beside ? W - side : place.w - 4 * u
  const room2 = { x: side + 2 * u, y: 0, w: right - side - 2 * u, h: round && !notes.length ? 0.62 * H - y : place.h }
  const size = Math.min(room2.h / LINE_HEIGHT, room2.w / (1.06 * widthOf(figure)))
  const at = area({
    x: room2.x,
    y: (room2.h - size * LINE_HEIGHT) / 2,
    w: 1.05 * widthOf(figure) * size,
    h: size * LINE_HEIGHT,
  })
  const node = add(rises, 'p', { style: `${at};font-size:${size}px;line-height:${size * LINE_HEIGHT}px` })
  node.textContent = figure
  const [, before, digits, after] = /^([^\d]*)(\d+)([^\d].*|)$/.exec(figure) || []
  // Nobody pays 69-130元 on the way to 110-130元.
  if (digits && !/\d/.test(after)) {
    // 从 23℃ 调到 26℃: it starts at the figure that is said first.
    const [, first = 0] = after.trim() ? scene.heading.split(after.trim())[0].match(/(\d+)$/) || [] : []
    const count = { now: /[从由到成]/.test(scene.heading) && first !== digits ? Number(first) : 0 }
    const show = () => {
      node.textContent = before + Math.round(count.now) + after
    }
    tl.fromTo(count, { ...count }, { now: Number(digits), duration: 0.9, ease: 'power3.out', onUpdate: show }, told[0])
  }
  tl.to(node, { scale: 1.04, transformOrigin: '0 50%', duration: end - told[0] - 1, ease: 'none' }, told[0] + 0.95)
  const list = beside ? { x: place.w, y, w: W - place.w, h } : { x: 0, y: y + place.h, w: W, h: h - place.h }
  if (!notes.length) return
  const said = told.slice(-notes.length)
  if (round) {
    // Until there is something to add, the figure has all of the frame.
    const under = ground(layer, list, 'loud')
    paint(under, 'loud')
    come(under, told[0], 'bottom', alone ? 0 : 0.5)
  }
  tell({ ...room, start: said[0], items: notes, told: said }, list)
}
