// A whole that is cut into its parts; each one comes forward when it is named.
const parts = scene => {
  const { start, end, round, items, told, layer, sheet, split } = open(scene)
  const [art, list] = split(0.44)
  const [x, y] = [art.x + art.w / 2, art.y + art.h / 2]
  const r = Math.min(art.w, art.h) * 0.36
  const width = r * 0.52
  const said = items.map(item => Number((/(\d+)\s*%/.exec(item) || [])[1]) || 0)
  const known = said.reduce((sum, share) => sum + share, 0)
  const shares =
    known && known <= 100 && said.every(Boolean)
      ? [...said, 100 - known].filter(Boolean)
      : items.map(() => 100 / items.length)
  const wheel = add(sheet, 'g', {})
  tl.fromTo(
    wheel,
    { rotation: -70, svgOrigin: `${x} ${y}` },
    { rotation: 50, duration: end - start, ease: 'none' },
    start,
  )
  let from = 0
  shares.forEach((share, i) => {
    const [a, b] = [from, from + share].map(part => (part / 100) * 2 * Math.PI)
    from += share
    const gap = 0.045
    const at = angle => `${x + r * Math.sin(angle)} ${y - r * Math.cos(angle)}`
    const d = `M${at(a + gap)}A${r} ${r} 0 ${b - a > Math.PI ? 1 : 0} 1 ${at(b - gap)}`
    const part = add(wheel, 'path', {
      d,
      fill: 'none',
      stroke: theme.text,
      'stroke-opacity': 0.16,
      'stroke-width': width,
    })
    if (!items[i]) return
    const lit = add(wheel, 'path', {
      d,
      fill: 'none',
      stroke: theme.accent,
      'stroke-width': width,
      pathLength: 1,
      'stroke-dasharray': '1 1.1',
    })
    const [dx, dy] = [Math.sin((a + b) / 2) * r * 0.13, -Math.cos((a + b) / 2) * r * 0.13]
    tl.fromTo(
      lit,
      { strokeDashoffset: 1.05 },
      { strokeDashoffset: 0, duration: 0.6, ease: 'power2.inOut' },
      told[i] - 0.1,
    )
    tl.to([part, lit], { x: dx, y: dy, duration: 0.5, ease: 'back.out(2)' }, told[i] + 0.25)
    if (i < items.length - 1) tl.to(lit, { strokeOpacity: 0.5, duration: 0.4 }, told[i + 1])
  })
  const rows = cells(list, items.length, round)
  const size = Math.min(2.6 * u, rows[0].h * 0.2)
  const places = rows.map(cell => ({ ...cell, x: cell.x + size + 2.2 * u, w: cell.w - size - 2.2 * u }))
  const most = fitAll(items, places, 10 * u)
  rows.forEach((cell, i) => {
    const mark = add(sheet, 'rect', {
      x: cell.x,
      y: cell.y + cell.h / 2 - size,
      width: size,
      height: 2 * size,
      fill: theme.accent,
    })
    tl.fromTo(
      mark,
      { scaleY: 0, transformOrigin: '50% 50%' },
      { scaleY: 1, duration: 0.4, ease: 'back.out(2)' },
      told[i],
    )
    rise(write(layer, items[i], places[i], { most }), told[i] + 0.05)
  })
}
