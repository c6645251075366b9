/*
 * Settles the folders below the application's own and hands LocalManager a factory that builds a
 * runtime and a pack which refer to each other. Neither exists until the manager calls that
 * factory with a card and the rest of what the pack takes.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Account } from '../account/account.ts'
import type { LocalExecution } from '../models/local-execution.ts'
import type { Engine } from '../tasks/engine.ts'
import { LocalManager } from './manager.ts'
import { ModelPack } from './pack/pack.ts'
import { CONTEXT, LocalRuntime } from './runtime.ts'
import type { PackCatalogue, System } from './types.ts'

export interface Machine {
  system: System
  catalogue: PackCatalogue
  /** Of the language model's server. */
  port?: number
}

/** A machine that may run models itself, with what runs them and what keeps them. `folder` is the application's. */
export function openMachine(
  engine: Engine,
  account: Account,
  folder: string,
  { system, catalogue, port }: Machine,
): LocalExecution {
  const own = join(folder, 'Local')
  const logs = join(own, 'logs')
  const defaultRoot = existsSync('D:\\') ? 'D:\\VocaretLocal' : join(folder, 'LocalResources')
  return new LocalManager(engine, account, {
    system,
    catalogue,
    logs,
    context: CONTEXT,
    parts({ card, ...asks }) {
      // The runtime comes first but reaches `pack` through a closure, so its constructor must not
      // call `models()`: `pack` has no value yet and reading it would throw.
      const runtime = new LocalRuntime({ models: () => pack.models(), card, logs, port })
      const pack = new ModelPack({ system, runtime, catalogue, folder: own, defaultRoot, ...asks })
      return { runtime, pack }
    },
  })
}
