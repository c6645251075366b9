/** Seconds in whole milliseconds, as plans and subtitles keep them. */
export const inMilliseconds = (seconds: number): number => Math.round(seconds * 1000) / 1000
