/** When each piece of a narration is spoken, in milliseconds. */
export interface AlignmentUnit {
  text: string
  start: number
  end: number
}

export interface AlignmentResult {
  timestamp_unit: 'ms'
  units: AlignmentUnit[]
  text?: string
  method?: string
}
