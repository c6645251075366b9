interface Fitting {
  floor: number
  round: DOMRect
  scenes: (Element | null)[]
  times: number[] // a few in every second
  seek(time: number): void
}

/**
 * Makes texts smaller that are larger than the block they stand in, go on below the `floor`, or reach under the presenter's
 * window in the scenes that have it: who designs can't see where lines break. What is listed together keeps one size, what
 * comes in turn nearly. Runs before anything moves. Sent to the frame as text, like its neighbours.
 */
export function fitTexts(stage: Element, width: number, { floor, round, scenes, times, seek }: Fitting): void {
  const ALIKE = 1.2 // so much larger than the one before, a text seems no louder
  const least = Math.ceil(0.035 * width)
  const edge = 0.04 * width // a text that grows for a moment stays in the frame
  const sheet = stage.getBoundingClientRect()
  const isBlock = (element: Element) => {
    const { backgroundColor, backgroundImage, borderTopWidth } = getComputedStyle(element)
    const { width: across, height: down } = element.getBoundingClientRect()
    const isPainted = backgroundImage !== 'none' || !/^rgba.*, 0\)$/.test(backgroundColor) || borderTopWidth !== '0px'
    return isPainted && across * down < 0.85 * sheet.width * sheet.height
  }
  const clips = (element: Element) => getComputedStyle(element).overflow === 'hidden'
  const blockOf = (element: Element) => {
    for (let up: Element | null = element; up && up !== stage; up = up.parentElement)
      if (isBlock(up) || clips(up)) return up
    return stage
  }
  const sizeOf = (element: Element) => Number.parseFloat(getComputedStyle(element).fontSize)
  const isClear = (element: Element, lines: DOMRect[]) => {
    const hasWindow = scenes.some(scene => scene?.contains(element))
    if (isBlock(element) && element.getBoundingClientRect().bottom > floor + 2) return false
    return lines.every(({ left, right, top, bottom }) => {
      const isBeside = right <= round.left || left >= round.right || bottom <= round.top || top >= round.bottom
      return bottom <= floor && (isBeside || !hasWindow)
    })
  }
  /** Do lines lie between the borders of a block, and the last one a little above it? What is empty of one may hang out. */
  const isBetween = (element: Element, lines: DOMRect[], block: Element) => {
    const { top, bottom } = block.getBoundingClientRect()
    const { borderTopWidth, borderBottomWidth } = getComputedStyle(block)
    const from = top + Number.parseFloat(borderTopWidth) - 1
    const to = bottom - Number.parseFloat(borderBottomWidth) + 1
    const high = Number.parseFloat(getComputedStyle(element).lineHeight) || Number.POSITIVE_INFINITY // normal
    return lines.every(line => {
      const empty = (high - line.height) / 2 // less than nothing in a low line
      return line.top - Math.min(0, empty) >= from && line.bottom + Math.min(0.07 * sizeOf(element), empty) <= to
    })
  }
  const stood = new Map<Element, { time: number; place: string }>()
  let now: number | undefined
  const fits = (element: Element) => {
    const { time } = stood.get(element)!
    if (now !== time) seek((now = time))
    const block = blockOf(element)
    const bounds = block.getBoundingClientRect()
    const words = document.createRange()
    words.selectNodeContents(element)
    const { left, right } = words.getBoundingClientRect()
    const lines = window.checks.inkOf(element)
    const side = block !== element && isBlock(block) ? 0.1 * sizeOf(element) : -2
    const isWhole = element.scrollWidth <= element.clientWidth + 2 || !element.clientWidth
    const isAcross = isWhole && left >= bounds.left + side && right <= Math.min(bounds.right - side, sheet.right - edge)
    return isAcross && isBetween(element, lines, block) && isClear(element, lines)
  }
  const elements = [...stage.querySelectorAll('*')]
  const moves = new Map<Element, string>()
  for (const time of times) {
    seek(time)
    for (const element of elements) {
      if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
      const { left, top } = element.getBoundingClientRect()
      const place = `${Math.round(left)} ${Math.round(top)}`
      if (!stood.has(element) || moves.get(element) === place) stood.set(element, { time, place })
      moves.set(element, place)
    }
  }
  const lists = new Map<string, HTMLElement[]>()
  for (const element of stage.querySelectorAll<HTMLElement>('p,span,div,b,strong')) {
    const hasWords = [...element.childNodes].some(node => node.nodeType === 3 && node.textContent!.trim())
    if (!hasWords || !stood.has(element) || element.closest('svg,[data-role="icon"]')) continue
    const list = elements.indexOf(element.parentElement?.parentElement as Element)
    const key = [list, element.tagName, sizeOf(element)].join()
    lists.set(key, [...(lists.get(key) ?? []), element])
  }
  const sheetStyle = (stage as HTMLElement).style
  sheetStyle.overflowWrap = 'normal' // a line that could only end within a word is too long
  const fit = (texts: HTMLElement[]) => {
    const wanted = sizeOf(texts[0]!)
    const resize = (size: number) => {
      for (const text of texts) text.style.fontSize = `${size}px`
    }
    let size = wanted
    while (size > least && !texts.every(fits)) resize((size = Math.floor(0.95 * size)))
    if (size <= least && wanted > least) resize(wanted)
  }
  // A part of a text has its own size first.
  for (const texts of [...lists.values()].reverse()) {
    const comesInTurn = new Set(texts.map(text => stood.get(text)!.place)).size === 1
    for (const group of comesInTurn ? texts.map(text => [text]) : [texts]) fit(group)
    const most = Math.floor(ALIKE * Math.min(...texts.map(sizeOf)))
    for (const text of texts) if (sizeOf(text) > most) text.style.fontSize = `${most}px`
  }
  sheetStyle.overflowWrap = ''
  // Within a drawing nothing holds a text but the last box below it.
  for (const text of stage.querySelectorAll<SVGTextElement>('svg text')) {
    const { time } = stood.get(text) ?? {}
    if (time === undefined) continue
    seek(time)
    const { left, width: wide, top, height } = text.getBoundingClientRect()
    const boxes = [...text.closest('svg')!.querySelectorAll('rect')].filter(
      rect => rect.compareDocumentPosition(text) & Node.DOCUMENT_POSITION_FOLLOWING,
    )
    const under = boxes
      .map(box => box.getBoundingClientRect())
      .findLast(box => {
        const [x, y] = [left + wide / 2 - box.left, top + height / 2 - box.top]
        return x > 0 && x < box.width && y > 0 && y < box.height
      })
    const most = under ? 0.92 * under.width : wide
    if (wide > most) text.style.fontSize = `${Math.floor((sizeOf(text) * most) / wide)}px`
  }
}
