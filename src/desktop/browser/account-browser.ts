import { mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { turns } from '../base/turns.ts'
import { Browser, type BrowserOptions } from './browser.ts'
import type { Session } from './connection.ts'
import { type Mirrors, PlatformWindow, type Posting, type WindowOptions } from './platform-window.ts'
import { prepareProfile } from './profile.ts'
import { type RequestOptions, type SessionResponse, sessionRequest } from './session-request.ts'
import { SOUND_FLAG, silence } from './window-sound.ts'

export interface AccountBrowserOptions extends Pick<BrowserOptions, 'profile' | 'headless' | 'args'> {
  /** An expression whose value holds the scripts for pages by name. */
  scripts(): string
  mirrors?: Mirrors
  posting?: Posting
}

export interface OpenOptions extends Pick<WindowOptions, 'trusts'> {
  shown: boolean
}

const SIZE = { width: 1180, height: 820 }
const UNSEEN = { ...SIZE, windowState: 'minimized', focus: false } as const
const IDLE = 5000
const LARGEST_CACHE = 100 << 20 // bytes: the browser itself would let each of thirty accounts keep more than a gigabyte

interface Running {
  browser: Browser
  setSound: WindowOptions['setSound']
}

/**
 * The browser of one platform account, with a profile and so with logins of its own. It starts with its first window
 * and ends a while after the last one, gracefully: a login made a moment before a browser is killed is lost.
 */
export class AccountBrowser {
  readonly #options: AccountBrowserOptions
  readonly #inTurn = turns<AccountBrowser>()
  readonly #windows = new Map<string, PlatformWindow>()
  #running?: Promise<Running>
  #ending: Promise<unknown> = Promise.resolve()
  #idle?: NodeJS.Timeout
  #busy = 0
  /** Takes the page that is being made; any other came from the user, through a menu of the browser. */
  #expected?: (page: Session) => Promise<unknown>

  constructor(options: AccountBrowserOptions) {
    this.#options = options
  }

  /** Opens a window; the address starts loading. */
  async open(url: string, { shown, trusts }: OpenOptions): Promise<PlatformWindow> {
    return this.#use(async ({ browser, setSound }) => {
      let window!: PlatformWindow
      const { scripts, mirrors, posting } = this.#options
      await this.#create(browser, UNSEEN, page => {
        window = this.#adopt(browser, page, { scripts, trusts, setSound, mirrors, posting })
        return window.prepare()
      })
      if (shown) await window.show()
      window.navigate(url).catch(() => {}) // whoever needs the page asks for the same address again
      return window
    })
  }

  /** Asks for an address with the account's login. Redirects are told, not followed. */
  request(url: string, options: RequestOptions = {}): Promise<SessionResponse> {
    return this.#use(async ({ browser }) => {
      const { signal } = options
      // No window holds this page, so none can flash up.
      const { targetId } = await browser.session.send('Target.createTarget', { url: 'about:blank', hidden: true })
      const page = await browser.attach(targetId)
      const close = () => browser.closePage(page).catch(() => {}) // the browser has ended
      signal?.addEventListener('abort', close)
      try {
        signal?.throwIfAborted()
        return await sessionRequest(page, url, options)
      } finally {
        signal?.removeEventListener('abort', close)
        await close()
      }
    })
  }

  /** Ends the browser and deletes its profile, and with it every login. */
  async clear(): Promise<void> {
    await this.end()
    await rm(this.#options.profile, { recursive: true, force: true, maxRetries: 10 })
  }

  async end(): Promise<void> {
    clearTimeout(this.#idle)
    const running = this.#running
    this.#running = undefined
    if (running) this.#ending = running.then(({ browser }) => browser.end()).catch(() => {}) // it never started
    await this.#ending
  }

  async #use<T>(work: (running: Running) => Promise<T>): Promise<T> {
    clearTimeout(this.#idle)
    this.#busy++
    try {
      return await work(await this.#run())
    } finally {
      this.#busy--
      this.#rest()
    }
  }

  #rest(): void {
    clearTimeout(this.#idle)
    if (!this.#busy && !this.#windows.size) this.#idle = setTimeout(() => this.end(), IDLE).unref()
  }

  #run(): Promise<Running> {
    if (this.#running) return this.#running
    const running = this.#start()
    this.#running = running
    const over = () => {
      if (this.#running === running) this.#running = undefined
    }
    running.then(({ browser }) => browser.ended.then(over), over)
    return running
  }

  async #start(): Promise<Running> {
    await this.#ending // two browsers never share a profile
    const { profile, headless, args = [] } = this.#options
    mkdirSync(profile, { recursive: true, mode: 0o700 })
    prepareProfile(profile)
    const browser = await Browser.start({
      profile,
      headless,
      args: ['--no-startup-window', `--disk-cache-size=${LARGEST_CACHE}`, SOUND_FLAG, ...args],
      prepare: (page, opened) => this.#prepare(page, opened),
    })
    return { browser, setSound: await silence(browser) }
  }

  #prepare(page: Session, browser: Browser): Promise<unknown> {
    const opener = this.#windows.get(page.target.openerId ?? '')
    if (opener) {
      const popup = this.#adopt(browser, page, opener.options, opener)
      opener.emit('popup', popup)
      return popup.prepare()
    }
    const expected = this.#expected
    this.#expected = undefined
    return expected ? expected(page) : browser.closePage(page)
  }

  #adopt(browser: Browser, page: Session, options: WindowOptions, opener?: PlatformWindow): PlatformWindow {
    const { targetId } = page.target
    const window = new PlatformWindow(browser, page, options, opener)
    this.#windows.set(targetId, window)
    window.once('closed', () => {
      this.#windows.delete(targetId)
      this.#rest()
    })
    return window
  }

  /** One after the other, so that each page finds what is meant for it. */
  #create(browser: Browser, window: Parameters<Browser['create']>[0], prepare: (page: Session) => Promise<unknown>) {
    return this.#inTurn(this, () => {
      this.#expected = prepare
      return browser.create(window)
    })
  }
}
