// Two sides of a seesaw. The first one has the whole frame until there is a second, which weighs more. Upright frames
// are too narrow for two.
const contrast = scene => {
  const room = open(scene)
  if (!wide) return tell(room, room.whole)
  const { end, round, items, told, layer, whole } = room
  const { y, h } = whole
  const [first, at] = told
  if (at - first >= SEEN) {
    const alone = say(room, items[0], whole)
    come(alone, first)
    go(alone, at - 0.3)
  }
  const begins = at - first >= SEEN ? at : first
  const base = ground(layer, whole, 'calm')
  paint(base, 'calm')
  come(base, begins, 'bottom', 0.3)
  if (!round) go(base, end - 0.3)
  const drawing = canvas(base, whole)
  const middle = W / 2
  const plank = round ? h * (wide ? 0.58 : 0.66) : h * 0.9
  const floor = round ? h : h * 1.02
  const arm = W * 0.25
  const lift = (round ? 0.05 : 0.025) * (wide ? H : W)
  const slope = Math.asin(lift / arm)
  const foot = (floor - plank) * 0.6
  add(drawing, 'path', { d: `M${middle} ${plank}L${middle + foot} ${floor}H${middle - foot}Z`, fill: theme.text })
  const beam = add(drawing, 'path', { d: `M0 ${plank}H${W}`, stroke: theme.text, 'stroke-width': 2.4 * u })
  const sides = items.map((item, i) => {
    const w = W / 2 - 0.3 * u
    const place = { x: i * (w + 0.6 * u), y: y + lift, w, h: plank - lift - 1.2 * u }
    const node = ground(layer, place, i ? 'loud' : 'deep')
    paint(node, i ? 'loud' : 'deep')
    const [name, value] = item.split('：')
    const inner = { x: 4 * u, y: 2 * u, w: w - 8 * u, h: place.h - 4 * u }
    if (!value || place.h < least * 3.6) write(node, item, inner)
    else {
      write(node, name, { ...inner, h: inner.h * 0.34 }, { most: 11 * u })
      write(node, value, { ...inner, y: inner.y + inner.h * 0.38, h: inner.h * 0.62 })
    }
    come(node, i ? at : begins, i ? 'right' : 'left', 0.35)
    if (!round) go(node, end - 0.3, i ? 'left' : 'right')
    return node
  })
  const tip = (angle, at, duration, ease) => {
    tl.to(beam, { rotation: (angle * 180) / Math.PI, svgOrigin: `${middle} ${plank}`, duration, ease }, at)
    sides.forEach((node, i) => {
      tl.to(node, { y: Math.sin(angle) * arm * (i ? 1 : -1), duration, ease }, at)
    })
  }
  tip(slope, at + 0.1, 0.7, 'back.out(1.8)')
  // It goes on swaying, less and less.
  for (let i = 0; i < Math.floor((end - at - 1.2) / 0.8); i++)
    tip(i % 2 ? slope : slope * (1 - 0.5 / (1 + i * 0.15)), at + 0.85 + i * 0.8, 0.8, 'sine.inOut')
}
