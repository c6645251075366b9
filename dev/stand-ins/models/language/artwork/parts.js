// A whole that is cut into its parts; each one comes forward when it is named.
const parts = scene => {
  const room = open(scene)
  const { start, end, items, told, split, board } = room
  const [art, list] = split(0.42)
  const drawing = board(art)
  const [x, y] = [art.w / 2, art.h / 2]
  const r = Math.min(art.w, art.h) * 0.32
  const width = r * 0.62
  const said = items.map(item => Number((/(\d+)\s*%/.exec(item) || [])[1]) || 0)
  const known = said.reduce((sum, share) => sum + share, 0)
  const shares =
    known && known <= 100 && said.every(Boolean)
      ? [...said, 100 - known].filter(Boolean)
      : items.map(() => 100 / items.length)
  const wheel = add(drawing, 'g', {})
  const turned = { rotation: 50, duration: end - start, ease: 'none' }
  tl.fromTo(wheel, { rotation: -70, svgOrigin: `${x} ${y}` }, turned, start)
  let from = 0
  shares.forEach((share, i) => {
    const [a, b] = [from, from + share].map(part => (part / 100) * 2 * Math.PI)
    from += share
    const gap = shares.length > 1 ? 0.045 : 0.001
    const at = angle => `${x + r * Math.sin(angle)} ${y - r * Math.cos(angle)}`
    const arc = { d: `M${at(a + gap)}A${r} ${r} 0 ${b - a > Math.PI ? 1 : 0} 1 ${at(b - gap)}`, fill: 'none' }
    const part = add(wheel, 'path', { ...arc, stroke: theme.text, 'stroke-opacity': 0.16, 'stroke-width': width })
    if (!items[i]) return
    const stroke = { stroke: theme.accent, 'stroke-width': width, pathLength: 1, 'stroke-dasharray': '1 1.1' }
    const lit = add(wheel, 'path', { ...arc, ...stroke })
    const [dx, dy] = [Math.sin((a + b) / 2) * r * 0.16, -Math.cos((a + b) / 2) * r * 0.16]
    const drawn = { strokeDashoffset: 0, duration: 0.6, ease: 'power2.inOut' }
    tl.fromTo(lit, { strokeDashoffset: 1.05 }, drawn, told[i] - 0.1)
    tl.to([part, lit], { x: dx, y: dy, duration: 0.5, ease: 'back.out(2)' }, told[i] + 0.25)
    if (i < items.length - 1) tl.to(lit, { strokeOpacity: 0.45, duration: 0.4 }, told[i + 1])
  })
  tell(room, list)
}
