import type { nothing, TemplateResult } from 'lit-html'
import type { Wanted } from '../../kit/file-zone.ts'

export type TabId = 'people' | 'videos' | 'images' | 'voices' | 'bgm' | 'sfx' | 'captions'

/** A tab of the library. What all of them have stands around it once: head, tabs, pages, drop zone and action bar. */
export interface LibraryTab {
  id: TabId
  label: string
  count: () => number
  /** What lies between the tabs and the action bar. */
  view: () => TemplateResult
  /** What its buttons do, by their `data-action`: one operation at a time, and a failure becomes a notice. */
  actions?: Record<string, (id: string, button: HTMLButtonElement) => unknown>
  /** Files that can be dropped on it. */
  drop?: Drop

  /** Search and filters, at the right of the head. */
  tools?: () => TemplateResult
  /** At the left of the action bar. */
  note?: string
  /** At its right, with the next thing to do last. */
  buttons?: () => TemplateResult | typeof nothing
  /** For a list that comes in pages. */
  pages?: Pages
  /** Fetches what it needs before it is shown. */
  enter?: () => unknown
  /** Keeps what was typed. */
  leave?: () => void
}

export interface Drop extends Wanted {
  label: string
  take: (files: File[]) => unknown
}

export interface Pages {
  /** Of the buttons that turn them; their `data-id` is the page that comes, from 0. */
  action: string
  /** What fits into the window. */
  size: () => number
  /** How many things there are in all. */
  total: () => number
  /** What is counted, such as 个音色. */
  unit: string
  /** From the first page, when another size of the window changes how much fits on one. */
  startsAgain?: true
}

/** What the library shows now. */
export const library = {
  tab: 'people' as TabId,
  /** Where somebody is led who comes for more of it. */
  wanted: undefined as TabId | undefined,
  /** Of every list, from 0. Read it with `pageOf`: there may be fewer pages by now. */
  pages: {} as { [Tab in TabId]?: number },
}

export const pageCount = ({ size, total }: Pages): number => Math.max(1, Math.ceil(total() / size()))

export const pageOf = ({ id, pages }: LibraryTab): number =>
  pages ? Math.min(library.pages[id] ?? 0, pageCount(pages) - 1) : 0

/** The part of a list that its page shows. */
export function onPage<T>(tab: LibraryTab, list: readonly T[]): T[] {
  const size = tab.pages?.size() ?? list.length
  return list.slice(pageOf(tab) * size, (pageOf(tab) + 1) * size)
}
