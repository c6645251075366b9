import type { BridgeSubmission } from '../api-operations.ts'
import type { PageObject } from './page-modules.ts'

interface Sending {
  attempt: { attemptId: string; [detail: string]: unknown }
  /** The one request. */
  send(): Promise<PageObject>
  /** What the platform's answer says of the post. */
  read(answer: PageObject): Partial<BridgeSubmission>
  /** What of a failure may leave the page. It leaves open whether the post is there. */
  failed(failure: PageObject): Partial<BridgeSubmission>
}

/** Sends a post. The record is there before the request leaves, and is completed when the answer comes. */
export function sendPost({ attempt, send, read, failed }: Sending): BridgeSubmission {
  const submission: BridgeSubmission = { sent: true, phase: 'waiting', ...attempt }
  Promise.resolve()
    .then(send)
    .then(answer => Object.assign(submission, read(answer ?? {})))
    .catch(failure => Object.assign(submission, { phase: 'unknown', ...failed(failure ?? {}) }))
  return submission
}
