// Tape runs across the way. Nothing is crossed out: what a warning lists is as often what to do instead.
const warning = scene => {
  const room = open(scene)
  const { start, end, told, split, board } = room
  const [art, list] = split(0.26)
  const drawing = board(art, 'loud')
  const [x, y] = [art.w / 2, art.h / 2]
  const band = Math.min(7 * u, art.h * 0.16)
  ;[band / 2, art.h - band / 2].forEach((at, i) => {
    const bars = add(drawing, 'path', {
      d: `M${-30 * u} ${at}H${art.w + 30 * u}`,
      stroke: onAccent,
      'stroke-width': band,
      'stroke-dasharray': `${band * 0.8} ${band * 0.8}`,
    })
    const far = band * 1.6 * Math.ceil((end - start) * 0.9) * (i ? 1 : -1)
    tl.fromTo(bars, { strokeDashoffset: 0 }, { strokeDashoffset: far, duration: end - start, ease: 'none' }, start)
  })
  const r = Math.min(art.w, art.h - 2 * band) * 0.44
  const sign = add(drawing, 'g', { 'data-role': 'icon' })
  const corner = angle => `${x + r * Math.sin(angle)} ${y + r * 0.2 - r * Math.cos(angle)}`
  const line = { stroke: onAccent, 'stroke-width': r * 0.2, 'stroke-linejoin': 'round', 'stroke-linecap': 'round' }
  add(sign, 'path', { ...line, d: `M${corner(0)}L${corner(2.094)}L${corner(4.189)}Z`, fill: 'none' })
  add(sign, 'path', { ...line, d: `M${x} ${y - r * 0.24}v${r * 0.4}M${x} ${y + r * 0.42}v1`, fill: 'none' })
  pop(sign, start + 0.15)
  told.forEach(at => {
    const shaken = { rotation: 7, svgOrigin: `${x} ${y}`, duration: 0.07, repeat: 5, yoyo: true, ease: 'sine.inOut' }
    tl.to(sign, shaken, at)
  })
  tell(room, list)
}
