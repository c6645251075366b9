import { type ChildProcess, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import { within } from '../base/within.ts'
import { Connection, type Session } from './connection.ts'
import { findBrowser } from './find-browser.ts'
import { dropForeignLock } from './foreign-lock.ts'

// One process of a Chromium-family browser with a profile of its own, driven over its debugging pipe: no other
// program can reach that, and the browser ends with us, however we end.

const FLAGS = [
  '--remote-debugging-pipe',
  // Started by an administrator, it would start itself again without our pipe.
  ...(process.platform === 'win32' ? ['--do-not-de-elevate'] : []),
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  // No line across a window about its browser: old, without keys of its maker, or started with these very flags.
  '--test-type',
  '--no-proxy-server',
  '--force-dark-mode',
  // Nothing goes out by itself.
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  // No translation bar, every navigation makes a new document, and no two pages of the browser's own run beside each
  // window for an address that nobody types.
  '--disable-features=Translate,BackForwardCache,WebUIOmniboxPopup,WebUIOmniboxAimPopup',
]

const FIRST_ANSWER = 60_000 // milliseconds; a cold start on a slow disk takes ten seconds

/** Waits for the first word of a browser or of its page, which never comes where nobody may look into them. */
export const answered = <T>(work: Promise<T>): Promise<T> =>
  within(
    FIRST_ANSWER,
    work,
    '浏览器没有响应，可能被单位的安全策略禁止了远程调试；请联系管理员，或安装另一款浏览器后重试',
  )

export interface BrowserOptions {
  /** Folder of the profile. */
  profile: string
  args?: string[]
  /** The browser, when it isn't the one of the application's windows. */
  program?: string
  /** Tests see no windows; users always do. */
  headless?: boolean
  /** A loopback port for test tools, in development only. */
  debuggingPort?: number
  /** What this sends at once takes effect before the first request of a new page or popup. */
  prepare?(page: Session, browser: Browser): Promise<unknown>
}

export class Browser {
  readonly pages = new Map<string, Session>()
  readonly ended: Promise<void>
  readonly #process: ChildProcess
  readonly #connection: Connection
  readonly #prepare?: BrowserOptions['prepare']
  readonly #ready = new WeakMap<Session, Promise<void>>()

  private constructor({
    profile,
    args = [],
    program = findBrowser(),
    headless,
    debuggingPort,
    prepare,
  }: BrowserOptions) {
    this.#prepare = prepare
    this.#process = spawn(
      program,
      [
        ...FLAGS,
        `--user-data-dir=${profile}`,
        ...(headless ? ['--headless=new'] : []),
        ...(debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`]),
        // The browser refuses to run as root with its sandbox, which happens on test machines only.
        ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
        ...args,
      ],
      {
        stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
        // In a group of its own: an interrupt from the terminal is for us, who end the browser after the last save.
        detached: process.platform !== 'win32',
        // On Linux a new window is painted in the colour of this theme before there is anything in it.
        env: { ...process.env, GTK_THEME: 'Adwaita:dark' },
      },
    )
    const [, , , commands, answers] = this.#process.stdio
    this.#connection = new Connection(commands as Writable, answers as Readable)
    this.ended = new Promise(resolve => {
      const end = () => {
        this.#connection.end()
        for (const pipe of [commands, answers]) (pipe as Writable | Readable).destroy() // what it leaves behind may hold them
        resolve()
      }
      this.#process.once('exit', end).once('error', end)
    })
  }

  static async start(options: BrowserOptions): Promise<Browser> {
    dropForeignLock(options.profile)
    // Right after an update it puts the new version in its place, starts itself again without our pipe, and ends.
    const browser = (await Browser.#answering(options)) ?? (await Browser.#answering(options))
    if (!browser) throw new Error('浏览器未能启动，请重新安装 Google Chrome 或 Microsoft Edge 后重试')
    return browser
  }

  /** Undefined when the browser ended before it said anything. */
  static async #answering(options: BrowserOptions): Promise<Browser | undefined> {
    const browser = new Browser(options)
    browser.session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      if (targetInfo.type === 'page') browser.#adopt(browser.#connection.session(sessionId))
    })
    const answer = browser.session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    const started = answer.then(
      () => browser,
      () => undefined,
    )
    return answered(started).catch(error => {
      browser.#process.kill('SIGKILL')
      throw error
    })
  }

  get session(): Session {
    return this.#connection.browser
  }

  #adopt(page: Session): void {
    const { targetId } = page.target
    this.pages.set(targetId, page)
    page.once('gone', () => this.pages.delete(targetId))
    // Sent together: a page opened by a plain link answers nothing until it runs.
    const sent = [
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      this.#prepare?.(page, this),
      page.send('Runtime.runIfWaitingForDebugger'),
    ]
    const ready = Promise.all(sent).then(() => {})
    ready.catch(() => {})
    this.#ready.set(page, ready)
  }

  /** A blank window. One created with an address asks for that before it can be prepared. */
  async create(window: Omit<Protocol.Target.CreateTargetRequest, 'url'> = {}): Promise<Session> {
    const { targetId } = await this.session.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      ...window,
    })
    const page = this.pages.get(targetId)!
    await this.#ready.get(page)
    return page
  }

  /** Opens a page in a window of its own and waits until it has loaded. */
  async open(url: string, window: Omit<Protocol.Target.CreateTargetRequest, 'url'> = {}): Promise<Session> {
    const page = await this.create(window)
    const loaded = new Promise<void>((resolve, reject) => {
      page.once('Page.loadEventFired', () => resolve())
      page.once('gone', () => reject(new Error(`${url}: the page is gone`)))
    })
    loaded.catch(() => {}) // the navigation fails too
    await page.send('Page.navigate', { url })
    await loaded
    return page
  }

  /** Reaches what isn't a page, such as a worker. */
  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.session.send('Target.attachToTarget', { targetId, flatten: true })
    return this.#connection.session(sessionId)
  }

  /** Where a page's window is and in which state. */
  async bounds(page: Session): Promise<Protocol.Browser.Bounds> {
    return (await this.session.send('Browser.getWindowForTarget', { targetId: page.target.targetId })).bounds
  }

  async place(page: Session, bounds: Protocol.Browser.Bounds): Promise<void> {
    const { windowId } = await this.session.send('Browser.getWindowForTarget', { targetId: page.target.targetId })
    await this.session.send('Browser.setWindowBounds', { windowId, bounds })
  }

  async closePage(page: Session): Promise<void> {
    await this.session.send('Target.closeTarget', { targetId: page.target.targetId })
  }

  /** Only an awaited end keeps logins made a moment ago. */
  async end(): Promise<void> {
    this.session.send('Browser.close')
    const hung = setTimeout(() => this.#process.kill('SIGKILL'), 10_000)
    await this.ended
    clearTimeout(hung)
  }
}
