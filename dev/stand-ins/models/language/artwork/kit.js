// One hand for the whole video: grounds that run from edge to edge, and on them type as large as its words allow.
const u = Math.min(W, H) / 100
const wide = W > H
const side = 6 * u
const least = Math.ceil(W * 0.035)

const light = colour => [1, 3, 5].reduce((sum, at, i) => sum + parseInt(colour.slice(at, at + 2), 16) * [3, 6, 1][i], 0)
const far = (a, b) => Math.abs(light(a) - light(b))
const onAccent = far(theme.background, theme.accent) > far(theme.text, theme.accent) ? theme.background : theme.text
// Loud is what is being said, calm what was said or waits, deep what lies beneath.
const GROUNDS = {
  loud: { backgroundColor: theme.accent, color: onAccent },
  calm: { backgroundColor: theme.panel, color: theme.text },
  deep: { backgroundColor: theme.background, color: theme.text },
}

const add = (into, tag, attributes) => {
  const drawn = !/^(div|p)$/.test(tag)
  const node = drawn ? document.createElementNS('http://www.w3.org/2000/svg', tag) : document.createElement(tag)
  for (const name in attributes) node.setAttribute(name, attributes[name])
  return into.appendChild(node)
}
const area = ({ x, y, w, h }) => `left:${x}px;top:${y}px;width:${w}px;height:${h}px`
// Its edges lie between pixels, so that nothing shines through where two grounds meet.
const onPixels = ({ x, y, w, h }) => {
  const [from, above] = [x, y].map(Math.round)
  return { x: from, y: above, w: Math.round(x + w) - from, h: Math.round(y + h) - above }
}
const ground = (into, place, kind) => Object.assign(add(into, 'div', { style: area(onPixels(place)) }), { place, kind })
const paint = (node, kind) => Object.assign(node.style, GROUNDS[kind])
const canvas = (into, { w, h }) =>
  add(into, 'svg', { viewBox: `0 0 ${w} ${h}`, width: w, height: h, style: 'overflow:visible' })

// Lines as the product sets them, as large as their place allows.
const linesOf = (text, { w, h }, most) =>
  poster(text.replace(/[，。；]$/, ''), w * 0.97, h, most).map(line => ({ ...line, size: Math.max(least, line.size) }))
const heightOf = lines => lines.reduce((sum, { size }) => sum + size * LINE_HEIGHT, 0)
const write = (into, text, place, { most = 30 * u, down = 0.5, align = 0 } = {}) => {
  const lines = linesOf(text, place, most)
  let y = place.y + Math.max(0, place.h - heightOf(lines)) * down
  return lines.map(({ text, size }) => {
    const [w, h] = [Math.min(place.w, (widthOf(text) + 0.05) * size), size * LINE_HEIGHT]
    const box = area({ x: place.x + (place.w - w) * align, y, w, h })
    y += h
    const node = add(into, 'p', {
      style: `${box};font-size:${size}px;line-height:${h}px;text-align:${align ? 'center' : 'left'}`,
    })
    node.textContent = text
    return node
  })
}

// Whatever comes is uncovered from an edge, where it stands. The first picture of a video is complete.
const HIDDEN = { left: '0% 100% 0% 0%', right: '0% 0% 0% 100%', bottom: '100% 0% 0% 0%' }
const OPEN = 'inset(0% 0% 0% 0%)'
const come = (node, at, from = 'left', takes = 0.45) => {
  if (at < 0.6) return
  node.style.opacity = 0
  tl.set(node, { opacity: 1 }, at)
  if (takes)
    tl.fromTo(node, { clipPath: `inset(${HIDDEN[from]})` }, { clipPath: OPEN, duration: takes, ease: 'power3.out' }, at)
}
const go = (node, at, to = 'right') => {
  if (at + 0.35 > duration) return // nothing leaves just before the end of the video
  tl.to(node, { clipPath: `inset(${HIDDEN[to]})`, duration: 0.3, ease: 'power2.in' }, at)
  tl.set(node, { opacity: 0 }, at + 0.3)
}
const pop = (node, at) =>
  tl.fromTo(node, { scale: 0, transformOrigin: '50% 50%' }, { scale: 1, duration: 0.5, ease: 'back.out(1.8)' }, at)

