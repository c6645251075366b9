import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { Account } from '../../../src/desktop/account/account.ts'
import { Engine } from '../../../src/desktop/tasks/engine.ts'
import type { TaskKinds } from '../../../src/desktop/tasks/kinds.ts'
import { removeFolder } from '../../../test/remove-folder.ts'
import type { Fault, Insight } from './control.ts'
import { startServices } from './start.ts'
import { DEMO_USER } from './store.ts'
import { testStorage } from './test-storage.ts'

export interface Workshop {
  origin: string
  folder: string
  account: Account
  engine: Engine
  /** Another engine over the same folder, as after a restart of the application. */
  reopen(): Engine
  /** Breaks the next call of an endpoint. */
  fault(fault: Fault): Promise<Insight>
  insight(): Promise<Insight>
  setBalance(balance: number): Promise<Insight>
  control(path: string, body?: object): Promise<Insight>
}

/** For tests: a real engine, signed in at real development services, in a folder of its own. */
export async function openWorkshop(t: TestContext, kinds: TaskKinds = {}): Promise<Workshop> {
  const folder = mkdtempSync(join(tmpdir(), 'workshop-'))
  const { origin, stop } = await startServices({ faults: true })
  const storage = testStorage(folder)
  const account = new Account(folder, storage, origin)
  await account.login(DEMO_USER.email, DEMO_USER.password)
  const open = () => new Engine(join(folder, 'Library'), { kinds, account })
  const engine = open()
  t.after(async () => {
    await Promise.allSettled(engine.inflight.values())
    await engine.save()
    await stop()
    await removeFolder(folder)
  })
  const control = (path: string, body: object = {}) => askControl(origin, path, body)
  return {
    origin,
    folder,
    account,
    engine,
    reopen: open,
    fault: fault => control('faults', fault),
    insight: () => control('insight'),
    setBalance: balance => control('balance', { balance }),
    control,
  }
}

export async function askControl(origin: string, path: string, body: object = {}): Promise<Insight> {
  const headers = { 'Content-Type': 'application/json' }
  const response = await fetch(`${origin}/control/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
  return (await response.json()) as Insight
}
