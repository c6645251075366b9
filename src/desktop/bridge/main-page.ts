import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Pushes, PushName } from '../../shared/contract.ts'
import { replaceFileSync } from '../base/files.ts'
import { lastingPort } from '../base/ports.ts'
import { MainWindow, type MainWindowOptions } from '../window/main-window.ts'
import { HostBridge, type OpenBackEnd } from './host-bridge.ts'
import { createServer } from './server.ts'

// The application's one page: its server, its window, and the bridge between them.

export interface PageFiles {
  /** Folder with the page's files and nothing else. */
  root: string
  mediaFile(id: string): Promise<string>
  kestoMedia(request: Request): Promise<Response>
}

type Launch = Pick<MainWindowOptions, 'headless' | 'debuggingPort' | 'hosts'>

export interface PageOptions extends Launch {
  /** What answers the page, which is there before it. */
  backEnd: Promise<OpenBackEnd>
  /** What follows the origin in the page's address. */
  path: string
  platform?: NodeJS.Platform
}

export class MainPage {
  readonly origin: string
  window?: MainWindow
  readonly #server: Server
  readonly #folder: string
  readonly #cookie: MainWindowOptions['cookie']
  readonly #prepared: () => void
  #bridge?: HostBridge

  private constructor(folder: string, server: Server, cookie: MainWindowOptions['cookie'], prepared: () => void) {
    this.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    this.#folder = folder
    this.#server = server
    this.#cookie = cookie
    this.#prepared = prepared
  }

  /** `folder` keeps the application's data. */
  static async serve(folder: string, { root, mediaFile, kestoMedia }: PageFiles): Promise<MainPage> {
    const cookie = { name: 'lanyin', value: randomUUID() }
    let prepared = () => {}
    const ready = new Promise<void>(resolve => {
      prepared = resolve
    })
    const server = createServer(root, mediaFile, {
      cookie,
      ready,
      kestoMedia,
      host: (request, response) => !!page.#bridge?.save(request, response),
    })
    await listen(server, join(folder, 'page-port'))
    const page = new MainPage(folder, server, cookie, prepared)
    return page
  }

  /** Where the page, and the previews in it, find a medium in this run. */
  mediaURL(id: string): string {
    return `${this.origin}/media/${encodeURIComponent(id)}?${this.#cookie.value}`
  }

  /** Shows the page and waits until it has loaded, and has somebody who answers it. */
  async open({ path, backEnd, platform = process.platform, ...launch }: PageOptions) {
    backEnd.catch(() => {}) // heard of below, once there is a window to end
    this.#bridge = new HostBridge({ backEnd, platform, window: () => this.window })
    this.#bridge.listen(this.#server)
    this.window = await MainWindow.open({
      ...launch,
      profile: join(this.#folder, 'Browser'),
      url: this.origin + path,
      script: this.#bridge.script(this.origin),
      cookie: this.#cookie,
      onState: state => platform === 'win32' && this.push('onWindowState', state),
    })
    this.#prepared()
    try {
      await Promise.all([backEnd, this.window.loaded])
    } catch (error) {
      this.window.end()
      throw error
    }
    return this.window
  }

  push<Name extends PushName>(name: Name, value: Pushes[Name]): void {
    this.#bridge?.push(name, value)
  }

  close(): void {
    this.#server.close()
    this.#server.closeAllConnections()
  }
}

/** Listens where the last start did, because the page's local storage belongs to its port. */
async function listen(server: Server, file: string): Promise<void> {
  const kept = Number(read(file))
  try {
    await once(server.listen(kept || (await lastingPort()), '127.0.0.1'), 'listening')
  } catch {
    await once(server.listen(await lastingPort(), '127.0.0.1'), 'listening')
  }
  server.on('error', error => console.error(error)) // one connection failed; the others go on
  const { port } = server.address() as AddressInfo
  if (!kept) replaceFileSync(file, String(port)) // another that is taken for once leads away from all that is kept
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return '' // the first start
  }
}
