// Runs in an artwork's frame, in a world of its own: the artwork's script can't change what this calls.

/** The pictures that the artwork shows, by material. */
export const readImages = (): Record<string, string> =>
  Object.fromEntries(
    [...document.querySelectorAll<HTMLElement>('#stage [data-asset]')].map(element => [
      element.dataset.asset!,
      element.getAttribute('src') ?? element.getAttribute('href') ?? '',
    ]),
  )

/** All that the frame shows now, as the text of a picture in which pictures are named: equal texts look the same. */
export function writeArtwork(width: number, height: number, style: string): string {
  const stage = document.getElementById('stage')!
  if (stage.querySelector('canvas, video, iframe')) throw new Error('the artwork holds what no text can tell')
  const copy = document.implementation.createHTMLDocument().importNode(stage, true) // there nothing is loaded
  for (const element of copy.querySelectorAll<HTMLElement>('[data-asset]'))
    element.setAttribute(element.tagName === 'IMG' ? 'src' : 'href', `asset:${element.dataset.asset}`)
  const sheet = [...document.styleSheets].flatMap(({ cssRules }) => [...cssRules].map(rule => rule.cssText)).join('\n')
  const escaped = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/"/g, '&quot;')
  const size = `width="${width}" height="${height}"`
  return `<svg xmlns="http://www.w3.org/2000/svg" ${size}><foreignObject ${size}><div xmlns="http://www.w3.org/1999/xhtml" style="${escaped(style)};width:${width}px;height:${height}px"><html><style>${escaped(sheet)}
*{transition:none!important;animation:none!important}</style><body>${new XMLSerializer().serializeToString(copy)}</body></html></div></foreignObject></svg>`
}
