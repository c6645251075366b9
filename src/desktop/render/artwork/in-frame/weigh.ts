import type { ArtworkSample } from '../../../../shared/video/generated-artwork.ts'

/**
 * What a picture is worth to somebody who looks at a phone: how large its words are, how much of the sheet is used, and
 * which blocks still wait for their words. Sent to the frame as text, like its neighbours.
 */
export function weighPicture(
  stage: Element,
  shown: Element[],
  sheet: DOMRect,
  heading: string,
): Pick<ArtworkSample, 'largest' | 'largestText' | 'said' | 'saidText' | 'filled' | 'empty' | 'waits'> {
  const CELLS = 24 // each way
  const wordsOf = (element: Element) =>
    [...element.childNodes].filter(node => node.nodeType === 3 && node.textContent!.trim())
  const linesOf = (words: ChildNode[]) =>
    words.flatMap(node => {
      const range = document.createRange()
      range.selectNode(node)
      return [...range.getClientRects()]
    })
  const isGround = ({ left, right, top, bottom }: DOMRect) => {
    const [across, down] = [Math.min(right, sheet.right) - Math.max(left, 0), Math.min(bottom, sheet.bottom) - top]
    return across * down > 0.85 * sheet.width * sheet.height
  }
  const blocks = shown
    .filter(window.checks.isPainted)
    .map(element => ({ element, box: element.getBoundingClientRect() }))
    .filter(({ box }) => !isGround(box))
  const written = shown.flatMap(element => {
    const lines = element.closest('[data-role="icon"]') ? [] : linesOf(wordsOf(element))
    return lines.length ? [{ element, lines }] : []
  })

  const fontOf = (element: Element) => Number.parseFloat(getComputedStyle(element).fontSize)
  const sizeOf = (element: Element) => {
    const drawn = element instanceof SVGGraphicsElement && element.getScreenCTM()
    const across = (element as HTMLElement).offsetWidth
    const scale = drawn ? Math.hypot(drawn.a, drawn.b) : across ? element.getBoundingClientRect().width / across : 1
    return scale * fontOf(element)
  }

  const boxes = [...blocks.map(({ box }) => box), ...written.flatMap(({ lines }) => lines)]
  const cells = Array.from({ length: CELLS ** 2 }, (_, i) => [i % CELLS, Math.floor(i / CELLS)] as const)
  const taken = cells.filter(([column, row]) => {
    const [x, y] = [((column + 0.5) * sheet.width) / CELLS, ((row + 0.5) * sheet.height) / CELLS]
    return boxes.some(({ left, right, top, bottom }) => left <= x && x < right && top <= y && y < bottom)
  })
  const rows = Array.from({ length: CELLS }, (_, at) => (taken.some(([, row]) => row === at) ? '1' : '0'))
  const bare = rows.join('').split('1')

  const nameOf = (element: Element) => element.textContent!.trim().slice(0, 20)
  const largestOf = (texts: typeof written) =>
    texts
      .map(({ element }) => ({ text: nameOf(element), size: Math.round(sizeOf(element)) }))
      .reduce((most, one) => (one.size > most.size ? one : most), { text: '', size: 0 })
  const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '')
  const items = written.filter(({ element }) => {
    const text = lettersOf(element.textContent!)
    const isNumber = /^[1-9]$/.test(text) && !wordsOf(element.parentElement!).length // that of a step says nothing
    return !lettersOf(heading).includes(text) && !isNumber
  })

  const texts = written.map(({ element }) => element)
  const [largest, said] = [largestOf(written), largestOf(items)]
  return {
    largest: largest.size,
    largestText: largest.text,
    said: items.length ? said.size : undefined,
    saidText: said.text,
    filled: taken.length / cells.length,
    empty: Math.max(...bare.map(({ length }) => length)) / CELLS,
    waits: window.checks.awaitedTexts(stage, sheet.width, blocks, texts).map(nameOf),
  }
}
