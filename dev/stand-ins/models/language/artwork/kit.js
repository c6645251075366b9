// One hand for the whole video: the same type, the same ways to come and go, the same line that flows.
const wide = W > H
const u = Math.min(W, H) / 100
const least = Math.ceil(W * 0.035)

const light = colour => [1, 3, 5].reduce((sum, at, i) => sum + parseInt(colour.slice(at, at + 2), 16) * [3, 6, 1][i], 0)
const far = (a, b) => Math.abs(light(a) - light(b))
const onAccent = far(theme.background, theme.accent) > far(theme.text, theme.accent) ? theme.background : theme.text

const add = (into, tag, attributes) => {
  const drawn = !/^(div|p|span)$/.test(tag)
  const node = drawn ? document.createElementNS('http://www.w3.org/2000/svg', tag) : document.createElement(tag)
  for (const name in attributes) node.setAttribute(name, attributes[name])
  return into.appendChild(node)
}

// Chinese letters are as wide as they are high.
const em = text =>
  [...text].reduce((sum, letter) => sum + (letter > '\u2100' ? 1 : /[\d%A-Z]/.test(letter) ? 0.66 : 0.56), 0)
// Lines end where a phrase does, else between words.
const words = new Intl.Segmenter('zh', { granularity: 'word' })
const ends = line => /[：，、；？！ ]$/.test(line)
const breakUp = (text, most) => {
  if (em(text) <= most || text.length < 2) return [text]
  const middle = text.length / Math.ceil(em(text) / most)
  const worth = at => Math.abs(at - middle) - (ends(text.slice(0, at)) ? 5 : 0)
  const fits = at => at > 0 && em(text.slice(0, at)) <= most
  const places = [...words.segment(text)].map(({ index }) => index).filter(fits)
  const at = places.sort((a, b) => worth(a) - worth(b))[0] || [...text].findLastIndex((_, i) => fits(i)) || 1
  return [text.slice(0, Math.max(1, at)), ...breakUp(text.slice(Math.max(1, at)), most)]
}

// The largest size at which a text fits its place in two lines; things that belong together get the same one.
const fit = (text, { w, h }, most = 9 * u) => {
  let size = Math.max(least, most)
  for (; size > least; size -= 2) {
    const lines = breakUp(text, w / size)
    const reads = lines.length < 2 || ends(lines[0]) || !/[：，、；]/.test(text) || size < 0.7 * most
    if (reads && lines.length < 3 && lines.length * size * 1.24 <= h) break
  }
  return Math.max(least, size)
}
const fitAll = (texts, places, most) => Math.min(...texts.map((text, i) => fit(text, places[i], most)))

// No box is larger than its text.
const write = (into, text, place, { most, align = 0, down = 0.5, colour = theme.text, weight = 800 } = {}) => {
  const { x, y, w, h } = place
  const size = fit(text, place, most)
  const lines = breakUp(text, w / size)
  const across = Math.min(w, Math.max(...lines.map(em)) * size * 1.03 + 2)
  const high = lines.length * size * 1.24
  const box = `left:${x + (w - across) * align}px;top:${y + (h - high) * down}px;width:${across}px;height:${high}px`
  const node = add(into, 'p', {
    style: `${box};font-size:${size}px;line-height:${size * 1.24}px;font-weight:${weight};color:${colour};text-align:${['left', 'center', 'right'][align * 2]}`,
  })
  lines.forEach((line, i) => {
    if (i) node.appendChild(document.createElement('br'))
    node.appendChild(document.createTextNode(line))
  })
  return node
}

// How often something of that length can be repeated before the scene is over.
const turns = (at, end, takes) => Math.max(0, Math.floor((end - at) / takes + 0.01) - 1)

const rise = (nodes, at, by = 2.4 * u) =>
  tl.fromTo(nodes, { opacity: 0, y: by }, { opacity: 1, y: 0, duration: 0.45, ease: 'power3.out' }, at)

