import { leadsOn, withoutTurns } from './line-breaks.ts'
import type { PlanGraphic, StoryboardScene } from './render-plan.ts'
import { type Drawing, kindOf } from './scene-kinds.ts'
import { saysTheSame, widthOf } from './typesetting.ts'

// What a scene says and when, whoever planned it: a storyboard, or a card that the narration gave rise to by itself.

/** A claim is its heading: the items only add to it. Words have none. */
export type MessageKind = Drawing | 'words'

export interface Message {
  kind: MessageKind
  heading: string // may be empty
  items: { text: string; at: number; nth?: number }[] // `nth`: of a list that isn't there as a whole
  numbered?: boolean
  flows?: boolean // each item leads to the next
  figure?: string
}

const LONGEST_FIGURE = 9 // type sizes

const APART = 0.45 // seconds between things that are said at once
/** What the presenter says first stands in the very first picture, even when it is said a little later. */
export const OPENING = 1
/** Seconds for which a title or an answer stands at least. */
export const READ = 1.5
const OVER_A_FILM = 2.5
const ALONE = 1 // a heading that stays needs less for a picture of its own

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
  items.map((item, k) => ({ ...item, at: k ? Math.max(item.at, start + k * APART) : start }))

/**
 * A heading fills its scene until there is something to say below it; then both are there. Where that is at once, they
 * come together. A video always begins with its title, which has all of a scene that is too short for both.
 */
export function aloneUntil({ heading, items }: Pick<Message, 'heading' | 'items'>, start: number, end: number): number {
  if (!items.length) return end
  if (!heading) return start
  const told = Math.min(items[0]!.at, end - READ)
  if (!start) return end < 2 * READ ? end : Math.max(told, READ)
  return told - start < ALONE ? start : told
}

/** The heading of a film makes way for what that shows, when both have time. */
export const headedUntil = ({ start, end, kind }: Pick<StoryboardScene, 'start' | 'end' | 'kind'>): number =>
  kind === 'video' && end - start >= OVER_A_FILM + READ ? start + OVER_A_FILM : end

/** A text that leads on to another one; what ends in a mark has its own. */
export const leadingOn = (text: string, mark: '，' | '：'): string =>
  /[，、；：。！？…]$/.test(text) ? text : text + mark

/** One thing after the other in the same place. What is said too quickly after something is shown with it. */
export function inTurn(items: Message['items'], end: number): { text: string; start: number; end: number }[] {
  const shown: { text: string; start: number; end: number }[] = []
  let lead = ''
  for (const { text: said, at } of items) {
    const text = lead + said
    lead = leadsOn(said) && at !== items.at(-1)!.at ? leadingOn(text, '，') : ''
    if (lead) continue
    const last = shown.at(-1)
    if (last && (at - last.start < READ - 0.01 || end - at < READ - 0.01)) last.text = leadingOn(last.text, '，') + text
    else {
      if (last) last.end = at
      shown.push({ text, start: at, end })
    }
  }
  return shown
}

/** What a scene's items amount to: without those that its drawing needs, they are a list. */
const KINDS: Record<Drawing, (items: Message['items']) => MessageKind> = {
  rows: () => 'rows',
  sides: ({ length }) => (length === 2 ? 'sides' : 'rows'),
  figure: ([first]) => (widthOf(first!.text) <= LONGEST_FIGURE ? 'figure' : 'rows'),
  claim: () => 'claim',
}

export function messageOfScene(scene: StoryboardScene): Message {
  const { heading, itemStarts, start } = scene
  const { drawn, flows, numbered } = kindOf(scene.type)
  // A claim is read before anything is added to it, unless its scene begins with what is said.
  const isAlone = drawn === 'claim' && (itemStarts.length < 2 || itemStarts[0]! > start)
  const said = itemsOf(isAlone ? { ...scene, itemStarts: itemStarts.map(at => Math.max(at, start + READ)) } : scene)
  const first = said[0]!.text
  const isAll = said.length === 1 && saysTheSame(first, heading)
  const isNamed = said.length === 2 && !numbered && said.every(({ text }) => namedPart(text)[1])
  const kind = KINDS[isNamed && drawn === 'rows' ? 'sides' : drawn](said)
  if (kind === 'claim') {
    const adds = said.filter(({ text }) => !withoutTurns(heading).includes(withoutTurns(text)))
    // Two things that are said below a claim are what it is about.
    return { kind: adds.length > 1 ? 'rows' : adds.length ? kind : 'words', heading, items: adds }
  }
  if (kind === 'figure') return { kind, heading: isAll ? '' : heading, figure: first, items: said }
  if (isAll) return { kind: 'words', heading: first, items: [] }
  if (said.length === 1 && withoutTurns(heading).includes(withoutTurns(first)))
    return { kind: 'words', heading, items: [] }
  const counted = said.map((item, k) => (scene.countsFrom ? { ...item, nth: scene.countsFrom + k } : item))
  return { kind, heading, items: counted, numbered, flows }
}

const parts = (text: string) => text.split(/[，,；;]/).filter(part => part.trim())

export function messageOfGraphic({ kind, text, number, start, end }: PlanGraphic): Message {
  const spread = (texts: string[]) =>
    texts.slice(0, 6).map((text, k, all) => ({ text, at: start + (k * (end - start)) / (all.length + 0.5) }))
  if (kind === 'numbers') return { kind: 'figure', heading: text, figure: number, items: [{ text: number, at: start }] }
  if (kind === 'chapter') return { kind: 'words', heading: text, items: [] }
  const items = spread(parts(text))
  if (kind === 'comparison' && items.length === 2) return { kind: 'sides', heading: '', items }
  return { kind: 'rows', heading: '', items, numbered: kind === 'steps' }
}

/** A side of a comparison names itself before a colon, or is all name. */
export function namedPart(text: string): [name: string, say: string] {
  const [, name = text, say = ''] = /^(.{1,12}?)(?!(?<=\d):\d)[：:]\s*(.+)$/.exec(text) ?? [] // 9:00开门 has no name 9
  return [name, say]
}

/** How much of a whole a figure stands for; all of it where it is no share. */
export function shareOf(figure: string): number {
  const [, value] = /^(\d+(?:\.\d+)?)\s*[%％]$/.exec(figure.trim()) ?? []
  return value && Number(value) <= 100 ? Number(value) / 100 : 1
}
