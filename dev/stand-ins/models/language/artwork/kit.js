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
const ground = (into, place, kind) => Object.assign(add(into, 'div', { style: area(place) }), { place, kind })
const paint = (node, kind) => Object.assign(node.style, GROUNDS[kind])
const canvas = (into, { w, h }) =>
  add(into, 'svg', { viewBox: `0 0 ${w} ${h}`, width: w, height: h, style: 'overflow:visible' })

// Chinese letters are as wide as they are high.
const em = text =>
  [...text].reduce(
    (sum, letter) => sum + (letter > '\u2010' || letter === '%' ? 1 : /[\dA-Z¥]/.test(letter) ? 0.68 : 0.58),
    0,
  )
const HIGH = 1.16

const piecesOf = text => {
  const known = pieces[text] || pieces[text.replace(/，$/, '')] || [{ text, cost: 0 }]
  const last = known[known.length - 1]
  return text.endsWith('，') && !last.text.endsWith('，')
    ? [...known.slice(0, -1), { text: last.text + '，', cost: 0 }]
    : known
}

// Every line is as wide as its place, and none larger than the last, which brings what is new. Of all ways to break a
// text, the one that covers the most of its place and tears the least is taken.
const linesOf = (text, { w, h }, most) => {
  const parts = text.split(/(?<=，)/).flatMap(piecesOf)
  let best = { worth: -1 }
  const weigh = (lines, torn) => {
    const largest = Math.min(most, w / (em(lines[lines.length - 1]) + 0.06))
    const sizes = lines.map(line => Math.min(largest, w / (em(line) + 0.06)))
    const narrow = Math.min(...sizes) * 1.8
    const even = sizes.map(size => Math.min(size, narrow))
    const scale = Math.min(1, h / (HIGH * even.reduce((sum, size) => sum + size, 0)))
    const set = lines.map((line, i) => ({ text: line, size: even[i] * scale }))
    const smallest = Math.min(...set.map(({ size }) => size))
    const covers = set.reduce((sum, line) => sum + em(line.text) * line.size ** 2, 0)
    const lonely = lines.length > 1 && lines.some(line => em(line) < 1.6)
    const lengths = lines.map(em)
    const balance = 0.4 + (0.6 * Math.min(...lengths)) / Math.max(...lengths)
    const runsOn = lines.length > 1 ? lines.filter(line => /[，；：]./.test(line)).length : 0
    const worth = (smallest < least ? 0.01 : 1) * (lonely ? 0.2 : 1) * covers * balance * 0.65 ** (torn + runsOn)
    if (worth > best.worth) best = { worth, covers, set }
  }
  const lineOf = (from, to) => {
    const line = parts
      .slice(from, to)
      .reduce((all, part) => all + part.text, '')
      .trim()
    return to ? line.replace(/[，、；：]$/, '') : line
  }
  const divide = (from, lines, torn) => {
    weigh([...lines, lineOf(from)], torn)
    if (lines.length < 4)
      for (let at = from + 1; at < parts.length; at++)
        divide(at, [...lines, lineOf(from, at)], torn + parts[at - 1].cost)
  }
  divide(0, [], 0)
  return Object.assign(
    best.set.map(({ text, size }) => ({ text, size: Math.max(least, size) })),
    { covers: best.covers },
  )
}

