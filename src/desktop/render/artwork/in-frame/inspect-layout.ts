import type { ArtworkSample } from '../../../../shared/video/generated-artwork.ts'

/** Texts that lie on each other or on an icon right now, by what is drawn of them. Sent to the frame as text, like its neighbours. */
export function inspectLayout(stage: Element, width: number): ArtworkSample['collisions'] {
  const isVisible = (element: Element) => {
    const { width: across, height: down, left, right, top, bottom } = element.getBoundingClientRect()
    if (across <= 1 || down <= 1) return false
    if (right < 1 || left > innerWidth - 1 || bottom < 1 || top > innerHeight - 1) return false // it waits there
    for (let up: Element | null = element; up && up !== stage; up = up.parentElement) {
      const { display, visibility, opacity } = getComputedStyle(up)
      if (display === 'none' || visibility === 'hidden' || Number(opacity) < 0.35) return false
    }
    return true
  }
  /** Shades and tints hide nothing, nor does a line that crosses a price out. */
  const hides = (part: Element, high: number) => {
    if (!(part instanceof HTMLElement) || Math.min(part.offsetWidth, part.offsetHeight) < 0.3 * high) return false
    const { backgroundImage, backgroundColor, opacity } = getComputedStyle(part)
    const isSolid = (paint: string) => paint !== 'none' && !/, 0(\.[0-8]\d*)?\)/.test(paint.replace(/rgb\(.*?\)/g, ''))
    return Number(opacity) > 0.9 && (part.matches('img') || [backgroundImage, backgroundColor].some(isSolid))
  }
  /** What cuts a text off before it gets to a point. */
  const edgeBefore = (element: Element, x: number, y: number) => {
    for (let up: Element | null = element; up && up !== stage; up = up.parentElement) {
      const { left, right, top, bottom } = up.getBoundingClientRect()
      const isWithin = left <= x && x <= right && top <= y && y <= bottom
      if (!isWithin && getComputedStyle(up).overflow !== 'visible') return up
    }
  }
  const isAfter = (element: Element, other: Element) =>
    !!(element.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING)
  /** What hides a text, at each of some points of its lines. */
  const blocksOver = (element: Element, lines: DOMRect[], heights: number[]) =>
    lines.flatMap(({ left, top, width: long, height: high }) =>
      heights.flatMap(part =>
        [0, 0.25, 0.5, 0.75, 1].map(way => {
          const [x, y] = [left + 1 + way * (long - 2), top + part * high]
          const pile = document.elementsFromPoint(x, y)
          const own = pile.indexOf(element) // -1: words beyond the box of their element are never hit
          const above = pile.filter((other, i) => (own < 0 ? isAfter(element, other) : i < own))
          return above.find(other => !element.contains(other) && hides(other, high)) ?? edgeBefore(element, x, y)
        }),
      ),
    )
  /** Does a sheet lie over all of a text, as one that slides past its list? */
  const isCovered = (element: Element, lines: DOMRect[]) => blocksOver(element, lines, [0.5]).every(Boolean)
  const TEXTS = 'text,p,span,div'
  const texts = [...stage.querySelectorAll(TEXTS)].filter(isVisible).flatMap(element => {
    const lines = window.checks.inkOf(element, TEXTS) // <p><span>一晚</span>6元</p> are two
    return lines.length ? [{ element, lines }] : []
  })

  const ICON = '[data-role="icon"]'
  const PARTS = 'rect,circle,ellipse,path,polygon,polyline,line,image'
  /** Of a drawing only its shapes are seen. */
  const drawnOf = (shape: Element) => {
    const parts = [...shape.querySelectorAll(PARTS)].filter(isVisible).map(part => part.getBoundingClientRect())
    if (!parts.length) return shape.getBoundingClientRect()
    const [left, top] = [Math.min(...parts.map(({ left }) => left)), Math.min(...parts.map(({ top }) => top))]
    const right = Math.max(...parts.map(({ right }) => right))
    return new DOMRect(left, top, right - left, Math.max(...parts.map(({ bottom }) => bottom)) - top)
  }
  const shapes = [...stage.querySelectorAll(`${ICON},polygon,circle,ellipse`)].flatMap(element => {
    if (element.closest('defs,clipPath,mask') || !isVisible(element)) return []
    const isIcon = element.matches(ICON)
    if (element.matches('circle,ellipse') && getComputedStyle(element).fill === 'none' && !element.closest(ICON))
      return []
    const box = drawnOf(element)
    const sides = [box.width, box.height]
    if (sides.some(side => side < 0.02 * width)) return []
    if (!isIcon && sides.some(side => side > 0.5 * width)) return [] // a ground
    const isLarge = sides.some(side => side > 0.22 * width)
    return [{ element, box, isLarge, isIcon: isIcon || element.matches('polygon') }]
  })

  const areaOf = (boxes: DOMRect[]) => boxes.reduce((sum, { width: across, height: down }) => sum + across * down, 0)
  const shared = (some: DOMRect[], others: DOMRect[]) =>
    areaOf(
      some.flatMap(a =>
        others.map(b => {
          const [left, top] = [Math.max(a.left, b.left), Math.max(a.top, b.top)]
          const [across, down] = [Math.min(a.right, b.right) - left, Math.min(a.bottom, b.bottom) - top]
          return new DOMRect(left, top, Math.max(0, across), Math.max(0, down))
        }),
      ),
    )
  const words = (element: Element) => element.textContent!.trim().slice(0, 40)
  return texts.flatMap(({ element, lines }, n) => {
    const text = words(element)
    const area = areaOf(lines)
    const letter = Math.max(...lines.map(({ height: high }) => high)) ** 2 // of a long text one is little, and missed
    const covered = texts
      .slice(n + 1)
      .filter(other => shared(lines, other.lines) > 0.12 * Math.min(area, areaOf(other.lines)))
    const struck = shapes.filter(({ element: shape, box, isLarge, isIcon }) => {
      if (shape.contains(element) || element.contains(shape)) return false
      const overlap = shared(lines, [box])
      const covers = isIcon && !isLarge && overlap > 0.15 * Math.min(area, areaOf([box]))
      return covers || (overlap > Math.min(0.12 * area, 0.5 * letter) && overlap < 0.99 * area)
    })
    const over = blocksOver(element, lines, [0.1, 0.5, 0.9])
    const cut = over.filter(Boolean)
    const isCut = !covered.length && cut.length >= 0.15 * over.length && cut.length < over.length
    return [
      ...(isCut ? [{ kind: 'sheet' as const, text, other: cut[0]!.getAttribute('class') || cut[0]!.localName }] : []),
      ...covered.map(other => {
        const isHidden = isCovered(element, lines) || isCovered(other.element, other.lines)
        return { kind: isHidden ? ('sheet' as const) : ('text' as const), text, other: words(other.element) }
      }),
      ...struck.map(({ element: shape }) => {
        return { kind: 'icon' as const, text, other: shape.id || shape.getAttribute('class') || shape.tagName }
      }),
    ]
  })
}
