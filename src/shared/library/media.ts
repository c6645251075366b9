/** What a probe found in a media file. */
export interface MediaInfo {
  duration: number // seconds; not a number for pictures
  width: number
  height: number
  video: boolean
  audio: boolean
  fps?: string // as a fraction, such as 25/1
  bytes: number
}
