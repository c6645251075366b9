import { inMilliseconds } from '../../../shared/seconds.ts'
import type { VisualTheme } from '../../../shared/video/color-themes.ts'
import type { VisualAsset } from '../../../shared/video/render-plan.ts'
import type { SubtitleCue, SubtitlePreset } from '../../../shared/video/subtitle-types.ts'
import {
  type MaterialStyle,
  type Presenter,
  selectedVisualOptions,
  type VisualElementSelection,
} from '../../../shared/video/visual-elements.ts'
import type { CompositionPlan } from './composition-plan.ts'
import { captionFloor, type Entry, type Layout, layoutOf } from './element-layout.ts'
import type { Size } from './geometry.ts'
import { chooseMaterialStyle, choosePresenter } from './option-choice.ts'
import { legible } from './storyboard-composition.ts'

// What is shown when: the plan's scenes, materials and cards in their order, each with its place.

/** What every part of a video is drawn from. */
export interface Stage {
  plan: CompositionPlan
  selection: VisualElementSelection
  theme: VisualTheme
  frame: Size
  unit: number // a hundredth of the shorter side
  pace: number // seconds of an entrance and of a move of the presenter
  preset?: SubtitlePreset
  captions: SubtitleCue[]
}

export interface PlottedScene {
  entry: Entry
  position: number
  presenter: Presenter
  moves: boolean // the presenter makes room for it
  returns: boolean // and is back in the usual place at its end
  until: number // when it is gone
  style: MaterialStyle
  asset?: VisualAsset
  heading?: string // of a material
  layout: Layout
}

/** After a shorter pause than this the presenter waits in the round window, and the scene stays, until the next. */
const PAUSE = 2.2

export const usualPresenter = ({ presenter, presenterMode }: VisualElementSelection): Presenter =>
  presenterMode === 'fixed' ? presenter : 'full'

function entriesOf({ scenes = [], artworkLayer, artworkSceneIds, inserts, graphics = [] }: CompositionPlan): Entry[] {
  if (!scenes.length)
    return [
      ...inserts.map((insert, i): Entry => ({ ...insert, kind: 'material', insert: i })),
      ...graphics.map((graphic): Entry => ({ start: graphic.start, end: graphic.end, kind: 'graphic', graphic })),
    ]
  return scenes.flatMap((scene): Entry[] => {
    const { start, end, materialId } = scene
    if (artworkLayer && (artworkSceneIds?.includes(scene.id) ?? true)) return [{ start, end, kind: 'artwork', scene }]
    if (!materialId) return [{ start, end, kind: 'story', scene }]
    const insert = inserts.findIndex(one => one.materialId === materialId && one.start === start)
    return insert < 0 ? [] : [{ start, end, kind: 'material', insert, scene }]
  })
}

/** Entries in time; what would begin before the last one is over is left out. */
function inTurn(entries: Entry[]): Entry[] {
  const kept: Entry[] = []
  for (const entry of entries.toSorted((a, b) => a.start - b.start))
    if (entry.start >= (kept.at(-1)?.end ?? 0)) kept.push(entry)
  return kept
}

export function plotScenes(stage: Stage): PlottedScene[] {
  const { plan, selection, frame, preset, captions } = stage
  const entries = inTurn(entriesOf(plan))
  const moves = (entry: Entry) => entry.kind !== 'graphic' || selection.presenterMode !== 'smart'
  return entries.map((entry, position) => {
    const next = entries.slice(position + 1).find(moves)
    const returns = !next || inMilliseconds(next.start - entry.end) >= PAUSE
    const asset = entry.kind === 'material' ? plan.visualAssets?.[plan.inserts[entry.insert]!.materialId] : undefined
    const style = entry.kind === 'material' && !entry.scene ? styleOf(entry, position, stage, asset) : 'card'
    const heading = headingOf(entry, plan)
    const floor = captionFloor(entry, captions, frame, preset?.size)
    const place = (presenter: Presenter) =>
      layoutOf(entry, { frame, presenter, style, floor, asset, headline: !!heading })
    const planned = presenterOf(entry, position, selection)
    // What would get too small beside a presenter who fills the frame is worth a window, where that is allowed.
    const { room } = place('full')
    const crowded =
      planned === 'full' &&
      'scene' in entry &&
      selectedVisualOptions(selection, 'presenter').includes('circle') &&
      (entry.kind === 'story' ? !legible(entry.scene, room, stage.unit) : room.height < 25 * stage.unit)
    const presenter = crowded ? 'circle' : planned
    return {
      entry,
      position,
      presenter,
      moves: moves(entry),
      returns,
      until: returns || presenter === 'full' ? entry.end : entries[position + 1]!.start,
      style,
      asset,
      heading,
      layout: place(presenter),
    }
  })
}

function headingOf(entry: Entry, { title, emphasis }: CompositionPlan): string | undefined {
  if (entry.kind !== 'material') return undefined
  if (entry.scene) return entry.scene.heading
  // The opening title stands in the same place.
  if (title && entry.start < 3) return undefined
  const { heading, cueIndex } = entry
  return heading ?? emphasis.find(mark => cueIndex !== undefined && mark.cueIndex === cueIndex)?.keyword
}

function presenterOf(entry: Entry, position: number, selection: VisualElementSelection): Presenter {
  if ('scene' in entry && entry.scene) return entry.scene.presenter
  if (selection.presenterMode !== 'smart') return choosePresenter(selection, position)
  const round = entry.kind === 'material' && selectedVisualOptions(selection, 'presenter').includes('circle')
  return round ? 'circle' : 'full'
}

function styleOf(
  { cueIndex }: { cueIndex?: number },
  position: number,
  { plan, selection }: Stage,
  asset?: VisualAsset,
): MaterialStyle {
  const text = cueIndex === undefined ? '' : plan.cues[cueIndex]?.text
  return chooseMaterialStyle(selection, position, { text, asset })
}
