import { join } from 'node:path'
import { testStorage } from '../../dev/stand-ins/account/test-storage.ts'
import type { Account } from '../../src/desktop/account/account.ts'
import { openPlatformAccounts } from '../../src/desktop/platforms/accounts/service.ts'
import { readPlatformSettings } from '../../src/desktop/platforms/engine/settings.ts'

// An application of its own that opens one login and waits: somebody is about to kill it.

const [folder, settings] = process.argv.slice(2) as [string, string]
const service = openPlatformAccounts({
  folder: join(folder, 'platforms'),
  profiles: join(folder, 'profiles'),
  account: { token: 'token', user: { id: 'user' }, server: '', revision: 1 } as unknown as Account,
  storage: testStorage(folder),
  settings: readPlatformSettings(settings),
  headless: true,
})
await service.operations.addPlatformAccount('douyin')
console.log('open')
setInterval(() => {}, 1000)
