import type { BuildStatus } from '../api-operations.ts'
import { shortMessage } from './failures.ts'

interface WithBuild {
  building?: BuildStatus
  submission?: unknown
}

interface Building<Order, Api> {
  /** Why nothing is written any more once the post has been sent. */
  closed: string
  /** Writes the post; what it answers is told of the one that is written. */
  write(order: Order, api: Api): Promise<unknown>
  /** What the user may hear of a failure. */
  told?(error: Error): string
}

/** The operations that write a post. It goes on by itself, as it may take longer than a call, and is asked for. */
export const buildOperations = <Order, Api extends WithBuild>({
  closed,
  write,
  told = error => shortMessage(error?.message),
}: Building<Order, Api>) => ({
  build(order: Order, api: Api): BuildStatus {
    if (api.submission) throw new Error(closed)
    if (api.building?.phase === 'building') return api.building
    const status: BuildStatus = { phase: 'building' }
    api.building = status
    write(order, api).then(
      built => Object.assign(status, built, { phase: 'complete' }),
      error => Object.assign(status, { phase: 'error', error: told(error) }),
    )
    return status
  },

  buildStatus: (_: object, api: Api) => api.building ?? null,
})
