/** Over a presenter who fills the frame artwork shows above and below this part of it, from the top in fractions. */
export const FACE = { top: 0.15, bottom: 0.55 }

/** Below it are subtitles, from the top in percent: two lines of them take more of a low frame. */
export const floorOf = ({ width, height }: { width: number; height: number }): number => (height > width ? 84 : 79)

/** Smaller texts can't be read on a phone, in pixels. */
export const smallestText = (width: number): number => Math.ceil(0.035 * width)

/** When a scene is on, and how the presenter stands meanwhile. */
export interface SceneWindow {
  id: string
  start: number
  end: number
  presenter: 'full' | 'circle'
  /** Until then its last picture stands beneath the next scene, which has yet to cover it. */
  held?: number
}

/** The scenes that artwork is made for. */
export const drawnOf = <S extends { plain?: true }>(scenes: S[] = []): S[] => scenes.filter(({ plain }) => !plain)

export const windowsOf = (scenes?: (SceneWindow & { plain?: true })[]): SceneWindow[] =>
  drawnOf(scenes).map(({ id, start, end, presenter }) => ({ id, start, end, presenter }))

export const windowAt = (windows: SceneWindow[], time: number): SceneWindow | undefined =>
  windows.find(({ start, end }) => start <= time && time < end)
