import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { WindowAction, WindowState } from '../../shared/contract.ts'
import { answered, Browser, type BrowserOptions } from '../browser/browser.ts'
import { callOf, type Session } from '../browser/connection.ts'
import { prepareProfile } from '../browser/profile.ts'
import type { Question } from './dialogs.ts'
import { chooseFiles, chooseTarget, pathsOf } from './file-dialogs.ts'
import { Leaving } from './leaving.ts'
import { NOTICE, pageManners, WORLD } from './page-manners.ts'
import { grown, movedInside, type Room, SIZE } from './screen-room.ts'

export interface MainWindowOptions extends Pick<BrowserOptions, 'profile' | 'headless' | 'debuggingPort'> {
  /** The page's address. Its server holds its scripts until the window is there. */
  url: string
  /** Runs in the page before its own scripts. */
  script: string
  /** Goes with every request of the page, and of nothing else on this machine. */
  cookie: { name: string; value: string }
  onState(state: WindowState): void
  /** What its frames may reach beside this machine. */
  hosts?: string[]
}

/** The application's one page, in a window without tabs or address that shows nothing else, whatever happens. */
export class MainWindow {
  readonly page: Session
  readonly loaded: Promise<unknown>
  readonly closed: Promise<void>
  readonly #browser: Browser
  readonly #leaving: Leaving
  readonly #onState: MainWindowOptions['onState']
  #known: WindowState = { maximized: false, fullscreen: false }
  #notices = 0

