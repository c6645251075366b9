// The back end without its window: signs in with what is stored in a folder and has a script written there.
import { join } from 'node:path'
import { testStorage } from '../../dev/stand-ins/account/test-storage.ts'
import { Account } from '../../src/desktop/account/account.ts'
import { write, writeKind } from '../../src/desktop/narration/write.ts'
import { Engine } from '../../src/desktop/tasks/engine.ts'

const [folder, origin, request] = process.argv.slice(2) as [string, string, string]
const account = new Account(folder, testStorage(folder), origin)
const engine = new Engine(join(folder, 'Library'), { kinds: { write: writeKind }, account })
await write(engine, JSON.parse(request))
