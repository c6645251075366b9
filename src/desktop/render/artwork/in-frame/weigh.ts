import type { ArtworkSample } from '../../../../shared/video/generated-artwork.ts'

/**
 * What a picture is worth to somebody who looks at a phone: how large its words are, and how much of the sheet is used.
 * Over a talk only words count that stand on something. Sent to the frame as text, like its neighbours.
 */
export function weighPicture(
  shown: Element[],
  sheet: DOMRect,
  { presenter, heading }: { presenter: string; heading: string },
): Pick<ArtworkSample, 'largest' | 'said' | 'filled' | 'empty'> {
  const CELLS = 24 // each way
  const wordsOf = (element: Element) =>
    [...element.childNodes].filter(node => node.nodeType === 3 && node.textContent!.trim())
  const linesOf = (words: ChildNode[]) =>
    words.flatMap(node => {
      const range = document.createRange()
      range.selectNode(node)
      return [...range.getClientRects()]
    })
  const isPainted = (element: Element) => {
    const { backgroundColor, backgroundImage } = getComputedStyle(element)
    const isDrawn = element.matches('img,image,rect,circle,ellipse,path,polygon,polyline,line')
    return isDrawn || backgroundImage !== 'none' || !/, 0\)$/.test(backgroundColor)
  }
  const isGround = ({ width, height }: DOMRect) => width * height > 0.5 * sheet.width * sheet.height
  const painted = shown.filter(isPainted).map(element => element.getBoundingClientRect())
  const written = shown.flatMap(element => {
    const lines = element.closest('[data-role="icon"]') ? [] : linesOf(wordsOf(element))
    return lines.length ? [{ element, lines }] : []
  })

  const isLegible = ({ element, lines: [line] }: (typeof written)[number]) => {
    const { textShadow, webkitTextStrokeWidth } = getComputedStyle(element)
    if (presenter === 'circle' || textShadow !== 'none' || webkitTextStrokeWidth !== '0px') return true
    const [x, y] = [(line!.left + line!.right) / 2, (line!.top + line!.bottom) / 2]
    return painted.some(({ left, right, top, bottom }) => left < x && x < right && top < y && y < bottom)
  }
  const sizeOf = (element: Element) => {
    const drawn = element instanceof SVGGraphicsElement && element.getScreenCTM()
    const across = (element as HTMLElement).offsetWidth
    const scale = drawn ? Math.hypot(drawn.a, drawn.b) : across ? element.getBoundingClientRect().width / across : 1
    return scale * Number.parseFloat(getComputedStyle(element).fontSize)
  }

  const boxes = [...painted.filter(box => !isGround(box)), ...written.flatMap(({ lines }) => lines)]
  const cells = Array.from({ length: CELLS ** 2 }, (_, i) => [i % CELLS, Math.floor(i / CELLS)] as const)
  const taken = cells.filter(([column, row]) => {
    const [x, y] = [((column + 0.5) * sheet.width) / CELLS, ((row + 0.5) * sheet.height) / CELLS]
    return boxes.some(({ left, right, top, bottom }) => left <= x && x < right && top <= y && y < bottom)
  })
  const rows = Array.from({ length: CELLS }, (_, at) => (taken.some(([, row]) => row === at) ? '1' : '0'))
  const largestOf = (texts: typeof written) => Math.round(Math.max(0, ...texts.map(({ element }) => sizeOf(element))))
  const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '')
  const legible = written.filter(isLegible)
  const items = written.filter(({ element }) => !lettersOf(heading).includes(lettersOf(element.textContent!)))
  return {
    largest: largestOf(legible),
    said: items.length ? largestOf(items.filter(isLegible)) : undefined,
    filled: taken.length / cells.length,
    empty:
      Math.max(
        ...rows
          .join('')
          .split('1')
          .map(({ length }) => length),
      ) / CELLS,
  }
}
