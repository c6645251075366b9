// The back end without its window: signs in with what is stored in a folder, and lets a presenter speak a script there.
import { join } from 'node:path'
import { testStorage } from '../../dev/stand-ins/account/test-storage.ts'
import { Account } from '../../src/desktop/account/account.ts'
import { narrationKinds } from '../../src/desktop/narration/kinds.ts'
import { Engine } from '../../src/desktop/tasks/engine.ts'
import { narrate, type Wish } from './narrate.ts'

const [folder, origin, wish] = process.argv.slice(2) as [string, string, string]
const account = new Account(folder, testStorage(folder), origin)
await account.refresh()
const engine = new Engine(join(folder, 'Library'), { kinds: narrationKinds, account })
await narrate(engine, JSON.parse(wish) as Wish)
