/**
 * Texts that their block stands there without: neither anything of their size is written on it, nor another text in their
 * place. `blocks` are those that show, `written` the texts. Sent to the frame as text, like its neighbours.
 */
export function awaitedTexts(
  stage: Element,
  width: number,
  blocks: { element: Element; box: DOMRect }[],
  written: Element[],
): Element[] {
  const fontOf = (element: Element) => Number.parseFloat(getComputedStyle(element).fontSize)
  const isInline = (element: Element) => getComputedStyle(element).display.startsWith('inline')
  const isOn = (text: Element, { left, right, top, bottom }: DOMRect) => {
    const box = text.getBoundingClientRect()
    const [x, y] = [(box.left + box.right) / 2, (box.top + box.bottom) / 2]
    return left < x && x < right && top < y && y < bottom
  }
  /** Where two would lie on each other, one comes after the other. */
  const isPlaceOf = (element: HTMLElement, other: Element) => {
    const { offsetParent, offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height } = element
    const { offsetLeft: x, offsetTop: y, offsetWidth: across, offsetHeight: down } = other as HTMLElement
    const isBeside = x >= left + width || left >= x + across || y >= top + height || top >= y + down
    return (other as HTMLElement).offsetParent === offsetParent && !isBeside
  }
  return [...stage.querySelectorAll<HTMLElement>('p,span,div,b,strong')].filter(element => {
    const hasWords = [...element.childNodes].some(node => node.nodeType === 3 && node.textContent!.trim())
    if (!hasWords || written.includes(element)) return false
    let ground: Element | null = element
    while (ground && ground !== stage && !window.checks.isPainted(ground)) ground = ground.parentElement
    const block = blocks.find(one => one.element === ground)
    if (!block || block.box.left < -1 || block.box.right > width + 1) return false // it is on its way
    let text = element
    while (isInline(text)) text = text.parentElement!
    const others = written.filter(other => isOn(other, block.box))
    const isTyped = text !== element && others.some(other => text.contains(other)) // letter by letter
    return isTyped || others.every(other => fontOf(other) < 0.7 * fontOf(text) && !isPlaceOf(text, other))
  })
}
