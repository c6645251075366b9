import type { CoverIds, DraftContent } from '../../../shared/publishing/draft.ts'
import type { PublishRun } from './publish-run.ts'

export type CoverShape = keyof CoverIds

/** The covers that a draft asks for; older drafts name them in other places. */
export function requestedCovers(draft: DraftContent): CoverIds {
  const older = draft as DraftContent & { portraitCoverId?: string; landscapeCoverId?: string }
  return {
    portrait: draft.coverIds?.portrait || older.portraitCoverId || draft.coverId || '',
    landscape: draft.coverIds?.landscape || older.landscapeCoverId || '',
  }
}

/** How a finished video stands. */
export function shapeOf({ width, height, config }: ReturnType<PublishRun['work']>): CoverShape {
  const sides =
    width > 0 && height > 0
      ? [width, height]
      : String(config.ratio ?? '')
          .split(':')
          .map(Number)
  return sides.length === 2 && sides[0]! < sides[1]! ? 'portrait' : 'landscape'
}

/** For a platform that takes one cover: the user's own in this shape, or else in the other. */
export function chosenCover(draft: DraftContent, shape: CoverShape): string {
  const { portrait, landscape } = requestedCovers(draft)
  return (shape === 'portrait' ? portrait || landscape : landscape || portrait) || ''
}

/** For a platform without posts that have no cover: the first picture of the work, unless the user has chosen one. */
export async function coverOrFirstPicture(run: PublishRun, shape: CoverShape, chosen: string): Promise<string> {
  const { derivedCoverIds } = run.delivery
  const known = chosen || derivedCoverIds?.[shape]
  if (known) return known
  const captured = await run.captureCover(0, shape)
  run.update({ derivedCoverIds: { ...derivedCoverIds, [shape]: captured } })
  return captured
}
