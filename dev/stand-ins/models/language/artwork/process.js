// One stream runs through all steps, and reaches each when the voice does.
const process = scene => {
  const { start, end, round, items, told, layer, sheet, whole } = open(scene)
  const rows = cells(whole, items.length, round)
  const r = Math.min(7.6 * u, rows[0].h * 0.33)
  const places = rows.map(({ x, y, w, h }) => ({ x: x + 3.6 * r, y, w: w - 3.6 * r, h }))
  const most = fitAll(items, places, 11 * u)
  const points = rows.map(({ x, y, h }, i) => [x + r * (i % 2 ? 2.1 : 1.1), y + h / 2])
  points.forEach(([x, y], i) => {
    const [fromX, fromY] = (points[i - 1] && rows[i - 1].x === rows[i].x && points[i - 1]) || [
      x,
      y - Math.min(rows[0].h / 2, 2.6 * r),
    ]
    const bend = fromY < y ? (y - fromY) * 0.5 : 0
    const d = `M${fromX} ${fromY}C${fromX} ${fromY + bend} ${x} ${y - bend} ${x} ${y}`
    const begins = Math.max(start + 0.2, told[i] - 0.55)
    stream(sheet, d, r * 0.42, { at: begins, takes: told[i] - begins + 0.05, end })
  })
  points.forEach(([x, y], i) => {
    const stop = add(sheet, 'g', {})
    const halo = add(stop, 'circle', { cx: x, cy: y, r, fill: 'none', stroke: theme.accent, 'stroke-width': 0.5 * u })
    add(stop, 'circle', { cx: x, cy: y, r, fill: theme.accent })
    const size = r * 1.05
    const number = {
      x,
      y: y + size * 0.36,
      'font-size': size,
      'font-weight': 900,
      'text-anchor': 'middle',
      fill: onAccent,
    }
    if (size >= least) add(stop, 'text', number).textContent = i + 1
    else add(stop, 'circle', { cx: x, cy: y, r: r * 0.4, fill: onAccent })
    pop(stop, told[i])
    tl.fromTo(
      halo,
      { attr: { r }, opacity: 0.9 },
      { attr: { r: r * 1.45 }, opacity: 0, duration: 1.3, repeat: turns(told[i], end, 1.3), ease: 'sine.out' },
      told[i],
    )
    rise(write(layer, items[i], places[i], { most }), told[i] + 0.08)
  })
}
