import type { BridgeSubmission } from '../api-operations.ts'
import { shortCode, shortMessage } from './failures.ts'
import type { PageObject } from './page-modules.ts'

interface Sending {
  attempt: { attemptId: string; [detail: string]: unknown }
  /** The one request. */
  send(): Promise<PageObject>
  /** What the platform's answer says of the post. */
  read(answer: PageObject): Partial<BridgeSubmission>
  /** What a failure says in the platform's own way. It leaves open whether the post is there. */
  failed?(failure: PageObject): Partial<BridgeSubmission>
}

/** Sends a post. The record is there before the request leaves, and is completed when the answer comes. */
export function sendPost({ attempt, send, read, failed }: Sending): BridgeSubmission {
  const submission: BridgeSubmission = { sent: true, phase: 'waiting', ...attempt }
  const complete = (values: Partial<BridgeSubmission>) => Object.assign(submission, values)
  Promise.resolve()
    .then(send)
    .then(answer => complete({ responseKeys: namesIn(answer ?? {}), ...read(answer ?? {}) }))
    .catch(failure => {
      const told = { error: shortCode(failure?.code), message: shortMessage(failure?.message) }
      complete({ phase: 'unknown', ...told, ...failed?.(failure ?? {}) })
    })
  return submission
}

/** An answer that has changed is recognised by its names. */
const namesIn = (answer: PageObject): string[] => [...Object.keys(answer), ...Object.keys(answer.data ?? {})]
