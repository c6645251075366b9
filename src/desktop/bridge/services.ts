import type { ProductSettings } from '../../shared/product-settings.ts'
import type { Account } from '../account/account.ts'
import type { seedLibrary } from '../opening/seeding.ts'
import type { Engine } from '../tasks/engine.ts'
import type { Dialogs } from '../window/dialogs.ts'
import type { BackgroundWork } from './background-work.ts'
import type { OnFirstUse } from './on-first-use.ts'
import type { PublishingRuntime } from './publishing.ts'

export interface Services {
  engine: Engine
  account: Account
  dialogs: Dialogs
  publishing: OnFirstUse<PublishingRuntime>
  background: BackgroundWork
  libraryReady: ReturnType<typeof seedLibrary>
  version: string
  product: ProductSettings
  quit(): Promise<unknown>
}
