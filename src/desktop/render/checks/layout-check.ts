import { RenderHost } from '../render-host.ts'

// Measures captions and storyboard cards with the fonts that are really used, in the document that was rendered.

interface Box {
  x: number
  y: number
  width: number
  height: number
}

export interface LayoutReport {
  width: number
  height: number
  captions: (Box & { index: number; text: string; font: string; fontSize: number; overflow: boolean })[]
  overflow: number[]
  graphics: (Box & { index: number; id: string; padding: number; text: TextBox[]; overflow: boolean })[]
  graphicsOverflow: number[]
}

type TextBox = Box & { text: string; overflow: boolean }

export async function layoutCheck(htmlFile: string): Promise<LayoutReport> {
  const host = await RenderHost.start()
  try {
    const page = await host.open(htmlFile)
    return await page.run(measure)
  } finally {
    await host.end()
  }
}

/** Runs in the page. */
async function measure(): Promise<LayoutReport> {
  await document.fonts.ready
  const root = document.getElementById('root') as HTMLElement
  const [width, height] = [Number(root.dataset.width), Number(root.dataset.height)]
  const timeline = window.__timelines!.main!
  const boxOf = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return { x, y, width, height }
  }
  const outside = (inner: Box, outer: Box) =>
    inner.x < outer.x - 0.5 ||
    inner.y < outer.y - 0.5 ||
    inner.x + inner.width > outer.x + outer.width + 0.5 ||
    inner.y + inner.height > outer.y + outer.height + 0.5
  const tooWide = (element: Element) => element.scrollWidth > element.clientWidth + 1
  const frame = { x: 0, y: 0, width, height }

  const captions = [...document.querySelectorAll<HTMLElement>('.caption')].map((element, index) => {
    timeline.seek(Number(element.dataset.start) + 0.3, false)
    const box = boxOf(element)
    const { fontFamily: font, fontSize } = getComputedStyle(element)
    const overflow = outside(box, frame) || tooWide(element)
    return { index, text: element.textContent ?? '', font, fontSize: Number.parseFloat(fontSize), ...box, overflow }
  })
  const isAway = ({ x, width: wide }: Box) => x >= width || x + wide <= 0
  // What is on its way at the middle of its scene, or not in the picture, is measured when it stands.
  const A_FRAME = 0.04
  const moments = [0.5, 0.75, 0.9, 0.3, 0.15]
  const graphics = [...document.querySelectorAll<HTMLElement>('.story-scene,.strips,.tape')].map((element, index) => {
    const inStage = element.matches('.story-scene')
    const left = new Set(element.querySelectorAll(inStage ? '[data-story-text]' : '.line'))
    const found = new Map<Element, TextBox>()
    for (const part of moments) {
      if (!left.size) break
      const at = Number(element.dataset.start) + Number(element.dataset.duration) * part
      timeline.seek(at, false)
      const seen = [...left].flatMap(inner => {
        const box = boxOf(inner)
        const overflow = outside(box, inStage ? boxOf(element) : frame) || (inStage && tooWide(inner))
        return isAway(box) ? [] : [{ inner, box, overflow }]
      })
      if (seen.some(({ overflow }) => overflow)) timeline.seek(at + A_FRAME, false)
      for (const { inner, box, overflow } of seen) {
        if (overflow && Math.abs(boxOf(inner).x - box.x) + Math.abs(boxOf(inner).y - box.y) > 0.1) continue // it moves
        found.set(inner, { text: inner.textContent ?? '', ...box, overflow })
        if (!overflow) left.delete(inner)
      }
    }
    const box = boxOf(element)
    const text = [...found.values()]
    const overflow = text.some(entry => entry.overflow) || (inStage && element.scrollHeight > element.clientHeight + 1)
    const padding = Number.parseFloat(getComputedStyle(element).paddingTop)
    return { index, id: element.id, ...box, padding, text, overflow }
  })
  const indexes = (entries: { index: number; overflow: boolean }[]) =>
    entries.filter(entry => entry.overflow).map(entry => entry.index)
  return {
    width,
    height,
    captions,
    overflow: indexes(captions),
    graphics,
    graphicsOverflow: indexes(graphics),
  }
}
