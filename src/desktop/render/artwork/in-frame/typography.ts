export interface TypographyReport {
  small: string[]
  adjustments: { text: string; from: number; to: number }[]
}

/** Texts that come out too small to be read; `normalize` raises them. Sent to the frame as text, like its neighbour. */
export function artworkTypography(stage: Element, width: number, normalize = false): TypographyReport {
  const least = Math.ceil(0.035 * width)
  const report: TypographyReport = { small: [], adjustments: [] }
  const scaleOf = (element: Element) => {
    let scale = 1
    let drawing = element.closest('svg')
    while (drawing) {
      const { width: across, height: down } = drawing.getBoundingClientRect()
      const view = drawing.viewBox.baseVal
      if (view && view.width > 0 && view.height > 0 && across > 0 && down > 0)
        scale *= Math.min(across / view.width, down / view.height)
      drawing = drawing.parentElement?.closest('svg') ?? null
    }
    return scale
  }
  for (const element of stage.querySelectorAll<HTMLElement | SVGElement>('*')) {
    const own = [...element.childNodes].map(node => (node.nodeType === 3 ? node.textContent : '')).join('')
    const text = own.trim()
    if (!text || element.closest('defs,clipPath,mask,[data-role="icon"]')) continue
    if (/^(?:\p{Extended_Pictographic}|\ufe0f|\u200d|\s)+$/u.test(text)) continue
    const scale = scaleOf(element)
    const size = Number.parseFloat(getComputedStyle(element).fontSize)
    if (!Number.isFinite(size) || size * scale >= least - 0.1) continue
    if (normalize) {
      const to = Math.ceil(least / scale)
      element.style.fontSize = `${to}px`
      report.adjustments.push({ text: text.slice(0, 60), from: size, to })
    } else report.small.push(`${text.slice(0, 60)} [${Math.round(size * scale)}px]`)
  }
  return report
}
