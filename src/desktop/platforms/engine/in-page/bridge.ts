import type { ApiReadiness, PageSession } from '../api-operations.ts'

// The services of a platform's page, called by the name of an operation. Whoever calls has asked for them with `init`, and
// says with every later call for which delivery and person it is meant.

interface Bridge<Api extends PageSession> {
  /** This is the page that posts. */
  isHere(): boolean
  elsewhere: string
  init(wanted: Wanted): ApiReadiness | Promise<ApiReadiness>
  /** What `init` has found; it lives as long as the document. */
  found(): Api | undefined
  changed: string
  /** Throws when a call is meant for something else, though for the same delivery. */
  assertSame?(call: object, api: Api): void
  operations: Record<string, (argument: never, api: Api) => unknown>
  /** Says that there is no operation of the name. */
  unknown: string
}

export interface Wanted {
  jobId: string
  uid?: string
}

export const bridge =
  <Api extends PageSession>(page: Bridge<Api>) =>
  async ({ op, ...call }: Wanted & { op: string }): Promise<unknown> => {
    if (!page.isHere()) throw new Error(page.elsewhere)
    if (op === 'init') return page.init(call)
    if (!Object.hasOwn(page.operations, op)) throw new Error(page.unknown)
    const api = page.found()
    if (!api || api.jobId !== call.jobId || api.uid !== call.uid) throw new Error(page.changed)
    page.assertSame?.(call, api)
    return page.operations[op]!(call as never, api)
  }
