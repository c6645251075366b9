// Bars that grow from the edge, each longer than the one before; the last one goes on growing.
const growth = scene => {
  const room = open(scene)
  const { start, end, round, items, told, layer, whole } = room
  const h = whole.h / items.length
  const right = i => (round && whole.y + h * (i + 1) > 0.64 * H ? 0.7 * W : W - 3 * u)
  items.forEach((item, i) => {
    const last = i === items.length - 1
    const place = { x: 0, y: whole.y + h * i, w: W, h: h - 0.6 * u }
    if (round) {
      const waits = ground(layer, place, 'calm')
      paint(waits, 'calm')
      come(waits, start + 0.05 * i)
    }
    const long = W * (0.62 + (0.3 * (i + 1)) / items.length)
    const bar = ground(layer, place, 'loud')
    const fill = add(bar, 'div', { style: area({ x: 0, y: 0, w: long, h: place.h }) })
    paint(fill, 'loud')
    paint(bar, 'loud')
    bar.style.backgroundColor = 'transparent'
    tl.fromTo(
      fill,
      { scaleX: 0.2, transformOrigin: '0 50%' },
      { scaleX: 1, duration: 0.8, ease: 'power3.out' },
      told[i],
    )
    tl.to(
      fill,
      { width: last ? W : long + 2 * u, duration: Math.max(0.2, end - told[i] - 0.9), ease: 'none' },
      told[i] + 0.85,
    )
    const edge = add(canvas(bar, place), 'path', {
      ...{ d: `M0 ${0.5 * u}H${long}`, stroke: 'currentColor', 'stroke-width': u },
      'stroke-dasharray': `${3 * u} ${2 * u}`,
    })
    const far = -5 * u * Math.ceil((end - told[i]) * 2)
    tl.fromTo(edge, { strokeDashoffset: 0 }, { strokeDashoffset: far, duration: end - told[i], ease: 'none' }, told[i])
    const w = Math.min(long - 3 * u, right(i)) - side
    write(bar, item, { x: side, y: 1.6 * u, w, h: place.h - 2.8 * u }, { most: 24 * u })
    come(bar, told[i], 'left', 0.6)
    if (!last) {
      tl.to(fill, { backgroundColor: theme.background, duration: 0.3 }, told[i + 1])
      tl.to(bar, { color: theme.text, duration: 0.3 }, told[i + 1])
    }
    if (!round) go(bar, end - 0.3)
  })
}
