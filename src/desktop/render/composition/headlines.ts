import type { Motion } from '../../../shared/visual-elements.ts'
import { lettered } from './block-motion.ts'
import type { Style } from './document.ts'
import type { Box } from './geometry.ts'
import { type Content, element } from './markup.ts'
import { largestSize, lineCount } from './typography.ts'

// Large type that stands freely over the talk: edged in the colour it would stand on, so that it is legible on anything.

/** A Latin name and the Chinese that follows it take a line each. */
const NAME_FIRST = /^([a-z][\da-z .+\-−]{1,24})(\p{Script=Han}.*)$/iu

const linesOf = (text: string): string[] => {
  const [, name, rest] = NAME_FIRST.exec(text) ?? []
  return name && rest ? [name.trim(), rest.trim()] : [text]
}

export const headline = (text: string, motion: Motion): Content =>
  linesOf(text).map(line => element('span', { class: 'headline-line' }, lettered(line, motion, 'text')))

/** The place of a headline with the largest type that fits into it. */
export function headlineStyle(text: string, box: Box, most: number, unit: number): Style {
  const fits = (size: number) =>
    linesOf(text).reduce((sum, line) => sum + lineCount(line, box.width / size), 0) * 1.25 * size <= box.height
  return { ...box, fontSize: largestSize(most * unit, 3 * unit, fits) }
}

export const css = `
.headline{position:absolute;display:flex;flex-direction:column;justify-content:flex-end;line-height:1.2;font-weight:700;letter-spacing:-.01em;text-align:center;text-wrap:balance;-webkit-text-stroke:.16em var(--background);paint-order:stroke fill;z-index:4}
.headline-line{display:block}
.on-white{color:#18211C;-webkit-text-stroke-color:#fff}
.emphasis{color:var(--accent)}
.emphasis-rule{align-self:center;width:1.2em;height:.1em;margin-bottom:.2em;background:var(--accent)}`
