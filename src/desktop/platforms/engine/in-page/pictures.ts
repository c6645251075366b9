import { all, isVisible } from './elements.ts'

// Which picture a part of the page shows, as a short sign of its address.

const PLACEHOLDER = /data:image\/gif;base64,R0lGODlhAQAB/
const SIGNATURE = ['x-expires', 'x-signature', 'x-orig-expires', 'x-orig-sign']

/** The sign of the one picture in there; empty when there is none, or more than one. */
export function shownPicture(area: HTMLElement, domain: string): string {
  const candidates = all('img, div, span, [style]', area).filter(isVisible)
  const addresses = new Set(candidates.map(addressOf).flatMap(address => (address ? [unsigned(address, domain)] : [])))
  const [address, ...more] = addresses
  return address && !more.length ? fingerprint(address) : ''
}

function addressOf(element: HTMLElement): string {
  const picture = element instanceof HTMLImageElement ? element : undefined
  if (picture && !(picture.complete && picture.naturalWidth)) return ''
  const shown =
    picture?.currentSrc || picture?.src || getComputedStyle(element).backgroundImage || element.style.backgroundImage
  const address = shown.replace(/^url\((["']?)(.*)\1\)$/, '$2')
  return ['', 'none', 'about:blank'].includes(address) || PLACEHOLDER.test(address) ? '' : address
}

/** Pictures of the platform's own are signed anew each time they are asked for. */
function unsigned(address: string, domain: string): string {
  if (!address.startsWith('https:') || !URL.canParse(address)) return address
  const url = new URL(address)
  if (!`.${url.hostname}`.endsWith(`.${domain}`)) return address
  for (const key of SIGNATURE) url.searchParams.delete(key)
  return url.href
}

function fingerprint(text: string): string {
  let hash = 2166136261
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  return `${(hash >>> 0).toString(16)}:${text.length}`
}
