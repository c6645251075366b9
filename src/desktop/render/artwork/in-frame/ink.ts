/**
 * Where the letters of an element are, line by line: a line, and its padding, is higher. With `parts`, what such parts within
 * it say is theirs. Sent to the frame as text, like its neighbours.
 */
export function inkOf(element: Element, parts?: string): DOMRect[] {
  const AIR = 0.14 // of a line's height, above and below its letters
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  const lines: DOMRect[] = []
  while (texts.nextNode()) {
    const text = texts.currentNode
    if (!text.textContent!.trim() || (parts && text.parentElement!.closest(parts) !== element)) continue
    const words = document.createRange()
    words.selectNode(text)
    for (const { left, top, width, height } of words.getClientRects())
      if (width) lines.push(new DOMRect(left, top + AIR * height, width, (1 - 2 * AIR) * height))
  }
  return lines
}
