// What stays: the words land, a marker runs beneath them, and something asks to be pressed.
const closing = scene => {
  const { start, end, round, items, told, layer, sheet, split } = open(scene)
  const [art, list] = split(0.42)
  const [x, y] = [art.x + art.w / 2, art.y + art.h / 2]
  const r = Math.min(art.w, art.h) * 0.22
  ;[0, 0.5, 1].forEach(late => {
    const ring = add(sheet, 'circle', { cx: x, cy: y, r, fill: 'none', stroke: theme.accent, 'stroke-width': 0.9 * u })
    tl.fromTo(
      ring,
      { attr: { r }, opacity: 0.9 },
      {
        attr: { r: r * 2.1 },
        opacity: 0,
        duration: 1.5,
        repeat: turns(start + 0.4 + late, end, 1.5),
        ease: 'sine.out',
      },
      start + 0.4 + late,
    )
    tl.set(ring, { opacity: 0 }, start)
  })
  const button = add(sheet, 'g', { 'data-role': 'icon' })
  add(button, 'circle', { cx: x, cy: y, r, fill: theme.accent })
  const heart = `M${x} ${y + r * 0.5}C${x - r * 1.05} ${y - r * 0.1} ${x - r * 0.45} ${y - r * 0.78} ${x} ${y - r * 0.25}C${x + r * 0.45} ${y - r * 0.78} ${x + r * 1.05} ${y - r * 0.1} ${x} ${y + r * 0.5}Z`
  add(button, 'path', { d: heart, fill: onAccent })
  pop(button, start + 0.3)
  tl.to(
    button,
    {
      scale: 0.86,
      duration: 0.16,
      repeat: turns(start + 1, end, 1.5) * 2 + 1,
      yoyo: true,
      repeatDelay: 0.59,
      ease: 'power2.inOut',
    },
    start + 1,
  )
  const places = cells(list, items.length, round)
  const most = fitAll(items, places, 14 * u)
  places.forEach((cell, i) => {
    const node = write(layer, items[i], cell, { most, weight: 900 })
    const [left, width, foot] = [
      parseFloat(node.style.left),
      parseFloat(node.style.width),
      parseFloat(node.style.top) + parseFloat(node.style.height),
    ]
    const marker = {
      d: `M${left} ${foot - 0.8 * u}h${width}`,
      stroke: theme.accent,
      'stroke-width': 1.5 * u,
      'stroke-opacity': 0.55,
    }
    const line = add(sheet, 'path', marker)
    tl.fromTo(
      line,
      { scaleX: 0, transformOrigin: '0 50%' },
      { scaleX: 1, duration: 0.7, ease: 'power2.inOut' },
      told[i] + 0.35,
    )
    tl.fromTo(
      node,
      { opacity: 0, scale: 1.18, transformOrigin: '0 50%' },
      { opacity: 1, scale: 1, duration: 0.35, ease: 'power4.out' },
      told[i],
    )
  })
}
