import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { RefusedSend } from './api-operations.ts'
import type { PublishPage, PublishRun } from './publish-run.ts'
import {
  submittedStatuses,
  type VerificationState,
  verificationCompleted,
  waitForVerification,
} from './publish-verification.ts'
import { refusedByPage, transientPublicationReadError } from './transient-failure.ts'
import { isForUser } from './user-words.ts'

// The narrow gate through which a post leaves, and through which its outcome is read back. A delivery says "submitting"
// on disk before it comes here. What can't be confirmed stays unknown; nothing is sent a second time.

const CONFIRMATION = 180_000
const VERIFICATION = 600_000

/** True while this is still the same post from the same window. */
function unchanged(run: PublishRun, page: PublishPage): () => boolean {
  const content = () => {
    const { owner, accountId, workId, uploadSession, source, draft } = run.delivery
    return JSON.stringify([owner, accountId, workId, uploadSession, source, draft])
  }
  const before = content()
  return () => !run.stopped && page.open && run.page?.id === page.id && isAwaited(run) && content() === before
}

const isAwaited = (run: PublishRun) => submittedStatuses.has(run.delivery.status)

export const isRefused = (answer: unknown): answer is RefusedSend => (answer as RefusedSend | undefined)?.sent === false

/** Sends once. When only the answer got lost, the post may be there: then the platform has to be asked. */
export async function submitOnce<Answer>(
  run: PublishRun,
  page: PublishPage,
  send: () => Promise<Answer>,
): Promise<Answer | RefusedSend | { submissionUncertain: true }> {
  const same = unchanged(run, page)
  try {
    return await send()
  } catch (error) {
    if (refusedByPage(error)) return refusal(error as Error)
    if (!same() || !transientPublicationReadError(error)) throw error
    return { submissionUncertain: true }
  }
}

const refusal = ({ message }: Error): RefusedSend => ({ sent: false, ...(isForUser(message) && { message }) })

export interface Look<Answer> {
  /** The platform's word on this post. */
  answer?: Answer
  /** Whether its page wants to see a person. */
  page?: VerificationState
}

/**
 * Asks for the platform's word on what was sent, for three minutes; while the platform wants to see a person, for ten,
 * and then for three more. Nothing when there was none, or when nobody waits for it any more.
 */
export async function confirmPublication<Answer>(
  run: PublishRun,
  page: PublishPage,
  { label, every, look }: { label: string; every: number; look: () => Promise<Look<Answer>> },
): Promise<Answer | undefined> {
  const latest = run.now() + VERIFICATION
  let end = run.now() + CONFIRMATION
  while (run.now() < end && (await run.wait(Math.min(every, end - run.now()))) && page.open && isAwaited(run)) {
    const seen: Look<Answer> = await look().catch(error => {
      if (transientPublicationReadError(error)) return {}
      throw error
    })
    if (seen.answer) return seen.answer
    if (!seen.page) continue
    const { delivery } = run
    const verifying = delivery.status === 'verification_required'
    const values = seen.page.verificationRequired
      ? waitForVerification(delivery, seen.page, label)
      : verificationCompleted(delivery)
    if (values) run.update(values)
    if (seen.page.verificationRequired) end = latest
    else if (verifying) end = run.now() + CONFIRMATION
    if (seen.page.verificationRequired && !verifying) await page.show()
  }
}

/** A post that nobody has confirmed. A check that was open then still stands before the account's next post. */
export const unconfirmed = (delivery: Delivery, message: string): Partial<Delivery> => ({
  status: 'unknown',
  verificationInterrupted: delivery.status === 'verification_required' || delivery.verificationInterrupted === true,
  message,
})

/** Nobody waits any more for the outcome of this run: it was stopped, or somebody else has settled it. */
export const isSettled = (run: PublishRun): boolean => run.stopped || !isAwaited(run)