// How often something of that length can be repeated before the scene is over.
const turns = (at, end, takes) => Math.max(0, Math.floor((end - at) / takes + 0.01) - 1)

// Below the face, and above subtitles of two lines.
const band = { x: 0, y: 0.585 * H, w: W, h: (W < H ? 0.235 : 0.205) * H }

// The room of a scene: the frame around the round window, or a band beneath the face of a presenter who fills it.
const open = ({ id, start, end, presenter, heading, items, itemStarts, kind }) => {
  const round = presenter === 'circle'
  const box = stage.querySelector('#' + id)
  const told = []
  const soonest = start < 0.5 && !kind ? 1.9 : 0.1 // a video begins with its title
  items.forEach((_, i) => {
    const wish = Math.max(itemStarts[i], start + soonest, i ? told[i - 1] + 0.4 : 0)
    told.push(Math.min(wish, Math.max(end - 1.6 - 0.4 * (items.length - 1 - i), start + 0.4)))
  })
  // Nobody looks at an empty place: until the first item is said, the heading has all of it, or both come at once.
  const alone = !kind && items[0] !== heading && told[0] - start >= 1.2
  const begins = alone ? told[0] : start + 0.05
  if (!alone) told[0] = start + 0.1
  tl.set(box, { opacity: 1 }, start)
  tl.set(box, { opacity: 0 }, end)

  const once = round && items.length === 1 && items[0] === heading // it needs no heading
  const upper = once ? 0.06 * H : (wide ? 0.21 : 0.19) * H
  const foot = (W < H ? 0.84 : 0.79) * H
  if (round) {
    paint(ground(box, { x: 0, y: 0, w: W, h: H }, 'deep'), 'deep')
    const head = ground(box, { x: 0, y: 0, w: W, h: upper }, 'deep')
    paint(head, 'deep')
    const place = { x: side, y: 0.05 * H, w: W - 2 * side, h: upper - 0.065 * H }
    if (!once) write(head, heading, place, { most: 17 * u })
    come(head, alone ? begins : start)
    if (alone) {
      const cover = ground(box, { x: 0, y: 0, w: W, h: foot }, 'loud')
      paint(cover, 'loud')
      const right = wide ? 0.7 * W - side : W - 2 * side
      write(cover, heading, { x: side, y: 0.08 * H, w: right, h: (wide ? 0.7 : 0.54) * H }, { most: 40 * u })
      come(cover, start)
      tl.set(cover, { opacity: 0 }, begins)
    }
  } else {
    const h = 0.1 * H
    const size = Math.max(least, Math.min(h * 0.62, ((wide ? 0.5 : 0.86) * W) / widthOf(heading)))
    const place = { x: side, y: 0, w: (widthOf(heading) + 0.1) * size, h }
    const strip = ground(box, { x: 0, y: 0.04 * H, w: side + place.w + 4 * u, h }, 'loud')
    paint(strip, 'loud')
    const style = `${area(place)};font-size:${size}px;line-height:${h}px`
    add(strip, 'p', { style }).textContent = heading
    if (alone) {
      const place = { x: side, y: 0, w: (wide ? 0.62 : 1) * W - 2 * side, h: band.h }
      const cover = ground(box, band, 'loud')
      paint(cover, 'loud')
      write(cover, heading, place, { most: 24 * u })
      come(cover, start + 0.1)
      tl.set(cover, { opacity: 0 }, begins)
    }
    come(strip, alone ? begins : start + 0.1)
    go(strip, end - 0.3)
  }
  const layer = add(box, 'div', { style: area({ x: 0, y: 0, w: W, h: H }) })
  const whole = round ? { x: 0, y: upper, w: W, h: foot - upper } : band
  // A drawing, and the words that belong to it.
  const split = share => {
    const { x, y, w, h } = whole
    if (round && !wide)
      return [
        { x, y, w, h: h * share },
        { x, y: y + h * share, w, h: h * (1 - share) },
      ]
    const own = round ? 0.34 * W : Math.min(0.3 * W, h * 1.1)
    if (round)
      return [
        { x: W - own, y, w: own, h: 0.64 * H - y },
        { x, y, w: w - own, h },
      ]
    return [
      { x, y, w: own, h },
      { x: x + own, y, w: w - own, h },
    ]
  }
  // A ground for a drawing. Over the presenter it comes with the first words.
  const board = (place, kind = 'calm', from = 'left') => {
    const node = ground(layer, place, kind)
    paint(node, kind)
    come(node, begins, from)
    if (!round) go(node, end - 0.3)
    return canvas(node, place)
  }
  return { start: begins, end, round, alone, items, told, layer, whole, split, board }
}