const write = (into, text, place, { most = 30 * u, down = 0.5, align = 0 } = {}) => {
  const lines = linesOf(text.replace(/[，。；]$/, ''), place, most)
  const high = lines.reduce((sum, { size }) => sum + size * HIGH, 0)
  let y = place.y + Math.max(0, place.h - high) * down
  return lines.map(({ text, size }) => {
    const w = Math.min(place.w, (em(text) + 0.05) * size)
    const box = area({ x: place.x + (place.w - w) * align, y, w, h: size * HIGH })
    y += size * HIGH
    const node = add(into, 'p', { style: `${box};font-size:${size}px;line-height:${size * HIGH}px;text-align:center` })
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

// The room of a scene: the frame around the round window, or a band beneath the face of a presenter who fills it.
const open = ({ id, start, end, presenter, heading, items, itemStarts, kind }) => {
  const round = presenter === 'circle'
  const box = stage.querySelector('#' + id)
  const told = []
  const soonest = !round ? 0.8 : start < 0.5 && !kind ? 1.9 : 0.4 // a video begins with its title
  items.forEach((_, i) => {
    const wish = Math.max(itemStarts[i], start + soonest, i ? told[i - 1] + 0.4 : 0)
    told.push(Math.min(wish, Math.max(end - 1.6 - 0.4 * (items.length - 1 - i), start + 0.4)))
  })
  const alone = round && !kind && items[0] !== heading && told[0] - 0.35 - start >= 1.5
  const begins = alone ? told[0] - 0.35 : start + 0.05
  if (round && !alone) told[0] = Math.min(told[0], start + 0.5) // nobody looks at an empty place
  tl.set(box, { opacity: 1 }, start)
  tl.set(box, { opacity: 0 }, end)

  const once = round && items.length === 1 && items[0] === heading // it needs no heading
  const upper = once ? 0.06 * H : (wide ? 0.21 : 0.19) * H
  const foot = (round ? 0.84 : 0.83) * H
  if (round) {
    paint(ground(box, { x: 0, y: 0, w: W, h: H }, 'deep'), 'deep')
    const head = ground(box, { x: 0, y: 0, w: W, h: upper }, 'deep')
    paint(head, 'deep')
    const place = { x: side, y: 0.05 * H, w: W - 2 * side, h: upper - 0.065 * H }
    if (!once) write(head, heading, place, { most: 17 * u })
    come(head, alone ? begins : start)
    if (alone) {
      // Until the first item is said, the heading has the whole frame.
      const cover = ground(box, { x: 0, y: 0, w: W, h: foot }, 'loud')
      paint(cover, 'loud')
      const right = wide ? 0.7 * W - side : W - 2 * side
      write(cover, heading, { x: side, y: 0.08 * H, w: right, h: (wide ? 0.7 : 0.54) * H }, { most: 40 * u })
      come(cover, start)
      go(cover, begins - 0.3)
    }
  } else {
    const h = 0.1 * H
    const [line] = linesOf(heading, { w: (wide ? 0.5 : 0.86) * W, h: 1e5 }, h * 0.62)
    const size = Math.max(least, Math.min(line.size, (0.86 * W) / em(heading)))
    const strip = ground(box, { x: 0, y: 0.04 * H, w: side + em(heading) * size + 4 * u, h }, 'loud')
    paint(strip, 'loud')
    const node = add(strip, 'p', {
      style: `${area({ x: side, y: (h - size * HIGH) / 2, w: em(heading) * size + 2, h: size * HIGH })};font-size:${size}px;line-height:${size * HIGH}px`,
    })
    node.textContent = heading
    const band = { x: 0, y: 0.585 * H, w: W, h: 0.235 * H }
    const alone = told[0] - start >= 2.2 && items[0] !== heading
    if (alone) {
      // Until the first item is said, the heading is large.
      const place = { x: side, y: 0, w: (wide ? 0.62 : 1) * W - 2 * side, h: band.h }
      const cover = ground(box, band, 'loud')
      paint(cover, 'loud')
      write(cover, heading, place, { most: 24 * u })
      come(cover, start + 0.1)
      go(cover, told[0] - 0.4)
    }
    come(strip, alone ? told[0] - 0.1 : start + 0.1)
    go(strip, end - 0.3)
  }
  const layer = add(box, 'div', { style: area({ x: 0, y: 0, w: W, h: H }) })
  const whole = round ? { x: 0, y: upper, w: W, h: foot - upper } : { x: 0, y: 0.585 * H, w: W, h: 0.235 * H }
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
    come(node, round ? begins : told[0] - 0.1, from)
    if (!round) go(node, end - 0.3)
    return canvas(node, place)
  }
  return { start: begins, end, round, items, told, layer, whole, split, board }
}

// Rows from edge to edge: each comes loud on its word, and grows calm when the next one is said.
const tell = ({ start, items, told, end, round, layer }, place, { mark, steps, space = 0.85, most = 24 * u } = {}) => {
  const columns = place.h / items.length < least * 1.9 ? 2 : 1
  const count = Math.ceil(items.length / columns)
  const w = place.w / columns
  // Of two rows over the round window the lower one needs room above it.
  const shares = round && place.x > 0.4 * W && count === 2 ? [0.36, 0.64] : Array(count).fill(1 / count)
  items.forEach((item, i) => {
    const h = place.h * shares[i % count]
    const y = place.y + place.h * shares.slice(0, i % count).reduce((sum, share) => sum + share, 0)
    const row = { x: place.x + w * Math.floor(i / count), y, w, h: h - 0.5 * u }
    const waits = round && ground(layer, row, 'calm')
    if (waits) {
      paint(waits, 'calm')
      come(waits, start + 0.05 * i)
      if (steps) {
        // A step that is still to come shows its number.
        const high = Math.min(0.6 * h, (row.x ? 16 : 26) * u)
        const place = { x: row.x ? 3 * u : side, y: (row.h - high) / 2, w: 0.4 * w, h: high }
        const [number] = write(waits, String(i + 1), place, { most: high / HIGH })
        number.style.opacity = 0.28
        tl.set(number, { opacity: 0 }, told[i])
      }
    }
    const node = ground(layer, row, 'loud')
    paint(node, 'loud')
    const left = row.x ? 3 * u : side
    const size = mark ? Math.min(h * space, 0.2 * w, 22 * u) : 0
    const from = left + size + (mark ? 3 * u : 0)
    const open = { x: from, y: 1.2 * u, w: w - (row.x ? side : 3 * u) - from, h: row.h - 2.4 * u }
    // The round window leaves the part beside it, and the part above it: the words take the better one.
    const beside = { ...open, w: Math.min(open.w, 0.67 * W - row.x - from) }
    const above = { ...open, h: 0.62 * H - row.y - open.y }
    const clear = !round || row.y + row.h <= 0.64 * H ? [open] : above.h > 12 * u ? [beside, above] : [beside]
    const sizes = clear.map(place => linesOf(item.replace(/[，。；]$/, ''), place, most).covers)
    write(node, item, clear[sizes.indexOf(Math.max(...sizes))], { most })
    if (mark) mark(canvas(node, row), { x: left + size / 2, y: row.h / 2, r: size / 2 }, told[i], i)
    come(node, told[i])
    if (i < items.length - 1) tl.to(node, { ...GROUNDS.calm, duration: 0.3 }, told[i + 1])
    if (!round) go(node, end - 0.3)
  })
}
