// What draws subtitles knows all words by which lines break. The page reads it when a video is shown, not before.
export { shownSubtitles } from '../../shared/video/large-texts.ts'
export { withFigures } from '../../shared/video/pauses.ts'
export { captionOf, fromCues } from '../../shared/video/subtitle-track.ts'