  private constructor(browser: Browser, page: Session, onState: MainWindowOptions['onState']) {
    this.page = page
    this.loaded = Promise.race([once(page, 'Page.loadEventFired'), browser.ended.then(noWindow)])
    this.closed = once(page, 'gone').then(() => browser.end())
    this.#browser = browser
    this.#leaving = new Leaving(page, () => browser.closePage(page))
    this.#onState = onState
    page.on('Runtime.bindingCalled', ({ name }) => name === NOTICE && this.#look().catch(() => {}))
  }

  static async open({ url, script, cookie, onState, hosts = [], ...launch }: MainWindowOptions): Promise<MainWindow> {
    const { origin } = new URL(url)
    let first: Session | undefined
    let announce: (page: Session) => void
    const prepared = new Promise<Session>(resolve => {
      announce = resolve
    })
    prepareProfile(launch.profile)
    const browser = await Browser.start({
      ...launch,
      args: [`--app=${url}`, `--window-size=${SIZE.width},${SIZE.height}`, ...reachingOnly(hosts)],
      async prepare(page, opened) {
        if (first) return opened.closePage(page) // from a menu of the browser, for instance
        first = page
        await Promise.all([
          page.send('Page.addScriptToEvaluateOnNewDocument', { source: script, runImmediately: true }),
          page.send('Runtime.addBinding', { name: NOTICE, executionContextName: WORLD }),
          page.send('Page.addScriptToEvaluateOnNewDocument', { source: callOf(pageManners), worldName: WORLD }),
          page.send('Network.setCookie', { ...cookie, url: origin, httpOnly: true, sameSite: 'Strict' }),
          stayAt(page, `${origin}/`),
        ])
        announce(page)
      },
    })
    try {
      const page = await Promise.race([answered(prepared), browser.ended.then(noWindow)])
      const window = new MainWindow(browser, page, onState)
      if (!launch.headless) window.#fitScreen().catch(() => {}) // it closes already
      return window
    } catch (error) {
      await browser.end()
      throw error
    }
  }

  async state(): Promise<WindowState> {
    const { windowState } = await this.#browser.bounds(this.page)
    return { maximized: windowState === 'maximized', fullscreen: windowState === 'fullscreen' }
  }

  async act(action: WindowAction): Promise<void> {
    if (action === 'close') await this.close()
    else if (action === 'minimize') await this.#change('minimized')
    else {
      const { maximized, fullscreen } = await this.state()
      await this.#change(maximized || fullscreen ? 'normal' : 'maximized')
    }
  }

  /** Brings the window before the user. */
  async show(): Promise<void> {
    if ((await this.#browser.bounds(this.page)).windowState === 'minimized') await this.#change('normal')
    await this.page.send('Page.bringToFront')
  }

  /** Closes the window once its page has saved what it holds; false when the page objects. */
  close(): Promise<boolean> {
    return this.#leaving.close()
  }

  /** Ends the window whatever its page says. */
  end(): void {
    this.#browser.closePage(this.page).catch(() => {}) // it has ended already
  }

  /** Shows a question in the page; one that is left without an answer is a no. */
  ask(question: Question): Promise<boolean> {
    return this.page.run(askInPage, question).catch(() => false)
  }

  /** Local paths of the files that a function gives in the page; empty for one made in memory. */
  pathsOf<A extends unknown[]>(files: (...args: A) => File[], ...args: A): Promise<string[]> {
    return pathsOf(this.page, files, ...args)
  }

  chooseFiles(extensions: readonly string[], several = false): Promise<string[]> {
    return chooseFiles(this.page, extensions.map(extension => `.${extension}`).join(), several)
  }

  chooseTarget(name: string): Promise<string | undefined> {
    return chooseTarget(this.#browser, this.page, name)
  }

  // The way from one state to another leads through "normal", and each step must be complete before the next.
  async #change(state: Protocol.Browser.WindowState): Promise<void> {
    for (const windowState of new Set(['normal', state] as const)) {
      await this.#browser.place(this.page, { windowState })
      for (let tries = 0; tries < 100; tries++) {
        if ((await this.#browser.bounds(this.page)).windowState === windowState) break
        await pause(20)
      }
    }
  }

  // The page notices that something changes, maybe before the change is complete; the host looks what it has become.
  async #look(): Promise<void> {
    const notice = ++this.#notices
    for (const wait of [0, 500]) {
      await pause(wait)
      if (notice !== this.#notices) return
      const state = await this.state()
      if (state.maximized !== this.#known.maximized || state.fullscreen !== this.#known.fullscreen)
        this.#onState((this.#known = state))
    }
    const { windowState, width = 0, height = 0 } = await this.#browser.bounds(this.page)
    if (windowState !== 'normal') return
    const size = grown({ width, height }, await this.#room())
    if (size) await this.#browser.place(this.page, size)
  }

  /** Else the row with the next button lies under the task bar. */
  async #fitScreen(): Promise<void> {
    const { windowState, left = 0, top = 0, width = 0, height = 0 } = await this.#browser.bounds(this.page)
    if (windowState !== 'normal') return
    const place = movedInside({ left, top, width, height }, await this.#room())
    if (place) await this.#browser.place(this.page, place)
  }

  /** What the screen leaves to windows. */
  #room(): Promise<Room> {
    return this.page.run(() => {
      const { availWidth: width, availHeight: height } = screen
      const { availLeft: left = 0, availTop: top = 0 } = screen as { availLeft?: number; availTop?: number }
      return { left, top, width, height }
    })
  }
}

/** The text of this function is sent to the page. */
async function askInPage({ title, message, confirm, cancel }: Question): Promise<boolean> {
  const { kestoConfirm } = window as unknown as { kestoConfirm(question: object): Promise<{ response: number }> }
  return (await kestoConfirm({ title, message, buttons: [cancel, confirm] })).response === 1
}

/**
 * Generated graphics are shown in this window, and the mere name of a host that they ask for could carry words out. So
 * no name and no address leads anywhere, for sockets neither, but to this machine and these hosts.
 */
const reachingOnly = (hosts: string[]): string[] => [
  `--host-resolver-rules=${['MAP * ~NOTFOUND', ...['127.0.0.1', 'localhost', ...hosts].map(host => `EXCLUDE ${host}`)]}`,
  '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
]

function noWindow(): never {
  throw new Error('窗口未能打开，请检查浏览器后重试')
}

/** Refuses every other address in the page's own frame; frames inside it may show other sites. */
function stayAt(page: Session, home: string): Promise<unknown> {
  page.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    const leaves = frameId === page.target.targetId && !request.url.startsWith(home)
    if (leaves) page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    else page.send('Fetch.continueRequest', { requestId })
  })
  return page.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
}
