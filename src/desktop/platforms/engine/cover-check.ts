import type { PublishRun } from './publish-run.ts'

// A page says nothing of a cover but the picture that it shows. Ours counts as taken when that picture changed after our
// file was saved in the page's editor, and as still taken while it stays.

/** Kept with the delivery once a cover has been saved. */
export interface CoverCheck {
  session: string
  coverId: string
  /** Stands for the picture that the page showed then. */
  preview: string
}

/** The picture that stands for this cover in the delivery's present window; empty when it hasn't been saved there. */
export function savedPreview({ page }: PublishRun, check: unknown, cover: string): string {
  const { session, coverId, preview = '' } = (check ?? {}) as Partial<CoverCheck>
  return session === page?.id && coverId === cover ? preview : ''
}
