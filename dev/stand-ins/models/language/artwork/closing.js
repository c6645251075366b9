// What stays: the words fill the frame, and something asks to be pressed.
const closing = scene => {
  const room = open(scene)
  const { start, end, split, board } = room
  const [art, list] = split(0.34)
  const drawing = board(art)
  const [x, y] = [art.w / 2, art.h / 2]
  const r = Math.min(art.w, art.h) * 0.29
  const late = [0.4, 0.9, 1.4].map(after => start + after).filter(at => at + 1.5 < end)
  late.forEach(at => {
    const ring = add(drawing, 'circle', { cx: x, cy: y, r, fill: 'none', stroke: theme.accent, 'stroke-width': u })
    const grown = { attr: { r: r * 2.4 }, opacity: 0, duration: 1.5, repeat: turns(at, end, 1.5), ease: 'sine.out' }
    tl.fromTo(ring, { attr: { r }, opacity: 0.9 }, grown, at)
    tl.set(ring, { opacity: 0 }, start)
  })
  const button = add(drawing, 'g', { 'data-role': 'icon' })
  add(button, 'circle', { cx: x, cy: y, r, fill: theme.accent })
  const heart = `M${x} ${y + r * 0.5}C${x - r * 1.05} ${y - r * 0.1} ${x - r * 0.45} ${y - r * 0.78} ${x} ${y - r * 0.25}C${x + r * 0.45} ${y - r * 0.78} ${x + r * 1.05} ${y - r * 0.1} ${x} ${y + r * 0.5}Z`
  add(button, 'path', { d: heart, fill: onAccent })
  pop(button, start + 0.15)
  const pressed = { scale: 0.86, duration: 0.16, yoyo: true, repeatDelay: 0.59, ease: 'power2.inOut' }
  tl.to(button, { ...pressed, repeat: turns(start + 1, end, 1.5) * 2 + 1 }, start + 1)
  tell(room, list, { most: 34 * u })
}
