import type { Area, Colour } from '../scene.ts'

// Runs in the document's page. Tells the different pictures that an element shows apart, and how large they are.

declare global {
  interface Window {
    looks: {
      /** The style of an element without what moves or fades it. */
      stillOf(element: HTMLElement): string
      /** Whatever could change an element's own picture: equal texts are equal pictures. */
      keyOf(element: HTMLElement, whole: boolean): string
      /** How far that picture is painted beyond the box on each side; nothing when the element paints nothing. */
      reachOf(element: HTMLElement, whole: boolean, box: Area): Area | undefined
      /** The colour of an element that is nothing but a plain box. */
      colourOf(element: Element, whole: boolean): Colour | undefined
    }
  }
}

/** `whole`: with everything that is in the element, else only its own box and text. */
export function addLooks(): void {
  const { root, changed, screens } = window.stage
  const texts = (element: Element) => [...element.childNodes].filter(node => node instanceof Text)

  // What the compositor does by itself.
  const MOTION = /(?:^|\s)(?:opacity|visibility|transform|translate|rotate|scale|clip-path|will-change|z-index):[^;]*;/g
  const stillOf = ({ style }: HTMLElement): string => style.cssText.replace(MOTION, '')
  function keyOf(element: HTMLElement, whole: boolean): string {
    const { color, font, letterSpacing, webkitTextStroke, textShadow } = getComputedStyle(element)
    const { offsetWidth, offsetHeight, attributes } = element
    const key = [offsetWidth, offsetHeight, color, font, letterSpacing, webkitTextStroke, textShadow]
    if (changed.has(element)) {
      key.push(
        stillOf(element),
        whole
          ? element.innerHTML
          : texts(element)
              .map(text => text.data)
              .join(),
      )
      for (const { name, value } of attributes) if (name !== 'style') key.push(value)
    }
    return key.join('|')
  }

  const pixels = (text: string) => [...text.matchAll(/([\d.]+)px/g)].reduce((sum, [, size]) => sum + Number(size), 0)
  const isDrawn = (element: Element, css: CSSStyleDeclaration) =>
    !/^rgba.*, 0\)$/.test(css.backgroundColor) || hasOrnament(element, css)
  const hasOrnament = (element: Element, css: CSSStyleDeclaration) =>
    css.backgroundImage !== 'none' ||
    css.boxShadow !== 'none' ||
    css.borderStyle !== 'none' ||
    css.outlineStyle !== 'none' ||
    ['::before', '::after'].some(part => !/^(none|normal)$/.test(getComputedStyle(element, part).content))
  const range = document.createRange()
  function reachOf(element: HTMLElement, whole: boolean, box: Area): Area | undefined {
    if (element === root) return [0, 0, 0, 0] // what lies behind everything is painted with it
    let reach: Area | undefined
    const grow = ({ left, top, right, bottom }: DOMRect, more: number) => {
      const beyond = [box[0] - left, box[1] - top, right - box[2], bottom - box[3]].map(by => Math.ceil(by + more))
      reach = beyond.map((by, side) => Math.max(by, reach?.[side] ?? by)) as Area
    }
    function visit(part: Element, around: number): void {
      const css = getComputedStyle(part)
      if (css.display === 'none') return
      let more = around + 3 * pixels(css.filter) + 2
      if (part instanceof SVGGraphicsElement) {
        const { a = 1, d = 1 } = part.getScreenCTM() ?? {}
        more += pixels(css.strokeWidth) * Math.max(1, a, d)
      }
      if ((whole && !screens.includes(part as HTMLImageElement)) || isDrawn(part, css))
        grow(part.getBoundingClientRect(), more + pixels(css.boxShadow))
      for (const text of texts(part)) {
        if (!text.data.trim()) continue
        range.selectNodeContents(text)
        const ink = 0.3 * Number.parseFloat(css.fontSize) + pixels(css.webkitTextStrokeWidth) + pixels(css.textShadow)
        grow(range.getBoundingClientRect(), more + ink)
      }
      if (whole) for (const child of part.children) visit(child, more)
    }
    visit(element, 0)
    return reach
  }

  /** Nothing of an element shows but its only child. */
  const isCovered = (element: Element, child: Element) => {
    const [outer, inner] = [element, child].map(one => one.getBoundingClientRect()) as [DOMRect, DOMRect]
    const { opacity, clipPath } = getComputedStyle(child)
    const isWhole = opacity === '1' && clipPath === 'none'
    return (
      isWhole && (['left', 'top', 'right', 'bottom'] as const).every(side => Math.abs(outer[side] - inner[side]) < 0.01)
    )
  }
  function colourOf(element: Element, whole: boolean): Colour | undefined {
    const css = getComputedStyle(element)
    const [child, ...others] = whole ? element.children : []
    const isPlain =
      element.tagName === 'DIV' &&
      !texts(element).some(text => text.data.trim()) &&
      !hasOrnament(element, css) &&
      css.borderRadius === '0px' &&
      css.filter === 'none' &&
      css.maskImage === 'none'
    if (!isPlain || others.length) return undefined
    if (child) {
      const colour = isCovered(element, child) ? colourOf(child, true) : undefined
      return colour?.[3] === 255 ? colour : undefined
    }
    const [, ...values] = css.backgroundColor.match(/^rgba?\((\d+), (\d+), (\d+)(?:, ([\d.]+))?\)$/) ?? []
    const [red, green, blue, alpha = 1] = values.filter(Boolean).map(Number)
    if (red === undefined || (element === root && alpha < 1)) return undefined // behind the page shows what lies there
    return [red, green!, blue!, Math.round(alpha * 255)]
  }

  window.looks = { stillOf, keyOf, reachOf, colourOf }
}
