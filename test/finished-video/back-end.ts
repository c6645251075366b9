// The back end as a process of its own, which a test may kill: makes one call of the page, and tells what happens. After
// each event it stands still until it is told to go on, so that it can be killed at exactly that moment.
import { readSync, writeSync } from 'node:fs'
import { hostOf } from '../../dev/host.ts'
import { openBackEnd } from '../../src/desktop/application.ts'
import type { Dialogs } from '../../src/desktop/window/dialogs.ts'

const [folder, server, operation, payload] = process.argv.slice(2) as [
  string,
  string,
  'render' | 'retryPlanning' | 'resumeTask',
  string,
]
const tell = (event: object) => {
  writeSync(1, `${JSON.stringify(event)}\n`)
  readSync(0, Buffer.alloc(1))
}

const { operations, close } = await openBackEnd({
  folder,
  server,
  dialogs: {} as Dialogs,
  url: id => id,
  push(_, event) {
    const { id, stage, status, progress } = event as Record<string, unknown>
    tell({ id, stage, status, progress })
  },
})
const host = hostOf(operations)
await host.account()
try {
  tell({ result: await host[operation](JSON.parse(payload) as never) })
} catch (error) {
  tell({ error: (error as Error).message })
}
await close()
process.exit()
