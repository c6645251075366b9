// One stream runs through all steps, and reaches each when the voice does.
const process = scene => {
  const { start, end, round, items, told, layer, sheet, whole } = open(scene)
  const rows = cells(whole, items.length, round)
  const r = Math.min(9.5 * u, rows[0].h * 0.33)
  const points = rows.map(({ x, y, h }, i) => [x + r * (i % 2 ? 2.1 : 1.1), y + h / 2])
  points.forEach(([x, y], i) => {
    const [fromX, fromY] = points[i - 1] || [x, y - Math.min(rows[0].h / 2, 2.6 * r)]
    const bend = fromY < y ? (y - fromY) * 0.5 : 0
    const d = `M${fromX} ${fromY}C${fromX} ${fromY + bend} ${x} ${y - bend} ${x} ${y}`
    const begins = Math.max(start + 0.2, told[i] - 0.55)
    stream(sheet, d, r * 0.42, { at: begins, takes: told[i] - begins + 0.05, end })
  })
  points.forEach(([x, y], i) => {
    const stop = add(sheet, 'g', {})
    const halo = add(stop, 'circle', { cx: x, cy: y, r, fill: 'none', stroke: theme.accent, 'stroke-width': 0.5 * u })
    add(stop, 'circle', { cx: x, cy: y, r, fill: theme.accent })
    const size = Math.max(least, r * 1.05)
    const number = {
      x,
      y: y + size * 0.36,
      'font-size': size,
      'font-weight': 900,
      'text-anchor': 'middle',
      fill: onAccent,
    }
    add(stop, 'text', number).textContent = i + 1
    pop(stop, told[i])
    const left = Math.max(1, Math.ceil((end - told[i]) / 1.3))
    tl.fromTo(
      halo,
      { attr: { r }, opacity: 0.9 },
      { attr: { r: r * 1.45 }, opacity: 0, duration: 1.3, repeat: left, ease: 'sine.out' },
      told[i],
    )
    const { x: from, w, h } = rows[i]
    const place = { x: from + 3.7 * r, y: rows[i].y, w: w - 3.7 * r, h }
    rise(write(layer, items[i], place, { most: 10.5 * u }), told[i] + 0.08)
  })
}
