import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { PublishRun } from './publish-run.ts'

/** What a browser, or a script in a page, says of its own failure is in English, and nothing for the user. */
export const isForUser = (text: unknown): text is string => /\p{Script=Han}/u.test(String(text ?? ''))

/** How far a run is. Every word is written to the disk, so none is said twice. */
export function tell(run: PublishRun, message: string | undefined, values: Partial<Delivery> = {}): void {
  if (message && message !== run.delivery.message) run.update({ ...values, message })
}
