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

/** One row of the font table, or a font of the user's own machine. `css` is a list for style sheets. */
export interface SubtitleFont {
  id: string
  name: string
  darwin: string
  win32: string
  linux?: string
  css: string
  local?: true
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

/** Where a subtitle stands, centre and width in percent of the frame, and how it is set, in pixels. */
export interface SubtitleBox {
  x: number
  y: number
  width: number
  fontSize: number
  lines: string[]
}
