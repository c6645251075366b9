import type { PlanGraphic, StoryboardScene, VisualAsset } from '../../../shared/video/render-plan.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import type { MaterialStyle, Presenter } from '../../../shared/video/visual-elements.ts'
import { type Box, circleWindow, hug, part, type Size, unitOf } from './geometry.ts'

// Where the parts of one scene stand, so that nothing covers the presenter's face, the subtitles or another part.

interface Span {
  start: number
  end: number
}

/** One thing that is shown for a while: a scene of the storyboard, a single material, a card, or generated artwork. */
export type Entry = Span &
  (
    | { kind: 'artwork'; scene: StoryboardScene }
    | { kind: 'story'; scene: StoryboardScene }
    | { kind: 'material'; insert: number; scene?: StoryboardScene; cueIndex?: number; heading?: string }
    | { kind: 'graphic'; graphic: PlanGraphic }
  )

export interface Layout {
  window: Box // the presenter's, whenever it is round
  room: Box // where the block may stand
  headline?: Box
  notes?: Box // short texts that belong to a material
  covers: boolean // the talk is hidden for the while
  light: boolean // on white, because the picture itself is
}

/** What the subtitles of a span leave free above them. */
export function captionFloor({ start, end }: Span, cues: SubtitleCue[], frame: Size, size = 48): number {
  const height = (1.4 * size * Math.min(frame.width, frame.height)) / 1080
  const tops = cues
    .filter(cue => cue.start < end && cue.end > start && cue.y >= 70)
    .map(cue => (cue.y / 100) * frame.height - height)
  return Math.min(0.85 * frame.height, ...tops)
}

export interface Situation {
  frame: Size
  presenter: Presenter
  style: MaterialStyle
  floor: number // from `captionFloor`
  asset?: VisualAsset
  headline: boolean // has a material something to say above it?
}

/** The largest area that the presenter and the subtitles leave free. */
function freeArea({ frame, presenter, floor }: Situation, window: Box): Box {
  const { width, height } = frame
  const gap = 0.02 * height
  const wide = width > 1.2 * height
  const left = 0.06 * width
  if (presenter === 'circle') {
    const top = 0.08 * height
    return wide
      ? { left, top, width: window.left - 2 * gap - left, height: floor - gap - top }
      : { left, top, width: width - 2 * left, height: window.top - gap - top }
  }
  // Beside the presenter where there is room, else below the face.
  const bottom = floor - gap
  const top = Math.min((wide ? 0.12 : 0.58) * height, bottom - 0.1 * height)
  return { left, top, width: wide ? 0.29 * width : width - 2 * left, height: bottom - top }
}

const GALLERY = { width: 100, height: 118 }
const WHOLE_STAGE: MaterialStyle[] = ['full', 'zoom', 'gallery']

export function layoutOf(entry: Entry, situation: Situation): Layout {
  const { frame, presenter, style, floor, asset, headline } = situation
  const window = circleWindow(frame, floor)
  const free = freeArea(situation, window)
  if (entry.kind !== 'material') return { window, room: free, covers: false, light: false }

  const staged = !entry.scene && WHOLE_STAGE.includes(style)
  const covers = staged && presenter === 'full'
  const whole = part(frame, 6, 5, 88, (100 * floor) / frame.height - 7)
  const picture = style === 'gallery' ? GALLERY : asset
  // Over a presenter who fills an upright frame, only the space above the head is left for large type.
  const overhead = headline && presenter === 'full' && !covers && frame.height >= frame.width
  const texts = overhead
    ? { ...stack(free, picture, unitOf(frame), false, !!entry.scene), headline: part(frame, 6, 5, 88, 11) }
    : stack(covers ? whole : free, picture, unitOf(frame), headline, !!entry.scene)
  return { window, ...texts, covers, light: staged && /白色|纯白|白背景/.test(asset?.description ?? '') }
}

/** A picture as large as it can be between the texts that belong to it, all of it in the middle of the area. */
function stack(area: Box, picture: Partial<Size> | undefined, unit: number, headline: boolean, notes: boolean) {
  const { left, width } = area
  const gap = 2.4 * unit
  const above = headline ? Math.min(20 * unit, 0.2 * area.height) : 0
  const below = notes ? Math.min(14 * unit, 0.16 * area.height) : 0
  const gaps = (above && gap) + (below && gap)
  const shown = hug({ ...area, height: area.height - above - below - gaps }, picture)
  const top = area.top + (area.height - above - below - gaps - shown.height) / 2
  const room = { ...shown, top: top + above + (above && gap) }
  return {
    room,
    ...(above && { headline: { left, width, top, height: above } }),
    ...(below && { notes: { left, width, top: room.top + room.height + gap, height: below } }),
  }
}