const pop = (node, at, from = 0) =>
  tl.fromTo(node, { scale: from, transformOrigin: '50% 50%' }, { scale: 1, duration: 0.55, ease: 'back.out(1.9)' }, at)

// A line that is drawn, and then carries something along for as long as it is seen.
const stream = (into, d, width, { at, takes = 0.6, end, colour = theme.accent }) => {
  const line = { d, fill: 'none', 'stroke-width': width, 'stroke-linecap': 'round', 'stroke-linejoin': 'round' }
  const bed = add(into, 'path', { ...line, stroke: theme.text, opacity: 0.12 })
  const body = add(into, 'path', { ...line, stroke: colour, pathLength: 1, 'stroke-dasharray': '1 1.1' })
  const flow = add(into, 'path', {
    ...line,
    stroke: onAccent,
    'stroke-width': width * 0.26,
    'stroke-dasharray': `${width * 0.5} ${width * 2.6}`,
  })
  tl.fromTo(body, { strokeDashoffset: 1.04, opacity: 0 }, { opacity: 1, duration: 0.01 }, at)
  tl.to(body, { strokeDashoffset: 0, duration: takes, ease: 'sine.inOut' }, at)
  tl.fromTo(flow, { opacity: 0 }, { opacity: 0.85, duration: 0.3 }, at + takes)
  tl.fromTo(
    flow,
    { strokeDashoffset: 0 },
    { strokeDashoffset: -width * 3.1 * Math.ceil((end - at) * 1.4), duration: end - at, ease: 'none' },
    at,
  )
  return bed
}

// Rows, or two columns where rows would be too low to read. What lies beside the presenter's window ends before it.
const cells = ({ x, y, w, h }, count, round) => {
  const rows = h / count >= least * 1.5 ? count : Math.ceil(count / 2)
  const columns = Math.ceil(count / rows)
  return Array.from({ length: count }, (_, i) => {
    const row = { y: y + (h * (i % rows)) / rows, h: h / rows }
    const right = round && row.y + row.h > 0.635 * H ? Math.min(x + w, 0.7 * W) : x + w
    const across = (right - x) / columns
    return { ...row, x: x + across * Math.floor(i / rows), w: across - (columns > 1 ? 2 * u : 0) }
  })
}

