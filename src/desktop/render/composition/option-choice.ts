import type { FocusRect, VisualAsset } from '../../../shared/video/render-plan.ts'
import {
  type MaterialStyle,
  type Motion,
  type Presenter,
  selectedVisualOptions,
  type VisualElementSelection,
} from '../../../shared/video/visual-elements.ts'

// Which of the options in play the next block takes: by its meaning where that is left open, else by turns.

const turn = <T>(options: readonly T[], index: number): T => options[index % options.length]!
const among = <T>(preferred: readonly NoInfer<T>[], options: readonly T[]) =>
  preferred.filter(option => options.includes(option))

export const choosePresenter = (selection: VisualElementSelection, index: number): Presenter =>
  turn(selectedVisualOptions(selection, 'presenter'), index)

export function chooseMaterialStyle(
  selection: VisualElementSelection,
  index: number,
  { text = '', asset }: { text?: string; asset?: VisualAsset },
): MaterialStyle {
  const options = selectedVisualOptions(selection, 'materials')
  if (selection.materialsMode !== 'smart') return turn(options, index)
  const meaning = meaningOf(text, asset)
  const kept = among(meaning ?? ['full', 'card', 'topbottom'], options)
  if (!kept.length) return options[0]!
  return meaning ? kept[0]! : turn(kept.slice(0, 2), index)
}

/** The presentations that suit what is said, best first. */
function meaningOf(text: string, asset?: VisualAsset): MaterialStyle[] | undefined {
  if (/对比|相比|相较/.test(text)) return ['split', 'card', 'full']
  if (/细节|结构|铰链|轻薄/.test(text) && asset?.kind === '视频') return ['zoom', 'full', 'card']
  if (/多种|系列|分别/.test(text)) return ['gallery', 'card', 'full']
  return undefined
}

export type BlockKind = 'text' | 'material' | 'caption'

const SMART_MOTIONS: Record<BlockKind, Motion[]> = {
  caption: ['fade'],
  material: ['slide', 'reveal', 'frame', 'wipe', 'zoom', 'pan', 'parallax', 'fade'],
  text: ['slide', 'push', 'reveal', 'wipe', 'stack', 'zoom', 'line', 'fade'],
}
const TEXT_MOTIONS: Motion[] = ['typewriter', 'word', 'number', 'line']
const MATERIAL_MOTIONS: Motion[] = ['slide', 'zoom', 'reveal', 'stack', 'pan', 'parallax', 'focus', 'frame']
const TRANSITIONS: Motion[] = ['fade', 'push', 'wipe', 'iris']

export function chooseMotion(
  selection: VisualElementSelection,
  index: number,
  kind: BlockKind,
  focus?: FocusRect,
): Motion {
  const options = selectedVisualOptions(selection, 'motion')
  if (selection.motionMode === 'smart') {
    if (kind === 'material' && focus && options.includes('focus')) return 'focus'
    const kept = among(SMART_MOTIONS[kind], options)
    if (kind === 'text') return kept[0] ?? 'slide' // all texts of a video come in one manner
    return kept.length ? turn(kept, index) : 'fade'
  }
  const fitting = [...(kind === 'text' ? TEXT_MOTIONS : MATERIAL_MOTIONS), ...TRANSITIONS]
  const kept = options.filter(option => fitting.includes(option))
  return turn(kept.length ? kept : options, index)
}
