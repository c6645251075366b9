// A figure falls into its place on the scale that runs beneath it.
const price = scene => {
  const { start, end, round, items, told, layer, sheet, whole } = open(scene)
  const [figure, ...more] = items
  const notes = more.filter(note => note !== scene.heading)
  const { x, y, w, h } = whole
  const column = !round || wide
  const wideShare = notes.length ? (round ? 0.62 : 0.5) : 1
  const tall = notes.length ? 0.5 : 0.66
  const room = column ? { x, y, w: w * (round ? 1 : wideShare), h: round ? 0.36 * H : h } : { x, y, w, h: h * tall }
  const scaleAt = room.y + room.h - 3 * u
  const most = Math.min((room.h - 8 * u) / 1.26, (room.w * 0.96) / em(figure))
  const node = write(
    layer,
    figure,
    { ...room, h: room.h - 8 * u },
    { most, colour: theme.accent, weight: 900, down: 1 },
  )
  tl.set(node, { opacity: 0 }, start)
  tl.fromTo(node, { y: -7 * u }, { y: 0, duration: 0.26, ease: 'power3.in' }, told[0] - 0.1)
  tl.to(node, { opacity: 1, duration: 0.12 }, told[0] - 0.1)
  tl.fromTo(
    node,
    { scaleY: 0.86, transformOrigin: '50% 100%' },
    { scaleY: 1, duration: 0.8, ease: 'elastic.out(1.1,.4)' },
    told[0] + 0.16,
  )
  const [, before, digits, after] = /^([^\d]*)(\d+)([^\d].*|)$/.exec(figure) || []
  if (digits && !/[:：.]/.test(figure)) {
    const count = { now: 0 }
    const show = () => {
      node.textContent = before + Math.round(count.now) + after
    }
    tl.fromTo(count, { now: 0 }, { now: Number(digits), duration: 0.9, ease: 'power3.out', onUpdate: show }, told[0])
  }
  // The scale runs, slows down, and creeps on.
  const step = 3.2 * u
  const marks = add(sheet, 'g', {})
  const clip = add(add(sheet, 'defs', {}), 'clipPath', { id: `${scene.id}-scale` })
  add(clip, 'rect', { x: room.x, y: scaleAt - 4 * u, width: room.w, height: 8 * u })
  const hole = add(sheet, 'g', { 'clip-path': `url(#${scene.id}-scale)` })
  hole.appendChild(marks)
  const count = Math.ceil(room.w / step) + 46
  for (let i = 0; i < count; i++)
    add(marks, 'path', {
      ...{ d: `M${room.x + i * step} ${scaleAt}v${(i % 5 ? 2.2 : 4) * u}`, 'stroke-width': 0.6 * u },
      ...{ stroke: i % 5 ? theme.text : theme.accent, opacity: i % 5 ? 0.45 : 1 },
    })
  tl.fromTo(marks, { x: 0 }, { x: -30 * step, duration: told[0] + 0.9 - start, ease: 'power2.out' }, start)
  tl.to(marks, { x: -44 * step, duration: end - told[0] - 0.9, ease: 'none' }, told[0] + 0.9)
  for (let i = 0; i < 7; i++) {
    const [fromX, angle] = [room.x + room.w * 0.3, Math.PI * (1.08 + i * 0.14)]
    const [dx, dy] = [Math.cos(angle), Math.sin(angle) * 0.35]
    const ray = {
      d: `M${fromX + dx * 20 * u} ${scaleAt - 2 * u + dy * 6 * u}l${dx * 7 * u} ${dy * 7 * u}`,
      stroke: theme.accent,
    }
    const spark = add(hole, 'path', { ...ray, 'stroke-width': 0.8 * u, 'stroke-linecap': 'round', opacity: 0 })
    tl.fromTo(
      spark,
      { opacity: 1, x: 0 },
      { opacity: 0, x: dx * 8 * u, duration: 0.5, ease: 'power2.out' },
      told[0] + 0.16,
    )
  }
  const list = column
    ? round
      ? { x, y: 0.64 * H, w: 0.63 * W, h: 0.175 * H }
      : { x: x + w * wideShare + 3 * u, y, w: w * (1 - wideShare) - 3 * u, h }
    : { x, y: y + h * 0.54, w: 0.63 * W, h: h * 0.44 }
  const places = cells(list, Math.max(1, notes.length), round)
  const size = notes.length && fitAll(notes, places, 12 * u)
  notes.forEach((note, i) => {
    rise(write(layer, note, places[i], { most: size }), told[i + 1])
  })
}
