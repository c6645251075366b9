import { openRenderPage } from './render-page.ts'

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
  const page = await openRenderPage(htmlFile)
  try {
    return await page.run(measure)
  } finally {
    await page.close()
  }
}

/** Runs in the page. */
async function measure(): Promise<LayoutReport> {
  await document.fonts.ready
  const root = document.getElementById('root') as HTMLElement
  const [width, height] = [Number(root.dataset.width), Number(root.dataset.height)]
  const timeline = (window as unknown as { __timelines: { main: { seek(time: number, quiet: boolean): void } } })
    .__timelines.main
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
  const graphics = [...document.querySelectorAll<HTMLElement>('.story-scene')].map((element, index) => {
    timeline.seek(Number(element.dataset.start) + Number(element.dataset.duration) / 2, false)
    const box = boxOf(element)
    const text = [...element.querySelectorAll('[data-story-text]')].flatMap(inner => {
      const innerBox = boxOf(inner)
      const away = innerBox.x >= width || innerBox.x + innerBox.width <= 0 // not yet in the picture, or no longer
      if (away) return []
      return [{ text: inner.textContent ?? '', ...innerBox, overflow: outside(innerBox, box) || tooWide(inner) }]
    })
    const overflow = text.some(entry => entry.overflow) || element.scrollHeight > element.clientHeight + 1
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
