// Two sides of a seesaw. The second one weighs more.
const contrast = scene => {
  const { end, round, items, told, layer, sheet, whole } = open(scene)
  const { x, y, w, h } = whole
  const middle = x + w / 2
  const plank = round ? (wide ? 0.6 : 0.6) * H : y + h * 0.88
  const floor = round ? 0.815 * H : y + h
  const arm = w * 0.27
  const width = w * 0.455
  const angle = Math.min(0.07, (h * 0.07) / arm)
  const lift = Math.sin(angle) * arm
  add(sheet, 'path', {
    d: `M${middle} ${plank}L${middle + (floor - plank) * 0.5} ${floor}H${middle - (floor - plank) * 0.5}Z`,
    fill: theme.accent,
    'fill-opacity': 0.85,
  })
  const beam = add(sheet, 'path', {
    ...{ d: `M${x + 0.01 * w} ${plank}H${x + 0.99 * w}`, stroke: theme.text, 'stroke-width': 1.7 * u },
    ...{ 'stroke-linecap': 'round' },
  })
  const upper = y + 2 * lift
  const high = plank - 1.4 * u - upper - lift
  const cards = items.map((item, i) => {
    const left = middle + (i ? 1 : -1) * arm - width / 2
    const card = add(layer, 'div', {
      style: `left:${left}px;top:${upper + lift}px;width:${width}px;height:${high}px;background:${i ? theme.accent : theme.panel};border-radius:${Math.max(u, theme.radius * W)}px`,
    })
    const [name, more] = item.split('：')
    const inner = { x: 2 * u, y: 1.4 * u, w: width - 4 * u, h: high - 2.8 * u }
    const colour = i ? onAccent : theme.text
    if (!more || high < least * 3.2) write(card, item, inner, { colour, align: 0.5 })
    else {
      write(card, name, { ...inner, h: inner.h * 0.44 }, { colour, align: 0.5, most: 12 * u, weight: 900 })
      write(
        card,
        more,
        { ...inner, y: inner.y + inner.h * 0.47, h: inner.h * 0.53 },
        { colour, align: 0.5, most: 8 * u, weight: 600 },
      )
    }
    return card
  })
  const tip = (slope, at, duration, ease) => {
    tl.to(beam, { rotation: (slope * 180) / Math.PI, svgOrigin: `${middle} ${plank}`, duration, ease }, at)
    cards.forEach((card, i) => {
      const by = Math.sin(slope) * arm * (i ? 1 : -1)
      if (told[i] < at + 0.01) tl.to(card, { y: by, duration, ease }, at)
    })
  }
  cards.forEach((card, i) => {
    tl.set(card, { opacity: 0 }, scene.start)
    tl.fromTo(card, { y: -5 * u }, { y: 0, duration: 0.28, ease: 'power2.in' }, told[i] - 0.28)
    tl.to(card, { opacity: 1, duration: 0.16 }, told[i] - 0.2)
    tip(i ? angle : -angle, told[i], 0.7, 'back.out(2.2)')
  })
  tl.to(cards[0], { opacity: 0.62, duration: 0.5 }, told[1] + 0.3)
  // It goes on swaying, less and less.
  const rest = end - told[1] - 0.8
  for (let i = 0; i < Math.floor(rest / 0.8); i++)
    tip(i % 2 ? angle : angle * (1 - 0.4 / (1 + i * 0.15)), told[1] + 0.75 + i * 0.8, 0.8, 'sine.inOut')
}
