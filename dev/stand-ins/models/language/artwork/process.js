// One stream runs down the steps, and reaches each when the voice does.
const process = scene => {
  const room = open(scene)
  const { end, items } = room
  const mark = (into, { x, y, r }, at, i) => {
    const size = Math.max(least, r * 2)
    const place = { x: x - size / 2, y: y - (size * LINE_HEIGHT) / 2, w: size, h: size * LINE_HEIGHT }
    write(into.parentNode, String((scene.countsFrom || 1) + i), place, { most: size, align: 0.5 })
    const flow = add(into, 'path', {
      d: `M${1.7 * u} ${-u}V${2 * y + u}`,
      stroke: 'currentColor',
      'stroke-width': 1.5 * u,
      'stroke-dasharray': `${3 * u} ${2 * u}`,
    })
    const far = -5 * u * Math.ceil((end - at) * 2)
    tl.fromTo(flow, { strokeDashoffset: 0 }, { strokeDashoffset: far, duration: end - at, ease: 'none' }, at)
  }
  tell(room, room.whole, items.length > 1 ? { mark } : {})
}
