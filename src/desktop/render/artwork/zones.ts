// Where artwork may show, from the top left of a frame in fractions, and when.

/** Over a presenter who fills the frame it shows above and below this part of it. */
export const FACE = { top: 0.15, bottom: 0.55 }

/** The presenter's round window is within this part, in which nothing is written: its ring and some air beside it. */
export const WINDOW = { left: 0.68, right: 0.96, top: 0.65, bottom: 0.82 }

/** Nothing is written below this. */
export const END = 0.84

export const percent = (part: number) => Math.round(100 * part)

/** The same in percent, as prompts and style sheets say it. */
export const inPercent = {
  top: percent(FACE.top),
  bottom: percent(FACE.bottom),
  end: percent(END),
  window: `x ${percent(WINDOW.left)}–${percent(WINDOW.right)}%、y ${percent(WINDOW.top)}–${percent(WINDOW.bottom)}%`,
}

/** Below it are subtitles, from the top in percent: two lines of them take more of a low frame. */
export const floorOf = ({ width, height }: { width: number; height: number }): number => (height > width ? 84 : 79)

/** Texts and the strips that they stand on end so far above the subtitles, in fractions of the height. */
export const endOfTexts = (frame: { width: number; height: number }): number => floorOf(frame) / 100 - 0.02

/** Smaller texts can't be read on a phone, in pixels. */
export const smallestText = (width: number): number => Math.ceil(0.035 * width)

/** What is said at a moment is read at a glance from this size on, in pixels. */
export const leadingText = ({ width, height }: { width: number; height: number }): number =>
  Math.ceil(0.1 * Math.min(width, height))

/** What is listed below a heading may be so much smaller. */
export const SAID = 0.85

/** So much of the picture above the subtitles is used at least, and for a moment. */
export const FILLED = { least: 0.35, briefly: 0.18 }

/** So much of a sheet's height may lie bare from edge to edge, and for a moment, in which a large heading stands alone. */
export const BARE = { most: 0.28, briefly: 0.5 }

/** Beside artwork a film has a low place: one that is so much higher than wide would lose what it shows. */
export const isTall = ({ width = 0, height = 0 }: { width?: number; height?: number } = {}): boolean =>
  height > 1.2 * width

/** When a scene is on, and how the presenter stands meanwhile. */
export interface SceneWindow {
  id: string
  start: number
  end: number
  presenter: 'full' | 'circle'
  /** Until then its last picture stands beneath the next scene, which has yet to cover it. */
  held?: number
  /** The id of a picture of the user's own that belongs to the scene, and that the artwork shows nowhere. */
  forgets?: string
}

/** The scenes that artwork is made for. */
export const drawnOf = <S extends { plain?: true }>(scenes: S[] = []): S[] => scenes.filter(({ plain }) => !plain)

export const windowsOf = (scenes?: (SceneWindow & { plain?: true })[]): SceneWindow[] =>
  drawnOf(scenes).map(({ id, start, end, presenter }) => ({ id, start, end, presenter }))

export const windowAt = <W extends SceneWindow>(windows: W[], time: number): W | undefined =>
  windows.find(({ start, end }) => start <= time && time < end)
