import { join } from 'node:path'
import type { Account } from './account/account.ts'
import type { CredentialStorage } from './account/credential-store.ts'
import type { PublishingRuntime } from './bridge/publishing.ts'
import { openPlatformAccounts } from './platforms/accounts/service.ts'
import { readPlatformSettings } from './platforms/engine/settings.ts'
import { publishers } from './platforms/publishers.ts'
import { clockAt, openPublishing } from './publishing/runtime.ts'
import type { Engine } from './tasks/engine.ts'
import type { Dialogs } from './window/dialogs.ts'

interface Options {
  /** Keeps everything of the application. */
  folder: string
  engine: Engine
  account: Account
  storage: CredentialStorage
  dialogs: Dialogs
  /** Settings to use in place of the shipped ones. */
  platforms?: string
  headless?: boolean
  /** Is told where records are kept that can't be read. */
  onDamaged(title: string, kept: string): void
}

/** Publishing, with the user's accounts on the platforms. The program behind it is large, and a start needs none of it. */
export async function openPublishingOfUser(options: Options): Promise<PublishingRuntime> {
  const { folder, engine, account, storage, dialogs, platforms, headless, onDamaged } = options
  const settings = readPlatformSettings(platforms)
  const accounts = openPlatformAccounts({
    folder: join(folder, 'Publishing', 'platforms'),
    profiles: join(folder, 'Partitions'),
    settings,
    account,
    storage,
    headless,
  })
  if (accounts.movedAside) onDamaged('平台账号需要重新添加', accounts.movedAside)
  const runtime = await openPublishing({
    folder: join(folder, 'Publishing'),
    engine,
    account,
    accounts,
    dialogs,
    publishers,
    clock: clockAt(settings.publishing.pace),
  })
  for (const { title, message } of runtime.notices) dialogs.showError(title, message).catch(() => {})
  return runtime
}
