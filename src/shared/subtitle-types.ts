/** Position as fractions of the frame, sizes in pixels at a 1080-pixel short side. */
export interface SubtitlePreset {
  id: string
  name: string
  font: string
  size: number
  color: string
  bold: boolean
  x: number
  y: number
  outline: number
  outlineColor: string
}

export interface SubtitleStyle extends Omit<SubtitlePreset, 'id' | 'name'> {
  presetId: string
  shadow: number
  shadowColor: string
  glow: number
  glowColor: string
}

/** One displayed subtitle. Its own position is in percent of the frame, unlike that of a style. */
export interface SubtitleCue {
  id: string
  text: string
  start: number // seconds, in whole milliseconds
  end: number
  x: number
  y: number
  style?: SubtitleStyle
}