// The room of a scene: all of the frame around the round window, or a card beneath the face.
const open = ({ id, start, end, presenter, heading, items, itemStarts }) => {
  const round = presenter === 'circle'
  const box = stage.querySelector('#' + id)
  const drawing = add(box, 'svg', { viewBox: `0 0 ${W} ${H}`, width: W, height: H })
  const told = []
  items.forEach((_, i) => {
    const wish = Math.max(itemStarts[i], start + (round ? 0.4 : 1.1), i ? told[i - 1] + 0.4 : 0)
    told.push(Math.min(wish, Math.max(end - 1.1, start + 0.4)))
  })
  // Until the first of them is said, there is only the heading. A presenter may still be on the way back to the frame.
  const begins = Math.max(start, told[0] - 0.6)
  const alone = begins - start > 0.7
  tl.set(box, { opacity: 1 }, start)
  const side = round ? 0.07 * W : 0.045 * W
  if (round) {
    add(drawing, 'rect', { width: W, height: H, fill: theme.background })
    const moon = add(drawing, 'circle', { r: 0.46 * Math.max(W, H), fill: theme.panel })
    tl.fromTo(
      moon,
      { attr: { cx: 1.02 * W, cy: 0.02 * H } },
      { attr: { cx: 0.78 * W, cy: 0.12 * H }, duration: end - start, ease: 'none' },
      start,
    )
  } else {
    const card = add(drawing, 'rect', {
      ...{ x: side, y: 0.565 * H, width: W - 2 * side, height: 0.265 * H },
      ...{ rx: Math.max(1.5 * u, theme.radius * W), fill: theme.background },
    })
    tl.fromTo(card, { y: 0.28 * H }, { y: 0, duration: 0.5, ease: 'power3.out' }, begins)
    tl.to(card, { y: 0.28 * H, duration: 0.3, ease: 'power2.in' }, end - 0.3)
  }
  const [above, layer] = [0, 1].map(() => add(box, 'div', {}))
  const [crown, sheet] = [above, layer].map(into => add(into, 'svg', { viewBox: `0 0 ${W} ${H}`, width: W, height: H }))
  tl.fromTo(layer, { opacity: 0 }, { opacity: 1, duration: 0.25 }, begins + (round ? 0 : 0.3))
  tl.to([above, layer], { opacity: 0, duration: 0.2 }, end - (round ? 0.2 : 0.36))

  if (round) {
    const place = { x: side, y: 0.05 * H, w: W - 2 * side, h: (wide ? 0.13 : 0.105) * H }
    const title = write(above, heading, place, { most: (wide ? 10.5 : 11) * u, down: 1, weight: 900 })
    rise(title, start + 0.1)
    const y = place.y + place.h + 1.6 * u
    const rule = add(crown, 'path', { d: `M${side} ${y}h${16 * u}`, stroke: theme.accent, 'stroke-width': 1.5 * u })
    tl.fromTo(
      rule,
      { scaleX: 0, transformOrigin: '0 50%' },
      { scaleX: 1, duration: 0.5, ease: 'power3.out' },
      start + 0.25,
    )
    tl.to(rule, { scaleX: 2.6, duration: end - start - 0.8, ease: 'none' }, start + 0.75)
    const scale = Math.min(1.7, (W - 2 * side) / parseFloat(title.style.width))
    const low = { y: 0.24 * H, scale, transformOrigin: `${side}px ${place.y}px` }
    if (alone) tl.fromTo(above, low, { y: 0, scale: 1, duration: 0.6, ease: 'power3.inOut' }, begins - 0.35)
  } else {
    const most = (wide ? 7 : 7.4) * u
    const size = Math.max(least, Math.min(most, (W - 2 * side - 6 * u) / em(heading)))
    const across = em(heading) * size * 1.03
    const y = (wide ? 0.03 : 0.052) * H
    const plate = add(crown, 'rect', {
      ...{ x: side, y, width: across + 5 * u, height: size * 1.5 },
      ...{ rx: Math.max(1, theme.radius * W * 0.7), fill: theme.accent },
    })
    const place = { x: side + 2.5 * u, y, w: across + 4, h: size * 1.5 }
    tl.fromTo(
      plate,
      { scaleX: 0, transformOrigin: '0 50%' },
      { scaleX: 1, duration: 0.45, ease: 'power3.out' },
      start + 0.1,
    )
    rise(write(above, heading, place, { most: size, colour: onAccent, weight: 900 }), start + 0.25, u)
  }

  const card = { x: side + 3 * u, y: 0.577 * H, w: W - 2 * side - 6 * u, h: 0.241 * H }
  const whole = round ? { x: side, y: (wide ? 0.25 : 0.2) * H, w: W - 2 * side, h: (wide ? 0.56 : 0.61) * H } : card
  // A picture, and the words that belong to it.
  const split = share => {
    const { x, y, w, h } = whole
    if (round && !wide)
      return [
        { x, y, w, h: h * share },
        { x, y: y + h * share + 2 * u, w, h: h * (1 - share) - 2 * u },
      ]
    if (round)
      return [
        { x: 0.68 * W, y: 0.2 * H, w: 0.26 * W, h: 0.42 * H },
        { x, y, w: 0.57 * W, h },
      ]
    const own = Math.min(h, 0.3 * w)
    return [
      { x, y, w: own, h },
      { x: x + own + 4 * u, y, w: w - own - 4 * u, h },
    ]
  }
  return { start: begins, end, round, items, told, layer, sheet, whole, split }
}
