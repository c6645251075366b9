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
}

export interface Wanted {
  jobId: string
  uid?: string
  name?: string
}

export const bridge =
  <Api extends PageSession>({ isHere, elsewhere, init, found, changed, assertSame, operations }: Bridge<Api>) =>
  async ({ op, ...call }: Wanted & { op: string }): Promise<unknown> => {
    if (!isHere()) throw new Error(elsewhere)
    if (op === 'init') return init(call)
    if (!Object.hasOwn(operations, op)) throw new Error('未知接口操作')
    const api = found()
    if (!api || api.jobId !== call.jobId || api.uid !== call.uid) throw new Error(changed)
    assertSame?.(call, api)
    return operations[op]!(call as never, api)
  }
