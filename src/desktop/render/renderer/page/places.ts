import type { Area, Shape } from '../scene.ts'

// Runs in the document's page. What style sheets say of an element's place, in pixels of the frame.

declare global {
  interface Window {
    places: {
      /** What cuts an element with all that is in it. */
      clipOf(element: HTMLElement, box: Area): Shape | undefined
      /** The area within its border, in which its contents show. */
      insideOf(element: HTMLElement, box: Area): Shape
      /** Where the whole picture of a video would lie that is fitted into its box. */
      pictureOf(element: HTMLImageElement, box: Area): Area
      /** Ends the reading: the document has to be drawn whole. */
      refuse(element: Element, why: string): never
    }
  }
}

export function addPlaces(): void {
  const { root } = window.stage
  const refuse = (element: Element, why: string): never => {
    throw new Error(`${element.id || element.getAttribute('class') || element.tagName}: ${why}`)
  }
  const length = (text: string, size: number) => (Number.parseFloat(text) * (text.endsWith('%') ? size : 100)) / 100

  /** Boxes that only the layout places are painted on whole pixels. */
  function painted(element: Element, area: Area): Area {
    for (let up = element; up !== root; up = up.parentElement!)
      if (!/^none$|^matrix\(1, 0, 0, 1, 0, 0\)$/.test(getComputedStyle(up).transform)) return area
    return area.map(Math.round) as Area
  }

  function clipOf(element: HTMLElement, [left, top, right, bottom]: Area): Shape | undefined {
    const { clipPath } = getComputedStyle(element)
    if (clipPath === 'none') return undefined
    const [, kind, values = ''] = clipPath.match(/^(inset|circle)\(([^)]*)\)$/) ?? []
    const [width, height] = [right - left, bottom - top]
    if (kind === 'inset' && !values.includes('round')) {
      const [t = '', r = t, b = t, l = r] = values.split(' ')
      return [
        left + length(l, width),
        top + length(t, height),
        right - length(r, width),
        bottom - length(b, height),
        0,
        0,
      ]
    }
    if (kind === 'circle') {
      const [size = '', , x = '50%', y = '50%'] = values.split(' ')
      const radius = length(size, Math.hypot(width, height) / Math.SQRT2)
      const [atX, atY] = [left + length(x, width), top + length(y, height)]
      return [atX - radius, atY - radius, atX + radius, atY + radius, radius, radius]
    }
    return refuse(element, `clip-path ${clipPath}`)
  }

  function insideOf(element: HTMLElement, box: Area): Shape {
    const css = getComputedStyle(element)
    const [width, height] = [box[2] - box[0], box[3] - box[1]]
    const zoom = width / (element.offsetWidth || width)
    const [left, top, right, bottom] = (['Left', 'Top', 'Right', 'Bottom'] as const).map(
      side => Number.parseFloat(css[`border${side}Width`]) * zoom,
    ) as Area
    const corners = [
      css.borderTopLeftRadius,
      css.borderTopRightRadius,
      css.borderBottomLeftRadius,
      css.borderBottomRightRadius,
    ]
    if (new Set(corners).size > 1) refuse(element, 'corners of different sizes')
    const [x = '', y = x] = corners[0]!.split(' ')
    const radius = (text: string, size: number) => length(text, size) * (text.endsWith('%') ? 1 : zoom)
    const [radiusX, radiusY] = [radius(x, width), radius(y, height)]
    const fit = Math.min(1, width / (2 * radiusX || 1), height / (2 * radiusY || 1))
    const area = painted(element, [box[0] + left, box[1] + top, box[2] - right, box[3] - bottom])
    return [...area, Math.max(0, radiusX * fit - left), Math.max(0, radiusY * fit - left)]
  }

  function pictureOf(element: HTMLImageElement, [left, top, right, bottom]: Area): Area {
    const { objectFit, objectPosition } = getComputedStyle(element)
    const ratios = [(right - left) / element.naturalWidth, (bottom - top) / element.naturalHeight]
    const one = { contain: Math.min(...ratios), cover: Math.max(...ratios) }[objectFit]
    if (!one && objectFit !== 'fill') refuse(element, `object-fit ${objectFit}`)
    const [width, height] = [element.naturalWidth * (one ?? ratios[0]!), element.naturalHeight * (one ?? ratios[1]!)]
    const [x = '', y = ''] = objectPosition.split(' ')
    const [atX, atY] = [left + length(x, right - left - width), top + length(y, bottom - top - height)]
    return painted(element, [atX, atY, atX + width, atY + height])
  }

  window.places = { clipOf, insideOf, pictureOf, refuse }
}
