/** Hue in degrees, saturation and brightness from 0 to 1. */
export interface Hsv {
  h: number
  s: number
  v: number
}

const between = (value: number, most: number) => Math.min(most, Math.max(0, value))

/** `#rrggbb` in small letters, also from `#rgb`; nothing when the text is no colour. */
export function normalize(value: unknown): string | undefined {
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(String(value ?? '').trim())?.[1]?.toLowerCase()
  return digits && `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`
}

export function hsvToHex(h: number, s: number, v: number): string {
  const hue = (((h % 360) + 360) % 360) / 60
  const value = between(v, 1)
  const chroma = value * between(s, 1)
  const channel = (offset: number) => {
    const k = (offset + hue) % 6
    return Math.round((value - chroma * between(Math.min(k, 4 - k), 1)) * 255)
  }
  return `#${[5, 3, 1].map(offset => channel(offset).toString(16).padStart(2, '0')).join('')}`
}

export function hexToHsv(value: unknown): Hsv | undefined {
  const color = normalize(value)
  if (!color) return undefined
  const [r, g, b] = [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16) / 255) as [number, number, number]
  const most = Math.max(r, g, b)
  const span = most - Math.min(r, g, b)
  const turn = !span ? 0 : most === r ? (g - b) / span : most === g ? (b - r) / span + 2 : (r - g) / span + 4
  return { h: (turn * 60 + 360) % 360, s: most && span / most, v: most }
}

/** Saturation and brightness at a point of the square. */
export const colorPoint = (
  x: number,
  y: number,
  box: { left: number; top: number; width: number; height: number },
) => ({
  s: between((x - box.left) / Math.max(1, box.width), 1),
  v: 1 - between((y - box.top) / Math.max(1, box.height), 1),
})

/** Writes a colour to an input; its events are sent only when the colour is a new one. */
export function commit(input: HTMLInputElement, value: unknown): boolean {
  const color = normalize(value)
  if (!color || input.disabled || !input.isConnected) return false
  if (input.value.toLowerCase() !== color) {
    input.value = color
    for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true }))
  }
  return true
}

export const kestoColorValues = { normalize, commit, hsvToHex, hexToHsv, colorPoint }
