import type { HostOperations } from '../src/desktop/bridge/host-bridge.ts'
import type { CreatorHost } from '../src/page/host/bridge.ts'

/** The back end as the page sees it, without a window between them. */
export function hostOf(operations: HostOperations): CreatorHost {
  const members = Object.entries(operations).map(([name, { run }]) => [name, run])
  const resources = async (...args: Parameters<CreatorHost['resources']>) => {
    const whole = {}
    for await (const part of operations.resources.run(...args)) Object.assign(whole, part)
    return whole
  }
  return { live: true, ...Object.fromEntries(members), resources } as CreatorHost
}
