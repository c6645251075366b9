// The lines in which the renderer tells how far it is, among others that only go to its log.

export interface RenderProgress {
  progress: number // percent, 99 at most
  stage: string
  done?: number
  total?: number
  rendererCompleted?: true
}

/** How the renderer ends when only the artwork in a video failed. */
export const ARTWORK_FAILED = 3

const PREFIX = '@progress '

export const progressLine = (code: string, done: number, total: number): string =>
  PREFIX + JSON.stringify({ pct: Math.floor((100 * done) / total), code, done, total })

/** What a line of the renderer tells, if it tells anything. */
export function readProgress(line: string): RenderProgress | undefined {
  if (!line.startsWith(PREFIX)) return undefined
  try {
    const { pct, code, done, total } = JSON.parse(line.slice(PREFIX.length))
    return { progress: Math.max(0, Math.min(99, pct)), stage: code, done, total }
  } catch {
    return undefined
  }
}
