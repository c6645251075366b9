import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { Store } from '../../src/desktop/works/database/store.ts'

const CHANGES = ['copyFileSync', 'linkSync', 'mkdirSync', 'renameSync', 'rmSync', 'unlinkSync', 'write', 'writeSync']

/** Kills this process before its nth change to files or to the database, as a power cut would. */
export function killAt(step: number): void {
  let left = step
  const count = () => {
    if (left-- === 0) process.kill(process.pid, 'SIGKILL')
  }
  const files = fs as unknown as Record<string, (...args: unknown[]) => unknown>
  for (const name of CHANGES) {
    const change = files[name]!
    files[name] = (...args) => {
      count()
      return change(...args)
    }
  }
  syncBuiltinESMExports()
  const { transaction } = Store.prototype
  Store.prototype.transaction = function <T>(this: Store, work: () => T): T {
    return transaction.call(this, () => {
      const result = work()
      count()
      return result
    }) as T
  }
}
