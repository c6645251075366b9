import type { Area } from '../scene.ts'

// Runs in the document's page. Brings one frame on, or one layer alone, for the browser to take a picture.

export function addStyle(): void {
  const style = document.createElement('style')
  style.textContent = `
*{transition:none!important;animation:none!important}
[data-out],[data-out] *{visibility:hidden!important}
.apart:not(.page),.apart:not(.page) body{background:none!important}
.apart body,.apart [data-layer=branch]{overflow:visible!important}
.apart [data-layer]{visibility:hidden!important;opacity:1!important}
.apart [data-layer]:not([data-layer=alive]){clip-path:none!important}
.apart [data-shown]{visibility:visible!important}`
  document.head.append(style)
}

/** The whole page at a frame; `stills` gives each video the picture it shows. */
export async function showWhole(frame: number, stills: (string | undefined)[]): Promise<void> {
  const { seek, timed, screens } = window.stage
  seek(frame)
  for (const [element, { first, end }] of timed) element.toggleAttribute('data-out', frame < first || frame >= end)
  const showing = screens.map((screen, index) => {
    const still = stills[index]
    if (still) screen.src = still
    return still && screen.decode()
  })
  await Promise.all(showing)
}

/**
 * One layer without those in it, opaque and not cut, with the given point of the frame moved to the window's corner.
 * Answers where it stands: taken out of its boxes, it could have moved.
 */
export function showAlone(layer: number, frame: number, left: number, top: number): Area {
  const { seek, layers } = window.stage
  const { classList } = document.documentElement
  classList.add('apart')
  classList.toggle('page', layer === 0)
  document.querySelector('[data-shown]')?.removeAttribute('data-shown')
  const element = layers![layer]!
  element.dataset.shown = ''
  document.body.style.translate = `${-left}px ${-top}px`
  seek(frame)
  const box = element.getBoundingClientRect()
  return [box.left + left, box.top + top, box.right + left, box.bottom + top]
}
