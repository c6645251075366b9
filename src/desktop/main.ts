import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import application from '../../package.json' with { type: 'json' }
import { Account } from './account/account.ts'
import { createCredentialStorage } from './account/credential-store.ts'
import { windowsStorage } from './account/windows-storage.ts'
import { MainPage } from './bridge/main-page.ts'
import { createOperations } from './bridge/operations.ts'
import { type Dialogs, userDialogs } from './shell/dialogs.ts'
import { install as goDirectly } from './shell/platform-network.ts'
import { claim } from './shell/single-instance.ts'
import { Engine } from './tasks/engine.ts'

// The application from its start to its end, in order.

export interface StartOptions {
  /** Keeps everything of the application: account, library, the browser's profile. */
  folder: string
  /** Address of the account server. */
  server: string
  dialogs?: Dialogs
  headless?: boolean
  debuggingPort?: number
}

export interface Application {
  /** Ends it as if the user had closed the window, which the page can refuse while a save fails. */
  quit(): Promise<unknown>
  ended: Promise<void>
}

const pages = fileURLToPath(new URL('../../build/page', import.meta.url))

/** Opens the application; undefined when it runs already, or when it can't and the user was told why. */
export async function start({ folder, server, dialogs, ...launch }: StartOptions): Promise<Application | undefined> {
  goDirectly()
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  let page: MainPage | undefined
  const asks = dialogs ?? userDialogs(() => page!.window!)
  const claimed = await claim(folder, () => page?.window?.show())
  if (!claimed) return undefined
  try {
    const storage = createCredentialStorage({
      platform: process.platform,
      directory: folder,
      safeStorage: windowsStorage(folder),
    })
    const account = new Account(folder, storage, server)
    account.onChanged = snapshot => page?.push('vocaret:account-synced', snapshot)

    const engine = new Engine(join(folder, 'Library'), {
      account,
      emit: event => page?.push('vocaret:progress', event),
      url: id => `${page!.origin}/media/${encodeURIComponent(id)}`,
    })
    page = await MainPage.serve(folder, {
      root: pages,
      mediaFile: async id => engine.file(id),
      kestoMedia: async () => new Response('Not available', { status: 404 }),
    })
    const quit = async () => page?.window?.close()
    const window = await page.open({
      path: `/?v=${application.version}#ai`,
      operations: createOperations({ engine, account, dialogs: asks, quit }),
      assertGenerationReady: async () => {},
      ...launch,
    })
    const ended = window.closed.then(async () => {
      claimed.close()
      page!.close()
      await engine.save()
    })
    return { quit, ended }
  } catch (error) {
    claimed.close()
    page?.close()
    await asks.showError('岚音启动失败', (error as Error).message)
    return undefined
  }
}
