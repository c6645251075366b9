// Stairs: each thing that is said is a step higher, and something climbs them.
const growth = scene => {
  const { start, end, round, items, told, layer, sheet, whole } = open(scene)
  const count = items.length
  const { x: left, y: highest, w: across, h: down } = whole
  const beside = down / count < least * 2.1
  const rows = cells(whole, count, round).reverse()
  const r = beside ? down * 0.08 : Math.min(3.6 * u, rows[0].h * 0.2)
  const steps = items.map((_, i) => {
    if (beside) {
      const y = highest + 2.6 * r + (count - 1 - i) * Math.min(3 * u, (0.2 * down) / count)
      return { x: left + (across * i) / count, y, w: across / count - u, h: highest + down - y }
    }
    const { x, y, w, h } = rows[i]
    const indent = i * Math.min(7 * u, (0.22 * w) / count)
    return { x: x + indent, y: y + 2.3 * r, w: w - indent, h: h - 2.5 * r }
  })
  const places = steps.map(({ x, y, w, h }) => ({ x: x + 2.5 * u, y, w: w - 5 * u, h }))
  const most = fitAll(items, places, 10 * u)
  steps.forEach(({ x, y, w, h }, i) => {
    const last = i === count - 1
    const slab = add(sheet, 'rect', {
      x,
      y,
      width: w,
      height: h,
      rx: theme.radius * W * 0.6,
      fill: last ? theme.accent : theme.panel,
    })
    const edge = add(sheet, 'path', {
      d: `M${x} ${y}h${w}`,
      stroke: theme.accent,
      'stroke-width': 0.9 * u,
      'stroke-dasharray': `${3 * u} ${2 * u}`,
    })
    tl.fromTo(
      slab,
      { scaleX: 0, transformOrigin: '0 50%' },
      { scaleX: 1, duration: 0.5, ease: 'power3.out' },
      told[i] - 0.15,
    )
    tl.fromTo(edge, { opacity: 0 }, { opacity: 1, duration: 0.3 }, told[i] + 0.2)
    tl.fromTo(
      edge,
      { strokeDashoffset: 0 },
      { strokeDashoffset: -5 * u * Math.ceil(end - told[i]), duration: end - told[i], ease: 'none' },
      told[i],
    )
    rise(write(layer, items[i], places[i], { most, colour: last ? onAccent : theme.text }), told[i] + 0.1, u)
  })
  const ball = add(sheet, 'circle', { r, fill: theme.accent, stroke: theme.background, 'stroke-width': 0.6 * u })
  const stand = ({ x, y }) => ({ cx: x + 1.6 * r, cy: y - r - 0.6 * u })
  tl.set(ball, { attr: stand(steps[0]) }, start)
  tl.fromTo(ball, { opacity: 0 }, { opacity: 1, duration: 0.2 }, told[0])
  steps.slice(1).forEach((step, i) => {
    const [from, to] = [stand(steps[i]), stand(step)]
    tl.to(ball, { attr: { cx: to.cx }, duration: 0.5, ease: 'none' }, told[i + 1] - 0.1)
    tl.to(
      ball,
      { attr: { cy: Math.min(from.cy, to.cy) - r * 0.5 }, duration: 0.28, ease: 'power2.out' },
      told[i + 1] - 0.1,
    )
    tl.to(ball, { attr: { cy: to.cy }, duration: 0.22, ease: 'power2.in' }, told[i + 1] + 0.18)
  })
  const rests = Math.floor((end - told[count - 1] - 0.7) / 0.6)
  const { cy } = stand(steps[count - 1])
  if (rests > 0)
    tl.to(
      ball,
      { attr: { cy: cy - r * 0.8 }, duration: 0.3, repeat: rests * 2 - 1, yoyo: true, ease: 'sine.out' },
      told[count - 1] + 0.5,
    )
}
