import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { Fault, Insight } from '../../dev/services/control.ts'
import { startServices } from '../../dev/services/start.ts'
import { DEMO_USER } from '../../dev/services/store.ts'
import { askControl } from '../../dev/services/workshop.ts'
import { type BackEnd, openBackEnd } from '../../src/desktop/application.ts'
import type { Dialogs } from '../../src/desktop/shell/dialogs.ts'
import type { CreatorHost } from '../../src/page/host/bridge.ts'
import { type HostMember, hostOperations, payloadOf } from '../../src/shared/host-operations.ts'

// The whole back end over the development services, asked as the page asks it.

export interface Opened extends BackEnd {
  folder: string
  host: CreatorHost
  events: Record<string, unknown>[]
  fault(fault: Fault): Promise<Insight>
  insight(): Promise<Insight>
  /** Ends this back end and opens another one over the same folder, as a restart does. */
  restart(): Promise<Opened>
}

/** Every dialog is a surprise unless the test answers it. */
const unexpected = new Proxy({} as Dialogs, {
  get: (_, name) => async (question: unknown) => {
    throw new Error(`nobody answers ${String(name)}: ${JSON.stringify(question)}`)
  },
})

export async function openSignedIn(t: TestContext, answers: Partial<Dialogs> = {}): Promise<Opened> {
  const folder = mkdtempSync(join(tmpdir(), 'back-end-'))
  const { origin, stop } = await startServices({ faults: true })
  const opened = await open(folder, origin, Object.assign(Object.create(unexpected), answers))
  t.after(async () => {
    await opened.close()
    await stop()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  })
  await opened.host.accountLogin({ username: DEMO_USER.email, password: DEMO_USER.password })
  return opened
}

async function open(folder: string, server: string, dialogs: Dialogs): Promise<Opened> {
  const events: Opened['events'] = []
  const backEnd = await openBackEnd({
    folder,
    server,
    dialogs,
    url: id => `/media/${encodeURIComponent(id)}`,
    push: (_, event) => events.push(event as Opened['events'][number]),
  })
  const { operations, close } = backEnd
  const ask =
    (member: HostMember) =>
    (...args: unknown[]) =>
      operations[hostOperations[member]].run(payloadOf(member, args))
  const members = (Object.keys(hostOperations) as HostMember[]).map(member => [member, ask(member)])
  return {
    ...backEnd,
    folder,
    events,
    host: { live: true, ...Object.fromEntries(members) } as CreatorHost,
    fault: fault => askControl(server, 'faults', fault),
    insight: () => askControl(server, 'insight'),
    async restart() {
      await close()
      return open(folder, server, dialogs)
    },
  }
}