// A text on its ground, clear of the round window.
const say = ({ round, layer }, text, place, { kind = 'loud', mark, at, i, most = 34 * u } = {}) => {
  const node = ground(layer, place, kind)
  paint(node, kind)
  const left = place.x ? 3 * u : side
  const size = mark ? Math.min(place.h * 0.85, 0.15 * place.w, 16 * u) : 0
  const x = left + size + (mark ? 3 * u : 0)
  const all = { x, y: 1.2 * u, w: place.w - (place.x ? side : 3 * u) - x, h: place.h - 3.6 * u }
  const beside = { ...all, w: Math.min(all.w, 0.67 * W - place.x - x) }
  const above = { ...all, h: 0.62 * H - place.y - all.y }
  const clear = !round || place.y + place.h <= 0.64 * H ? [all] : above.h > 12 * u ? [beside, above] : [beside]
  const covers = clear.map(room =>
    linesOf(text, room, most).reduce((sum, { text, size }) => sum + widthOf(text) * size ** 2, 0),
  )
  const room = clear[covers.indexOf(Math.max(...covers))]
  write(node, text, room, { most })
  if (mark) mark(canvas(node, place), { x: left + size / 2, y: room.y + room.h / 2, r: size / 2 }, at, i)
  return node
}

// What is said takes the room of all that is still to come. When the next thing is said, it leaves its row and grows
// calm. Over the presenter one thing follows the other.
const SEEN = 0.8
const tell = (room, place, { long = () => 1, ...looks } = {}) => {
  const { items, told, end, round, alone, layer } = room
  const back = ground(layer, place, 'loud')
  paint(back, 'loud')
  come(back, told[0], 'left', alone ? 0 : 0.45) // after a large heading the ground is there already
  if (!round) go(back, end - 0.3)
  // Longer texts get higher rows.
  const weights = items.map(item => Math.max(8, widthOf(item)))
  const share = place.h / weights.reduce((sum, weight) => sum + weight, 0)
  let below = place.y
  items.forEach((item, i) => {
    const [at, next] = [told[i], i < items.length - 1 ? told[i + 1] : end]
    const [y, h] = [below, weights[i] * share]
    below += h
    const grows = !round || next - at >= SEEN || next === end
    if (grows) {
      const large = say(room, item, round ? { ...place, y, h: place.y + place.h - y } : place, { ...looks, at, i })
      come(large, at)
      if (next < end) tl.set(large, { opacity: 0 }, next)
      else if (!round) go(large, end - 0.3)
    }
    if (!round || next === end) return
    const row = { ...place, y, w: place.w * long(i), h: h - 0.5 * u }
    const node = say(room, item, row, { ...looks, at, i, kind: 'calm' })
    come(node, grows ? next : at, 'left', 0.3)
  })
}
