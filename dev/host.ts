import type { HostOperations } from '../src/desktop/bridge/host-bridge.ts'
import type { CreatorHost } from '../src/page/host/bridge.ts'
import { type HostMember, hostOperations, payloadOf } from '../src/shared/host-operations.ts'

/** The back end as the page sees it, without a window between them. */
export function hostOf(operations: HostOperations): CreatorHost {
  const members = (Object.keys(hostOperations) as HostMember[]).map(member => [
    member,
    (...args: unknown[]) => operations[hostOperations[member]].run(payloadOf(member, args)),
  ])
  return { live: true, ...Object.fromEntries(members) } as CreatorHost
}
