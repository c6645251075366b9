import type { PlanGraphic, StoryboardScene } from '../../../shared/video/render-plan.ts'
import { saysTheSame, widthOf } from '../../../shared/video/typesetting.ts'

// What a scene says, whoever planned it: a storyboard, or a card that the narration gave rise to by itself.

type MessageKind = 'rows' | 'sides' | 'figure' | 'words'

export interface Message {
  kind: MessageKind
  heading: string // may be empty
  items: { text: string; at: number }[]
  mark?: 'number' | 'tick'
  flows?: boolean // each item leads to the next
  figure?: string
}

const LONGEST_FIGURE = 9 // type sizes

const ROWS: Record<string, Pick<Message, 'mark' | 'flows'>> = {
  process: { mark: 'number', flows: true },
  timeline: { flows: true },
  features: { mark: 'tick' },
}

const APART = 0.45 // seconds between things that are said at once
const READ = 1.5 // that the last one needs

/** What a scene lists, each with the moment at which it is said; what comes too late to be read comes earlier. */
export function itemsOf({ items, itemStarts, start, end }: StoryboardScene): Message['items'] {
  const apart = Math.min(APART, Math.max(0, end - READ - start) / items.length)
  let last = Number.NEGATIVE_INFINITY
  return items.map((text, k) => {
    const at = itemStarts[k] ?? start + ((k + 0.4) * (end - start)) / (items.length + 0.4)
    const latest = end - READ - apart * (items.length - 1 - k)
    last = Math.max(start, Math.min(latest, Math.max(at, last + apart)))
    return { text, at: last }
  })
}

/** What is said first comes with its scene: nobody looks at an empty sheet. */
export const fromTheStart = (items: Message['items'], start: number): Message['items'] =>
  items.map(({ text, at }, k) => ({ text, at: k ? Math.max(at, start + k * APART) : start }))

export function messageOfScene(scene: StoryboardScene): Message {
  const { type, heading } = scene
  const said = itemsOf(scene)
  const first = said[0]!.text
  const repeats = said.length === 1 && saysTheSame(first, heading)
  if (type === 'price' && widthOf(first) <= LONGEST_FIGURE)
    return { kind: 'figure', heading: repeats ? '' : heading, figure: first, items: said }
  if (repeats) return { kind: 'words', heading: first, items: [] }
  if (type === 'comparison' && said.length === 2) return { kind: 'sides', heading, items: said }
  return { kind: 'rows', heading, items: said, ...ROWS[type] }
}

const parts = (text: string) => text.split(/[，,；;]/).filter(part => part.trim())

export function messageOfGraphic({ kind, text, number, start, end }: PlanGraphic): Message {
  const spread = (texts: string[]) =>
    texts.slice(0, 6).map((text, k, all) => ({ text, at: start + (k * (end - start)) / (all.length + 0.5) }))
  if (kind === 'numbers') return { kind: 'figure', heading: text, figure: number, items: [{ text: number, at: start }] }
  if (kind === 'chapter') return { kind: 'words', heading: text, items: [] }
  const items = spread(parts(text))
  if (kind === 'comparison' && items.length === 2) return { kind: 'sides', heading: '', items }
  return { kind: 'rows', heading: '', items, mark: kind === 'steps' ? 'number' : undefined }
}

/** A side of a comparison names itself before a colon, or is all name. */
export function namedPart(text: string): [name: string, say: string] {
  const [, name = text, say = ''] = /^([^：:]{1,12})[：:]\s*(.+)$/.exec(text) ?? []
  return [name, say]
}

/** How much of a whole a figure stands for; all of it where it is no share. */
export function shareOf(figure: string): number {
  const [, value] = /^(\d+(?:\.\d+)?)\s*[%％]$/.exec(figure.trim()) ?? []
  return value && Number(value) <= 100 ? Number(value) / 100 : 1
}
