import { cpSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { hostOf } from '../../dev/host.ts'
import type { Fault, Insight } from '../../dev/stand-ins/account/control.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { askControl } from '../../dev/stand-ins/account/workshop.ts'
import { type BackEnd, openBackEnd } from '../../src/desktop/application.ts'
import type { Dialogs } from '../../src/desktop/window/dialogs.ts'
import type { CreatorHost } from '../../src/page/host/bridge.ts'
import { removeFolder } from '../remove-folder.ts'

// The whole back end over the development services, asked as the page asks it.

export interface Opened extends BackEnd {
  folder: string
  /** Address of the development services. */
  server: string
  host: CreatorHost
  events: Record<string, unknown>[]
  fault(fault: Fault): Promise<Insight>
  insight(): Promise<Insight>
  /** Ends this back end and opens another one over the same folder, or a copy of it, as a restart does. */
  restart(copy?: string): Promise<Opened>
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
    await removeFolder(folder)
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
  return {
    ...backEnd,
    folder,
    server,
    events,
    host: hostOf(backEnd.operations),
    fault: fault => askControl(server, 'faults', fault),
    insight: () => askControl(server, 'insight'),
    async restart(copy) {
      await backEnd.close()
      if (copy) cpSync(folder, copy, { recursive: true })
      return open(copy ?? folder, server, dialogs)
    },
  }
}
