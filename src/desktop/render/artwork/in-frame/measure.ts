import type { ArtworkSample } from '../../../../shared/video/generated-artwork.ts'

/** What an artwork has to keep to. */
export interface Bounds {
  elements: number
  face: { top: number; bottom: number }
  round: { left: number; right: number; top: number; bottom: number }
  end: number
}

export interface Measured extends Omit<ArtworkSample, 'time'> {
  fault?: string
}

/** Runs beside an artwork, in a world that its script can't reach: what shows now, and what of it can't be read. */
export function measureArtwork(
  width: number,
  height: number,
  scene: { presenter: string; heading: string },
  bounds: Bounds,
): Measured {
  const { elements, face, round, end } = bounds
  const stage = document.getElementById('stage')!
  const faultOf = () => {
    try {
      if (parent.document) return '专属画面没有与应用隔离'
    } catch {} // as it should be
    if (stage.querySelector('canvas,video,iframe')) return '专属画面包含无法合成的元素'
    if (stage.querySelectorAll('*').length > elements) return '专属画面的元素过多，请减少图形数量'
    const written = `<p xmlns="http://www.w3.org/1999/xhtml">${new XMLSerializer().serializeToString(stage)}</p>`
    if (new DOMParser().parseFromString(written, 'application/xml').querySelector('parsererror'))
      return '专属画面包含无法合成的属性或字符'
  }
  const shown = [...stage.querySelectorAll('*')].filter(element => {
    const { width: across, height: down, left, right, top, bottom } = element.getBoundingClientRect()
    const isOutside = right < 1 || left > width - 1 || bottom < 1 || top > height - 1 // it waits there for its entry
    if (!across || !down || isOutside) return false
    for (let up: Element | null = element; up && up !== stage.parentElement; up = up.parentElement) {
      const { display, visibility, opacity } = getComputedStyle(up)
      if (display === 'none' || visibility === 'hidden' || Number(opacity) < 0.1) return false
    }
    return true
  })
  const texts = shown.flatMap(element => {
    const lines = window.checks.inkOf(element, '*')
    return lines.length ? [{ text: element.textContent!.trim(), lines }] : []
  })
  const isSafe = ({ left, top, right, bottom }: DOMRect) => {
    if (scene.presenter === 'full')
      return (top >= 0 && bottom <= face.top * height) || (top >= face.bottom * height && bottom <= end * height)
    if (bottom > end * height) return false
    const isBeside = right <= round.left * width || left >= round.right * width
    return isBeside || bottom <= round.top * height || top >= round.bottom * height
  }
  const span = (from: number, to: number) => [from, to].map(Math.round).join('至')
  return {
    fault: faultOf(),
    visible: shown.length,
    unsafeText: texts.flatMap(({ text, lines }) => {
      const line = lines.find(one => !isSafe(one))
      if (!line) return []
      return [`${text.slice(0, 40)} [x=${span(line.left, line.right)}，y=${span(line.top, line.bottom)}px]`]
    }),
    overflow: texts.flatMap(({ text, lines }) => {
      const isOver = ({ left, top, right, bottom }: DOMRect) =>
        left < -0.5 || top < -0.5 || right > width + 0.5 || bottom > height + 0.5
      return lines.some(isOver) ? [text.slice(0, 60)] : []
    }),
    smallText: window.checks.artworkTypography(stage, width).small,
    collisions: window.checks.inspectLayout(stage, width),
    ...window.checks.weighPicture(stage, shown, new DOMRect(0, 0, width, end * height), scene.heading),
  }
}
