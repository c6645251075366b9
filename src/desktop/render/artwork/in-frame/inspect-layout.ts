/** Texts that lie on each other or on an icon right now. Sent to the frame as text: it uses nothing from outside. */
export function inspectLayout(stage: Element, width: number): { kind: 'text' | 'icon'; text: string; other: string }[] {
  const boxes = new Map<Element, DOMRect>()
  const boxOf = (element: Element) => {
    const box = boxes.get(element) ?? element.getBoundingClientRect()
    boxes.set(element, box)
    return box
  }
  const isVisible = (element: Element) => {
    const { width: across, height: down } = boxOf(element)
    if (across <= 1 || down <= 1) return false
    for (let up: Element | null = element; up && up !== stage; up = up.parentElement) {
      const { display, visibility, opacity } = getComputedStyle(up)
      if (display === 'none' || visibility === 'hidden' || Number(opacity) < 0.35) return false
    }
    return true
  }
  const TEXTS = 'text,p,span,div'
  const texts = [...stage.querySelectorAll(TEXTS)].filter(
    element => element.textContent!.trim() && !element.querySelector(TEXTS) && isVisible(element),
  )
  const ICON = '[data-role="icon"]'
  const isShape = (element: Element) => {
    if (element.closest('defs,clipPath,mask') || !isVisible(element)) return false
    if (element.matches('circle,ellipse') && getComputedStyle(element).fill === 'none' && !element.closest(ICON))
      return false
    const box = boxOf(element)
    return [box.width, box.height].every(side => side >= 0.02 * width && side <= 0.22 * width)
  }
  const shapes = [...stage.querySelectorAll(`${ICON},polygon,circle,ellipse`)].filter(isShape)

  const area = ({ width: across, height: down }: DOMRect) => across * down
  const shared = (a: DOMRect, b: DOMRect) =>
    Math.max(0, Math.min(a.right, b.right) - Math.max(a.left, b.left)) *
    Math.max(0, Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top))
  const words = (element: Element) => element.textContent!.trim().slice(0, 40)
  return texts.flatMap((element, n) => {
    const box = boxOf(element)
    const text = words(element)
    const covered = texts.slice(n + 1).filter(other => {
      const its = boxOf(other)
      return shared(box, its) > 0.12 * Math.min(area(box), area(its))
    })
    const struck = shapes.filter(shape => {
      if (shape.contains(element) || element.contains(shape)) return false
      const its = boxOf(shape)
      const inside = box.left >= its.left && box.right <= its.right && box.top >= its.top && box.bottom <= its.bottom
      const overlap = shared(box, its)
      const isIcon = shape.matches(`${ICON},polygon`)
      return (!inside && overlap > 0.12 * area(box)) || (isIcon && overlap > 0.15 * Math.min(area(box), area(its)))
    })
    return [
      ...covered.map(other => ({ kind: 'text' as const, text, other: words(other) })),
      ...struck.map(shape => {
        return { kind: 'icon' as const, text, other: shape.id || shape.getAttribute('class') || shape.tagName }
      }),
    ]
  })
}
