import { mkdirSync } from 'node:fs'
import type { Server } from 'node:net'
import { fileURLToPath } from 'node:url'
import application from '../../package.json' with { type: 'json' }
import { DISK_FULL, isDiskFull } from '../shared/errors/disk-full.ts'
import type { ProductSettings } from '../shared/product-settings.ts'
import { MainPage } from './bridge/main-page.ts'
import { goDirectly } from './browser/platform-network.ts'
import type { Machine } from './local/open-machine.ts'
import { type Dialogs, userDialogs } from './window/dialogs.ts'
import { claim } from './window/single-instance.ts'

// The application from its start to its end, in order.

export interface StartOptions {
  /** Keeps everything of the application: account, library, the browser's profile. */
  folder: string
  /** Address of the account server. */
  server: string
  /** Where its host is found, whatever a name server says. */
  serverAddress?: string
  product?: Partial<ProductSettings>
  dialogs?: Dialogs
  /** A file that takes the place of the shipped settings of the platforms. */
  platforms?: string
  /** Takes the place of the real one where models may run, for development. */
  machine?: Machine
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
export async function start({
  folder,
  server,
  serverAddress,
  product,
  dialogs,
  platforms,
  machine,
  ...launch
}: StartOptions): Promise<Application | undefined> {
  goDirectly({ server, serverAddress })
  let page: MainPage | undefined
  let claimed: Server | undefined
  const asks = dialogs ?? userDialogs(() => page!.window!)
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    claimed = await claim(folder, async () => page?.window?.show())
    if (!claimed) return undefined
    page = await MainPage.serve(folder, {
      root: pages,
      mediaFile: async id => (await backEnd).mediaFile(id),
      kestoMedia: async request => (await backEnd).kestoMedia(request),
    })
    const quit = async () => page?.window?.close()
    // Most of the program is only read while the browser starts.
    const opening = import('./application.ts')
    const openBackEnd = async () =>
      (await opening).openBackEnd({
        folder,
        server,
        product,
        dialogs: asks,
        platforms,
        machine,
        headless: launch.headless,
        url: id => page!.mediaURL(id),
        push: (name, value) => page?.push(name, value),
        quit,
      })
    const backEnd = openBackEnd()
    const window = await page.open({
      path: `/?v=${application.version}#ai`,
      backEnd,
      hosts: product?.paymentHosts,
      ...launch,
    })
    const ended = window.closed.then(async () => {
      page!.close()
      await (await backEnd).close()
      claimed!.close()
    })
    return { quit, ended }
  } catch (error) {
    claimed?.close()
    page?.close()
    await asks.showError('岚音启动失败', reason(error as NodeJS.ErrnoException, folder)).catch(() => {})
    return undefined
  }
}

const REFUSED = new Set(['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EEXIST'])

/** What the system says of its files is for developers. */
function reason({ code = '', message }: NodeJS.ErrnoException, folder: string): string {
  if (isDiskFull(message)) return DISK_FULL
  return REFUSED.has(code) ? `无法写入数据目录，请检查权限后重试：${folder}` : message
}
