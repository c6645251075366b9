/** The canvas of a creation's video; frames of made videos carry no source sizes. */
export interface OutputFrame {
  known: boolean
  profile: 'portrait' | 'square' | 'landscape'
  ratio: string
  width: number
  height: number
  fit: 'contain'
  paddingMode: 'background'
  sourceWidth?: number
  sourceHeight?: number
  sourceRatio?: string
  needsPadding?: boolean
  label?: string
}
