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

/** What a media file holds, as a player shows it: sides as they appear, cover art not counted as video. */
export interface MediaMetadata {
  duration: number // seconds; 0 when unknown
  width: number
  height: number
  codec: string
  pixelFormat: string
  audio: boolean
  audioCodec: string
  video: boolean
}
