// Two sides of a seesaw. The second one weighs more.
const contrast = scene => {
  const { start, end, round, items, told, layer, whole, board } = open(scene)
  const { y, h } = whole
  const base = board(whole)
  const middle = W / 2
  const plank = round ? h * (wide ? 0.58 : 0.66) : h * 0.9
  const floor = round ? h : h * 1.02
  const arm = W * 0.25
  const lift = (round ? 0.05 : 0.025) * (wide ? H : W)
  const angle = Math.asin(lift / arm)
  const foot = (floor - plank) * 0.6
  add(base, 'path', {
    d: `M${middle} ${plank}L${middle + foot} ${floor}H${middle - foot}Z`,
    fill: theme.text,
  })
  const beam = add(base, 'path', { d: `M0 ${plank}H${W}`, stroke: theme.text, 'stroke-width': 2.4 * u })
  const sides = items.map((item, i) => {
    const w = W / 2 - 0.3 * u
    const place = { x: i * (w + 0.6 * u), y: y + lift, w, h: plank - lift - 1.2 * u }
    const node = ground(layer, place, i ? 'loud' : 'deep')
    paint(node, i ? 'loud' : 'deep')
    const [name, more] = item.split('：')
    const inner = { x: 4 * u, y: 2 * u, w: w - 8 * u, h: place.h - 4 * u }
    if (!more || place.h < least * 3.6) write(node, item, inner, { most: 30 * u })
    else {
      write(node, name, { ...inner, h: inner.h * 0.6 }, { most: 30 * u })
      write(node, more, { ...inner, y: inner.y + inner.h * 0.64, h: inner.h * 0.36 }, { most: 13 * u })
    }
    come(node, told[i], i ? 'right' : 'left', 0.35)
    if (!round) go(node, end - 0.3, i ? 'left' : 'right')
    return node
  })
  const tip = (slope, at, duration, ease) => {
    tl.to(beam, { rotation: (slope * 180) / Math.PI, svgOrigin: `${middle} ${plank}`, duration, ease }, at)
    sides.forEach((node, i) => {
      if (told[i] < at + 0.01) tl.to(node, { y: Math.sin(slope) * arm * (i ? 1 : -1), duration, ease }, at)
    })
  }
  told.forEach((at, i) => {
    tip(i ? angle : -angle, at, 0.7, 'back.out(1.8)')
  })
  // It goes on swaying, less and less.
  const rest = end - told[1] - 1.1
  for (let i = 0; i < Math.floor(rest / 0.8); i++)
    tip(i % 2 ? angle : angle * (1 - 0.5 / (1 + i * 0.15)), told[1] + 0.75 + i * 0.8, 0.8, 'sine.inOut')
}
