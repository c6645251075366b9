// Tape is drawn across the way, and what must not be done is crossed out.
const warning = scene => {
  const { start, end, round, items, told, layer, sheet, split } = open(scene)
  const [art, list] = split(0.4)
  const band = Math.min(8 * u, art.h * 0.2)
  const [x, y] = [art.x + art.w / 2, art.y + art.h * 0.48]
  const r = Math.min(art.w * 0.4, art.h * 0.4)
  if (round && !wide)
    [art.y + band * 0.5, art.y + art.h - band * 0.6].forEach((at, i) => {
      const tape = add(sheet, 'path', { d: `M${-band} ${at}H${W + band}`, stroke: theme.accent, 'stroke-width': band })
      const bars = add(sheet, 'path', {
        ...{ d: `M${-30 * u} ${at}H${W + 30 * u}`, stroke: theme.background, 'stroke-width': band * 1.02 },
        'stroke-dasharray': `${band * 0.7} ${band * 0.9}`,
      })
      tl.fromTo(
        [tape, bars],
        { scaleX: 0, transformOrigin: i ? '100% 50%' : '0 50%' },
        { scaleX: 1, duration: 0.5, ease: 'power3.out' },
        start + 0.2 + i * 0.1,
      )
      const far = band * 1.6 * Math.ceil((end - start) * 0.9)
      tl.fromTo(
        bars,
        { strokeDashoffset: 0 },
        { strokeDashoffset: i ? far : -far, duration: end - start, ease: 'none' },
        start,
      )
    })
  const sign = add(sheet, 'g', { 'data-role': 'icon' })
  const corner = angle => `${x + r * Math.sin(angle)} ${y + r * 0.12 - r * Math.cos(angle)}`
  const line = { stroke: theme.accent, 'stroke-width': r * 0.2, 'stroke-linejoin': 'round', 'stroke-linecap': 'round' }
  add(sign, 'path', { ...line, d: `M${corner(0)}L${corner(2.094)}L${corner(4.189)}Z`, fill: theme.background })
  add(sign, 'path', { ...line, d: `M${x} ${y - r * 0.32}v${r * 0.42}M${x} ${y + r * 0.38}v1`, fill: 'none' })
  pop(sign, start + 0.25, 0.3)
  told.forEach(at => {
    tl.to(sign, { rotation: 7, svgOrigin: `${x} ${y}`, duration: 0.07, repeat: 5, yoyo: true, ease: 'sine.inOut' }, at)
  })
  const last = told[told.length - 1] + 0.5
  tl.to(
    sign,
    { scale: 1.07, duration: 0.6, repeat: turns(last, end, 1.2) * 2 + 1, yoyo: true, ease: 'sine.inOut' },
    last,
  )
  const rows = cells(list, items.length, round)
  const size = Math.min(3.2 * u, rows[0].h * 0.2)
  const places = rows.map(cell => ({ ...cell, x: cell.x + 2 * size + 2.4 * u, w: cell.w - 2 * size - 2.4 * u }))
  const most = fitAll(items, places, 10 * u)
  rows.forEach((cell, i) => {
    const [cx, cy] = [cell.x + size, cell.y + cell.h / 2]
    const stroke = {
      stroke: theme.accent,
      'stroke-width': size * 0.42,
      'stroke-linecap': 'round',
      pathLength: 1,
      'stroke-dasharray': '1 1.2',
    }
    ;[1, -1].forEach((way, k) => {
      const d = `M${cx - size * way * 0.8} ${cy - size * 0.8}L${cx + size * way * 0.8} ${cy + size * 0.8}`
      const cross = add(sheet, 'path', { ...stroke, d, opacity: 0 })
      tl.set(cross, { opacity: 1 }, told[i] + k * 0.14)
      tl.fromTo(
        cross,
        { strokeDashoffset: 1.1 },
        { strokeDashoffset: 0, duration: 0.2, ease: 'power2.out' },
        told[i] + k * 0.14,
      )
    })
    rise(write(layer, items[i], places[i], { most }), told[i] + 0.05)
  })
}
