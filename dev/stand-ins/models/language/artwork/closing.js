// A claim over the presenter, and smaller below it what adds to it; or one thing after the other below a small heading.
// The very first picture is the title of the video: it stands where covers and a profile's grid show it whole.
const PARTS = {
  all: band,
  claim: { y: band.y, h: 0.69 * band.h },
  about: { y: band.y + 0.69 * band.h, h: 0.31 * band.h },
  top: { y: 0.035 * H, h: 0.1 * H },
}
const closing = scene => {
  const { id, start, end, type, presenter, heading, items, itemStarts } = scene
  const claims = type !== 'network'
  if (presenter === 'circle') {
    const room = open(scene)
    return tell(room, room.whole, { most: 34 * u })
  }
  const box = stage.querySelector('#' + id)
  tl.set(box, { opacity: 1 }, start)
  tl.set(box, { opacity: 0 }, end)
  const first = start < 0.5
  const indent = first ? Math.max(side, (W - 0.75 * H) / 2 + 4 * u) : side
  const strips = (text, { from, until, stands, part = 'all' }) => {
    const { y, h: high } = PARTS[part]
    const adds = part === 'about'
    const place = { w: first ? Math.min(W - 2 * side, 0.75 * H - 8 * u) : W - 2 * side, h: high }
    const lines = linesOf(text, place, (adds ? 9 : 30) * u)
    let at = adds ? y : y + place.h - heightOf(lines)
    lines.forEach(({ text, size, loud }, i) => {
      const [w, h] = [widthOf(text) * size, size * LINE_HEIGHT]
      const kind = loud && !adds ? 'loud' : 'deep'
      const strip = ground(box, { x: 0, y: at, w: indent + w + 3 * u, h }, kind)
      paint(strip, kind)
      const style = `${area({ x: indent, y: 0, w: w + 2, h })};font-size:${size}px;line-height:${h}px`
      add(strip, 'p', { style }).textContent = text
      at += h
      if (!stands) come(strip, from + 0.05 * i)
      go(strip, until - 0.3)
    })
  }
  // One thing after the other, each for as long as it takes to read it.
  const said = items
    .map((text, i) => ({ text, at: Math.max(itemStarts[i], start + (first ? 1.6 : 0.3)) }))
    .filter(({ text }) => text !== heading)
  const shown = []
  said.forEach(({ text, at }) => {
    const last = shown[shown.length - 1]
    const from = Math.min(at, end - 1.8)
    if (last && from - last.at < 1.5) last.more.push(text)
    else if (from - start > (first ? 1.4 : -1)) shown.push({ text, at: from, more: [] })
  })
  const begins = shown.length ? shown[0].at : end
  const alone = first || begins - start > 1.5
  if (alone) strips(heading, { from: start + 0.1, until: begins, stands: first })
  if (!shown.length) return
  strips(heading, { from: alone ? begins : start + 0.1, until: end, part: claims ? 'claim' : 'top' })
  shown.forEach(({ text, at, more }, i) => {
    const until = i < shown.length - 1 ? shown[i + 1].at : end
    const told = [text, ...more].join('，').replace(/([，、；：。！？…])，/g, '$1')
    strips(told, { from: at, until, part: claims ? 'about' : 'all' })
  })
}
