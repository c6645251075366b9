// A picture of the user's own, looked at more and more closely, with what is said about it.
const picture = scene => {
  const { start, end, round, items, told, layer, sheet, split, whole } = open(scene)
  const film = scene.kind === 'video'
  const [art, words] = split(0.62)
  const list = film && round ? { x: whole.x, y: 0.61 * H, w: 0.63 * W, h: 0.205 * H } : words
  if (!film) {
    const { width = 4, height = 3 } = scene.size
    const scale = Math.min(art.w / width, art.h / height) * 0.96
    const [w, h] = [width * scale, height * scale]
    const [x, y] = [art.x + (art.w - w) / 2, art.y + (art.h - h) / 2]
    const frame = add(layer, 'div', {
      style: `left:${x}px;top:${y}px;width:${w}px;height:${h}px;overflow:hidden;border-radius:${theme.radius * W}px`,
    })
    const image = stage.querySelector(`#${scene.id} img`)
    frame.appendChild(image)
    image.setAttribute('style', `left:0;top:0;width:${w}px;height:${h}px`)
    tl.fromTo(
      frame,
      { opacity: 0, scale: 0.92 },
      { opacity: 1, scale: 1, duration: 0.5, ease: 'power3.out' },
      start + 0.2,
    )
    tl.fromTo(image, { scale: 1 }, { scale: 1.12, duration: end - start, ease: 'none' }, start)
    const corner = 5 * u
    const out = 1.3 * u
    const corners = `M${x - out} ${y + corner}V${y - out}H${x + corner}M${x + w + out} ${y + h - corner}V${y + h + out}H${x + w - corner}`
    const line = add(sheet, 'path', { d: corners, fill: 'none', stroke: theme.accent, 'stroke-width': 0.9 * u })
    tl.fromTo(line, { opacity: 0 }, { opacity: 1, duration: 0.3 }, start + 0.6)
  }
  const rows = cells(list, items.length, round)
  const places = rows.map(cell => ({ ...cell, x: cell.x + 3.4 * u, w: cell.w - 3.4 * u }))
  const most = fitAll(items, places, 9 * u)
  rows.forEach((cell, i) => {
    const mark = add(sheet, 'rect', {
      x: cell.x,
      y: cell.y + cell.h * 0.3,
      width: 1.2 * u,
      height: cell.h * 0.4,
      fill: theme.accent,
    })
    tl.fromTo(mark, { scaleY: 0, transformOrigin: '50% 0' }, { scaleY: 1, duration: 0.4 }, told[i])
    rise(write(layer, items[i], places[i], { most }), told[i] + 0.05)
  })
}
