import type { Unread } from '../../shared/model-answer.ts'
import type { ServerResult } from '../../shared/tasks/task.ts'

// Whatever a service sends is proven before it is taken. What didn't arrive whole is fetched again. What did, and isn't what
// was asked for, ends its attempt: asked again, the service would only send the same.

/** A service has answered, and what it sent is of no use. */
export class UnusableAnswer extends Error {
  /** The task whose attempt it has ended. */
  taskId = ''
}

const LARGEST = 100 << 20 // bytes

/** Does the service of digital people say by what the file that it has made is known? */
export const namesFile = ({ bytes = 0, sha256 = '' }: ServerResult): boolean =>
  Number.isSafeInteger(bytes) && bytes >= 1 && bytes <= LARGEST && /^[0-9a-f]{64}$/.test(sha256)

const PATIENCE = 10 * 60_000

/**
 * A finished result is paid for, and what it is may be told later: `record` keeps since when it has been missing. Only what
 * nobody tells for a long time is of no use.
 */
export function assertTold(isTold: boolean, record: { untoldSince?: number }, open: string, useless: string): void {
  if (isTold) return
  record.untoldSince ??= Date.now()
  if (Date.now() - record.untoldSince > PATIENCE) throw new UnusableAnswer(useless)
  throw new Error(open)
}

/** Takes what is wanted out of an answer that has arrived. Whatever is found wrong with it makes it one of no use. */
export function readAnswer<Answer, T>(answer: Answer | Unread<Answer>, read: (answer: Answer) => T): T {
  try {
    return read(answer as Answer)
  } catch (cause) {
    throw new UnusableAnswer((cause as Error).message, { cause })
  }
}

/** Has a call come to an end without a result? Then only a new one can bring it, with a key and a price of its own. */
export const endsAttempt = (error: Error): boolean => error instanceof UnusableAnswer || isRefused(error)

/** Would the same call be refused again? Credits and prices are for the user to settle first. */
const isRefused = ({ status = 0, code }: Error & { status?: number; code?: string }): boolean =>
  code !== 'VOCARET_PRICE_CONFLICT' && [400, 404, 409, 410, 422].includes(status)
