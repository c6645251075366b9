// The back end as a process of its own, which a test may kill: makes one call of the page, and tells what happens.
import { openBackEnd } from '../../src/desktop/application.ts'
import type { Dialogs } from '../../src/desktop/window/dialogs.ts'
import type { OperationName } from '../../src/shared/host-operations.ts'

const [folder, server, operation, payload] = process.argv.slice(2) as [string, string, OperationName, string]
const tell = (event: object) => process.stdout.write(`${JSON.stringify(event)}\n`)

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
await operations.account.run(undefined)
try {
  tell({ result: await operations[operation].run(JSON.parse(payload)) })
} catch (error) {
  tell({ error: (error as Error).message })
}
await close()
process.exit()
