import type { PlanGraphic } from '../../../shared/video/render-plan.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { lettered } from './block-motion.ts'
import type { Size } from './geometry.ts'
import { type Content, type Element, element } from './markup.ts'
import { largestSize, lineCount, textWidth } from './typography.ts'

// Cards for a figure, steps, a comparison or a new chapter that the narration names in passing.

const parts = (text: string) => text.split(/[，,；;]/).filter(part => part.trim())

/** The figure is sized to fill the card's width, the text to fit beneath. */
export function content({ kind, text, number }: PlanGraphic, room: Size, unit: number, motion: Motion): Element {
  const lines = kind === 'steps' || kind === 'comparison' ? parts(text) : [text]
  const across = room.width - 9 * unit
  const figure = number ? Math.min((0.9 * across) / textWidth(number), 0.42 * room.height, 22 * unit) : 0
  const size = largestSize((kind === 'chapter' ? 7 : 5.4) * unit, 2 * unit, size => {
    const rows = lines.reduce((sum, line) => sum + lineCount(line, across / size - 1.2) * 1.45 + 0.4, 0)
    return 1.15 * figure + (rows + 2) * size <= room.height
  })
  const items = lines.map(line => lettered(line, motion, 'text'))
  const bodies: Record<PlanGraphic['kind'], () => Content> = {
    numbers: () => [
      element('strong', { class: 'figure', style: `font-size:${figure.toFixed(2)}px` }, number),
      element('p', {}, items),
    ],
    steps: () =>
      element(
        'ol',
        {},
        items.map(item => element('li', {}, item)),
      ),
    comparison: () =>
      element(
        'div',
        { class: 'comparison-parts' },
        items.map(item => element('p', {}, item)),
      ),
    chapter: () => element('strong', {}, items),
  }
  return element(
    'div',
    { class: `graphic-card graphic-${kind}`, style: `font-size:${size.toFixed(2)}px` },
    bodies[kind](),
  )
}

export const css = `
.graphic{position:absolute;display:flex;flex-direction:column;justify-content:center;align-items:center;z-index:2}
.graphic-card{max-width:100%;padding:1em 1.2em;background:var(--panel);border-radius:var(--radius);line-height:1.45;text-wrap:balance}
.graphic-card strong{color:var(--accent);font-weight:700}
.graphic-numbers,.graphic-chapter{text-align:center}
.figure{display:block;white-space:nowrap;line-height:1.15;font-variant-numeric:tabular-nums}
.graphic-steps ol{display:grid;gap:.4em;padding-left:1.3em}
.graphic-steps li::marker{color:var(--accent);font-weight:700}
.comparison-parts{display:grid;gap:.6em}
.comparison-parts p{padding-left:.7em;border-left:.12em solid var(--accent)}`
