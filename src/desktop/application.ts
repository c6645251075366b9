import { join } from 'node:path'
import application from '../../package.json' with { type: 'json' }
import type { Pushes, PushName } from '../shared/contract.ts'
import type { ProductSettings } from '../shared/product-settings.ts'
import { Account } from './account/account.ts'
import { createCredentialStorage } from './account/credential-store.ts'
import { windowsStorage } from './account/windows-storage.ts'
import { BackgroundWork } from './bridge/background-work.ts'
import type { HostOperations } from './bridge/host-bridge.ts'
import { OnFirstUse } from './bridge/on-first-use.ts'
import { createOperations } from './bridge/operations.ts'
import { confirmMaterialImport } from './library/materials/import-estimate.ts'
import { mediaFile } from './library/media-file.ts'
import { isWindows, thisMachine } from './local/device.ts'
import type { Machine } from './local/open-machine.ts'
import { shippedCatalogue } from './local/pack/catalogue.ts'
import { closeLibrary, openLibrary } from './opening/open-library.ts'
import { seedLibrary } from './opening/seeding.ts'
import { deviceInLedger } from './publishing/credits/ledger.ts'
import { refused } from './publishing/file-response.ts'
import { taskKinds } from './task-kinds.ts'
import type { Engine } from './tasks/engine.ts'
import type { Dialogs } from './window/dialogs.ts'

// The back end without its window: every service, made in order.

export interface BackEndOptions {
  /** Keeps everything of the application. */
  folder: string
  /** Address of the account server. */
  server: string
  product?: Partial<ProductSettings>
  dialogs: Dialogs
  /** Settings to use in place of the shipped ones, for development: then no real platform can be reached. */
  platforms?: string
  /** Takes the place of this machine and of what its pack of models consists of, for development. */
  machine?: Machine
  /** Tests see no windows of the platforms. */
  headless?: boolean
  /** The address under which the page finds a media id. */
  url(mediaId: string): string
  /** Tells the page something that it did not ask for. */
  push?<Name extends PushName>(name: Name, value: Pushes[Name]): void
  quit?(): Promise<unknown>
}

export interface BackEnd {
  engine: Engine
  account: Account
  operations: HostOperations
  /** Refuses while this device still has to be prepared for new work. */
  assertGenerationReady(): Promise<void>
  mediaFile(id: string): Promise<string>
  kestoMedia(request: Request): Promise<Response>
  close(): Promise<void>
}

export async function openBackEnd(options: BackEndOptions): Promise<BackEnd> {
  const { folder, server, dialogs, url, push = () => {}, quit = async () => {} } = options
  const product = { website: '', supportEmail: '', paymentGateway: '', paymentHosts: [], ...options.product }
  const safeStorage = windowsStorage(folder)
  const storage = createCredentialStorage({ platform: process.platform, directory: folder, safeStorage })
  const account = new Account(folder, storage, server, undefined, () => deviceInLedger(join(folder, 'Publishing')))
  account.onChanged = snapshot => push('onAccountSynced', snapshot)

  const tellDamaged = (title: string, kept: string) =>
    dialogs.showError(title, `部分记录已损坏，原文件保留在 ${kept}`).catch(() => {})
  const library = join(folder, 'Library')
  const engine = await openLibrary(library, {
    onDamaged: kept => void tellDamaged('本机记录已修复', kept),
    onLost: () => void dialogs.showError('素材记录丢失，已重新建立', `媒体文件仍保留在 ${library}`).catch(() => {}),
    kinds: taskKinds,
    account,
    emit: event => push('onProgress', event),
    url,
  })
  engine.confirmMaterialImport = (files, projectId) => confirmMaterialImport(engine, dialogs, files, projectId)
  const libraryReady = seedLibrary(engine)
  const machine = options.machine ?? { system: thisMachine, catalogue: shippedCatalogue() }
  // On any other machine the cloud does all work, and nothing of this is even read.
  if (isWindows(machine.system) && machine.catalogue.packages.length) {
    const { openMachine } = await import('./local/open-machine.ts')
    engine.localManager = openMachine(engine, account, folder, machine)
  }

  const publishing = new OnFirstUse(async () => {
    const { openPublishingOfUser } = await import('./open-publishing.ts')
    const { platforms, headless } = options
    return openPublishingOfUser({
      folder,
      engine,
      account,
      storage,
      dialogs,
      platforms,
      headless,
      onDamaged: tellDamaged,
    })
  })
  const background = new BackgroundWork(engine)
  const { version } = application
  const services = { engine, account, dialogs, publishing, background, libraryReady, version, product, quit }
  return {
    engine,
    account,
    operations: createOperations(services),
    assertGenerationReady: () => engine.localManager.assertGenerationReady(),
    mediaFile: id => mediaFile(engine, id),
    kestoMedia: request =>
      publishing
        .get()
        .then(runtime => runtime.mediaResponse(request))
        .catch(() => refused(404)),
    async close() {
      try {
        await publishing.current?.close()
      } finally {
        background.stop()
        await engine.localManager.close()
        await libraryReady().catch(() => {}) // whoever waited for it was told
        await closeLibrary(engine)
      }
    },
  }
}
