/*
 * Turns one group of a stored look into a small choice, changes that choice press by press, and
 * writes it back. choiceOf reads the selection, chooseMode and chooseOption each return a new
 * choice without touching the old one, and withChoice merges the result into a full selection. A
 * choice may be empty in between, so isComplete has to hold before it is written back. The
 * remaining functions put a choice or a stored group into words.
 */
import {
  type ChoiceMode,
  type ComposableKey,
  normalizeVisualElements,
  selectedVisualOptions,
  type VisualElementGroup,
  type VisualElementSelection,
} from '../../../../shared/video/visual-elements.ts'

// One group of a look while its dialog is open: how it is chosen from, and what is chosen.

type Key = VisualElementGroup['key']

export interface ElementChoice {
  /** Pace and theme are simply chosen. */
  mode?: ChoiceMode
  /**
   * Option ids. The first one counts as the single style wherever only one can be used.
   */
  chosen: string[]
}

/**
 * These groups keep a mode and a list of choices in the selection, under the key followed by
 * 'Mode' and 'Choices'.
 */
const isComposable = (key: Key): key is ComposableKey => ['presenter', 'materials', 'motion'].includes(key)

/**
 * A group without an entry has no ways to choose. choiceOf also looks here to see whether a stored
 * mode is still offered.
 */
const MODES: Partial<Record<Key, Partial<Record<ChoiceMode, string>>>> = {
  presenter: { smart: '智能切换', fixed: '固定布局' },
  materials: { smart: '智能编排', fixed: '固定样式', custom: '自定义组合' },
  information: { smart: '智能搭配', custom: '手动选择' },
  motion: { smart: '智能编排', fixed: '固定样式', custom: '自定义组合' },
}
export const modesOf = ({ key }: VisualElementGroup) => Object.entries(MODES[key] ?? {}) as [ChoiceMode, string][]

const COMPOSED = {
  smart: '根据内容和节奏自动搭配。',
  fixed: '整条视频使用一种样式。',
  custom: '选择允许使用的样式，AI 安排切换时机。',
}
const HINTS: Partial<Record<Key, Partial<Record<ChoiceMode, string>>>> = {
  presenter: { ...COMPOSED, smart: '在全屏出镜和圆形小窗之间自动切换。' },
  materials: COMPOSED,
  information: { smart: '根据内容选择合适的文字与图形。', custom: '选择需要的文字与图形。' },
  motion: COMPOSED,
}
export const hintOf = ({ key }: VisualElementGroup, { mode }: ElementChoice) => (mode && HINTS[key]?.[mode]) ?? ''

export function choiceOf({ key }: VisualElementGroup, selection: VisualElementSelection): ElementChoice {
  if (key === 'information') return { mode: selection.informationMode ?? 'custom', chosen: selection.information }
  if (!isComposable(key)) return { chosen: [selection[key]] }
  const chosen = selectedVisualOptions(selection, key)
  const mode = selection[`${key}Mode`]
  // A stored mode that is not offered is replaced by count: 'custom' with two presenter layouts
  // becomes 'smart', with one 'fixed'.
  const offered = mode in MODES[key]! ? mode : chosen.length > 1 ? 'smart' : 'fixed'
  return { mode: offered, chosen }
}

/** Another way to choose takes over what is chosen, as far as it can. */
export function chooseMode(
  { key, options }: VisualElementGroup,
  { chosen }: ElementChoice,
  mode: ChoiceMode,
  selection: VisualElementSelection,
): ElementChoice {
  // Smart marks every real option as chosen, so a later press on one of them takes it out of the
  // full set.
  if (mode === 'smart') return { mode, chosen: options.map(([id]) => id).filter(id => id !== 'none') }
  // Fixed keeps the first of what was chosen, or the style of the selection if nothing was. Custom
  // keeps the list as it is, even when empty.
  return { mode, chosen: mode === 'fixed' ? [chosen[0] ?? String(selection[key])] : chosen }
}

/**
 * A new id goes to the end, so the first one chosen stays first.
 */
const toggled = (chosen: string[], id: string) =>
  chosen.includes(id) ? chosen.filter(other => other !== id) : [...chosen, id]

export function chooseOption({ key }: VisualElementGroup, { mode, chosen }: ElementChoice, id: string): ElementChoice {
  if (key === 'information') return { mode: 'custom', chosen: toggled(chosen, id) }
  if (!isComposable(key)) return { chosen: [id] }
  // A presenter layout or 'none' stands alone, so pressing it ends smart or custom mode as well.
  if (key === 'presenter' || id === 'none' || mode === 'fixed') return { mode: 'fixed', chosen: [id] }
  // A press in smart mode lands here too and turns it into custom. Any real option drives out
  // 'none'.
  return { mode: 'custom', chosen: toggled(chosen, id).filter(other => other !== 'none') }
}

/** A look is made of something: only text and graphics can be left out altogether. */
export const isComplete = ({ key }: VisualElementGroup, { chosen }: ElementChoice) =>
  key === 'information' || chosen.length > 0

/**
 * The single value is the first chosen id, so outside the information group the choice must not be
 * empty. Without a mode, no mode is written.
 */
export function withChoice(
  selection: VisualElementSelection,
  { key }: VisualElementGroup,
  { mode, chosen }: ElementChoice,
): VisualElementSelection {
  return normalizeVisualElements({
    ...selection,
    [key]: key === 'information' ? chosen : chosen[0],
    ...(mode && { [`${key}Mode`]: mode }),
    ...(isComposable(key) && { [`${key}Choices`]: chosen }),
  })
}

/** What a group stands at, in a few words. */
export function elementLabel({ key, options }: VisualElementGroup, selection: VisualElementSelection): string {
  const nameOf = (id: string) => options.find(option => option[0] === id)![1]
  if (key === 'information') {
    if (selection.informationMode === 'smart') return '智能搭配'
    // Subtitles do not count as a graphic: with them alone the label still says that none are
    // added.
    const graphics = selection.information.filter(id => id !== 'subtitles')
    return graphics.map(nameOf).join('、') || '不添加图形'
  }
  if (!isComposable(key)) return nameOf(selection[key])
  const mode = selection[`${key}Mode`]
  if (mode === 'smart') return '智能编排'
  return mode === 'custom' ? `自定义 · ${selection[`${key}Choices`].length} 种` : nameOf(selection[key])
}

export function countNote({ key }: VisualElementGroup, { mode, chosen }: ElementChoice): string {
  if (!mode) return ''
  return key === 'information' && mode === 'smart' ? '智能搭配' : `已选 ${chosen.length} 种`
}
