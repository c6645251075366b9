import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { recordKeys } from '../../../shared/publishing/record-keys.ts'
import type { PublishPage, PublishRun } from './publish-run.ts'

// A page says nothing of a cover but the picture that it shows. Ours counts as taken when that picture changed after our
// file was saved in the page's editor, and as still taken while it stays.

/** Kept with the delivery once a cover has been saved. */
interface CoverCheck {
  session: string
  coverId: string
  /** Stands for the picture that the page showed then. */
  preview: string
}

/** The picture that stands for this cover in the delivery's present window; empty when it hasn't been saved there. */
export function savedPreview({ page, delivery }: PublishRun, cover: string): string {
  const check = delivery[recordKeys(delivery.platform).coverCheck!]
  const { session, coverId, preview = '' } = (check ?? {}) as Partial<CoverCheck>
  return session === page?.id && coverId === cover ? preview : ''
}

export const coverSaved = (run: PublishRun, page: PublishPage, coverId: string, preview: string): void =>
  run.update(checkValues(run.delivery.platform, { session: page.id, coverId, preview }))

/** On another page every cover is saved anew. */
export const noCoverSaved = (platform: PlatformId): Partial<Delivery> => checkValues(platform, null)

function checkValues(platform: PlatformId, check: CoverCheck | null): Partial<Delivery> {
  const { coverCheck } = recordKeys(platform)
  return coverCheck ? { [coverCheck]: check } : {}
}
