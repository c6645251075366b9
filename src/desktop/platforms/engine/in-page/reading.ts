import { all, textOf } from './elements.ts'
import { WORKS } from './page-words.ts'

// What the scripts that read accounts have in common.

function isSeen(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  const { display, visibility } = getComputedStyle(element)
  return width > 0 && height > 0 && display !== 'none' && visibility !== 'hidden' && visibility !== 'collapse'
}

export const seen = (selector: string, within?: ParentNode): HTMLElement[] => all(selector, within).filter(isSeen)
export const texts = (elements: HTMLElement[]): string[] => elements.map(textOf)
export const distinct = <T>(values: (T | undefined)[]): T[] => [...new Set(values.filter(value => value) as T[])]

/** The text of the page when it says little, and nothing that people wrote: then it is all about one thing. */
export function shortPage(longest: number): string {
  const text = document.querySelector(WORKS) ? '' : textOf(document.body)
  return text.length < longest ? text : ''
}

/** What the platform says stands in the way. */
export function issueIn(said: string, limited: RegExp, offline: RegExp): 'rate_limited' | 'network_error' | undefined {
  if (limited.test(said)) return 'rate_limited'
  return offline.test(said) ? 'network_error' : undefined
}

/** A view component of the page, as its framework leaves it on the element. */
export type Component = Record<string, unknown> & { $children?: Component[] }
export const componentOf = (element: Element | null): Component | undefined =>
  (element as (Element & { __vue__?: Component }) | null)?.__vue__

/** An id of a person: digits, however the page keeps them. */
export function personId(value: unknown, longest: number): string | undefined {
  const id = Number.isSafeInteger(value) ? String(value) : value
  return typeof id === 'string' && /^[1-9]\d*$/.test(id) && id.length <= longest ? id : undefined
}

/** What somebody is called. A page shows blanks in a row as one, its data keeps them all. */
export const personName = (value: unknown): string =>
  String(value ?? '')
    .trim()
    .replace(/[^\S\n]+/g, ' ')
// biome-ignore lint/suspicious/noControlCharactersInRegex: no name holds any
export const isName = (name: string): boolean => name !== '' && name.length <= 80 && !/[\0-\x1f]/.test(name)

/** An address that pictures may come from: encrypted, without secrets, on one of the domains. */
export function pictureAddress(source: unknown, domains: string[]): URL | undefined {
  if (typeof source !== 'string' || !source || source.length > 4096 || !URL.canParse(source, location.href)) return
  const url = new URL(source, location.href)
  const plain = url.protocol === 'https:' && !url.username && !url.password && !url.port && !url.hash
  return plain && domains.some(domain => `.${url.hostname}`.endsWith(`.${domain}`)) ? url : undefined
}

const NO_PORTRAIT = /logo|品牌|二维码|qrcode|qr-code|cover|封面|thumbnail|poster/i
export const isPortrait = (picture: HTMLElement): boolean =>
  !NO_PORTRAIT.test([picture.className, picture.getAttribute('alt'), picture.ariaLabel].join(' '))
export const sourceOf = (picture: HTMLElement): string => {
  const { currentSrc, src } = picture as HTMLImageElement
  return currentSrc || src
}

const UNITS: Record<string, number> = { 万: 1e4, 萬: 1e4, 亿: 1e8, 億: 1e8, w: 1e4, k: 1e3, m: 1e6 }

/** A number as pages show it: 1.2万. `strict` asks for commas where they belong. */
export function countIn(text: string, { strict = false } = {}): number | undefined {
  const bare = strict ? text.replace(/\s/g, '').replace(/，/g, ',') : text.replace(/,/g, '').trim()
  const form = strict ? /^(\d+|\d{1,3}(?:,\d{3})+)(\.\d+)?([万萬亿億]?)$/ : /^(\d+)(\.\d+)?\s*([万亿wkm]?)$/i
  const [, whole, fraction = '', unit = ''] = form.exec(bare) ?? []
  if (!whole) return undefined
  const count = Math.round(Number(whole.replace(/,/g, '') + fraction) * (UNITS[unit.toLowerCase()] ?? 1))
  return Number.isSafeInteger(count) ? count : undefined
}
