import { animate, lettered } from './block-motion.ts'
import type { Drawn } from './document.ts'
import type { Box } from './geometry.ts'
import { type Content, element } from './markup.ts'
import { chooseMotion } from './option-choice.ts'
import type { Stage } from './scene-plot.ts'
import { largestSize, lineCount } from './typography.ts'

// Large type that stands freely over the talk: edged in the colour it would stand on, so that it is legible on anything.

/** A Latin name and the Chinese that follows it take a line each. */
const NAME_FIRST = /^([a-z][\da-z .+\-−]{1,24})(\p{Script=Han}.*)$/iu

const linesOf = (text: string): string[] => {
  const [, name, rest] = NAME_FIRST.exec(text) ?? []
  return name && rest ? [name.trim(), rest.trim()] : [text]
}

export interface Headline {
  id: string
  kind: string
  text: string
  box: Box
  start: number
  end: number
  turn?: number // which of the motions in play it takes
  delay?: number
  above?: Content
}

/** The text with the largest type that fits into its place. */
export function drawHeadline(
  { selection, frame, unit, pace }: Stage,
  { id, kind, text, box, start, end, turn = 0, delay = 0, above }: Headline,
): Drawn {
  const chosen = chooseMotion(selection, turn, 'text')
  const lines = linesOf(text)
  const fontSize = largestSize(8 * unit, 3 * unit, size => {
    return lines.reduce((sum, line) => sum + lineCount(line, box.width / size), 0) * 1.25 * size <= box.height
  })
  const content = lines.map(line => element('span', { class: 'headline-line' }, lettered(line, chosen, 'text')))
  return {
    blocks: [
      {
        id,
        kind: `${kind} headline motion-${chosen}`,
        track: 3,
        start,
        end,
        style: { ...box, fontSize },
        content: [above, content],
      },
    ],
    steps: animate({ id, start: start + delay, end, kind: 'text', motion: chosen, longest: pace, frame }),
  }
}

export const css = `
.headline{position:absolute;display:flex;flex-direction:column;justify-content:flex-end;line-height:1.2;font-weight:700;letter-spacing:-.01em;text-align:center;text-wrap:balance;-webkit-text-stroke:.16em var(--background);paint-order:stroke fill;z-index:4}
.headline-line{display:block}
.on-white{color:#18211C;-webkit-text-stroke-color:#fff}
.emphasis{color:var(--accent)}
.emphasis-rule{align-self:center;width:1.2em;height:.1em;margin-bottom:.2em;background:var(--accent)}`
