import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { within } from '../base/within.ts'
import { Browser } from '../browser/browser.ts'
import { callOf, type Session } from '../browser/connection.ts'
import { findHeadlessBrowser } from '../browser/find-browser.ts'
import { protectPage } from './protect-page.ts'
import { browserSwitches, policy } from './render-browser.ts'

// The browser in which documents are drawn and measured, in windows that nobody sees.

declare global {
  interface Window {
    /** What a document still has to do before its picture can be taken. */
    __vocaretPaint?(): Promise<unknown>
  }
}

interface Clip {
  x: number
  y: number
  width: number
  height: number
}

/** A document that has artwork couldn't show it. */
export class Unpainted extends Error {}

const LARGEST = 8192 // pixels
const PAINTED_WITHIN = 8000 // milliseconds

export class RenderPage {
  readonly #page: Session
  readonly run: Session['run']
  #size = { width: 0, height: 0 }

  constructor(page: Session) {
    this.#page = page
    this.run = page.run.bind(page)
  }

  async resize(width: number, height: number): Promise<void> {
    const fits = [width, height].every(side => Number.isInteger(side) && side >= 1 && side <= LARGEST)
    if (!fits) throw new Error('渲染画布尺寸设置失败')
    await this.#page.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false })
    this.#size = { width, height }
  }

  /**
   * How to run functions in one of the page's frames, in a world of its own beside the scripts of that frame. `tools`
   * runs there first. The world lasts until the frame gets another page.
   */
  async frame(index: number, tools = ''): Promise<Session['run']> {
    const { objectId } = await this.#page.call(at => document.querySelectorAll('iframe')[at], index)
    const { node } = await this.#page.send('DOM.describeNode', { objectId })
    const world = { frameId: node.frameId!, worldName: 'renderer' }
    const { executionContextId: contextId } = await this.#page.send('Page.createIsolatedWorld', world)
    if (tools) await this.#page.send('Runtime.evaluate', { contextId, expression: tools })
    return async (script, ...args) => {
      const expression = callOf(script, ...args)
      const options = { contextId, expression, awaitPromise: true, returnByValue: true }
      const { result, exceptionDetails: failure } = await this.#page.send('Runtime.evaluate', options)
      if (failure) throw new Error(failure.exception?.description ?? failure.text)
      return result.value
    }
  }

  /** From now on pictures are transparent where the page is. */
  clear(): Promise<unknown> {
    return this.#page.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } })
  }

  /** A PNG of a part of the page, once the document has painted what it shows. */
  async picture(clip: Clip): Promise<Buffer> {
    await within(
      PAINTED_WITHIN,
      this.run(() => window.__vocaretPaint?.()),
      '专属画面帧同步超时',
    ).catch(error => {
      throw new Unpainted((error as Error).message)
    })
    const { data } = await this.#page.send('Page.captureScreenshot', {
      format: 'png',
      optimizeForSpeed: true,
      clip: { ...clip, scale: 1 },
      captureBeyondViewport: clip.x + clip.width > this.#size.width || clip.y + clip.height > this.#size.height,
    })
    return Buffer.from(data, 'base64')
  }

  close(): void {
    this.#page.send('Page.close')
  }
}

export class RenderHost {
  /** The browser has ended, or one of its pages has crashed, though nobody asked for that. */
  isLost = false
  readonly #browser: Browser
  readonly #profile: string
  readonly #faults: WeakMap<Session, string>
  #ends = false

  private constructor(browser: Browser, profile: string, faults: WeakMap<Session, string>) {
    this.#browser = browser
    this.#profile = profile
    this.#faults = faults
    browser.session.once('gone', () => (this.isLost ||= !this.#ends))
  }

  /** What `prepare` sends to a page takes effect before the document's own scripts. */
  static async start(gpu = policy().gpu, prepare?: (page: Session) => Promise<unknown>): Promise<RenderHost> {
    const profile = await mkdtemp(join(tmpdir(), 'lanyin-render-'))
    const faults = new WeakMap<Session, string>()
    const browser = await Browser.start({
      profile,
      program: findHeadlessBrowser(),
      headless: true,
      args: browserSwitches(gpu),
      prepare: (page, browser) => {
        page.once('Inspector.targetCrashed', () => {
          host.isLost = true
          browser.end() // the page would never answer again
        })
        page.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) => {
          faults.set(page, exception?.description ?? text)
        })
        return Promise.all([page.send('Inspector.enable'), protectPage(page), prepare?.(page)])
      },
    })
    const host = new RenderHost(browser, profile, faults)
    return host
  }

  /** An empty page with a process of its own. */
  async blank(): Promise<RenderPage> {
    const { browserContextId } = await this.#browser.session.send('Target.createBrowserContext')
    return new RenderPage(await this.#browser.open('about:blank', { browserContextId }))
  }

  /** Opens a document in a window of the size that its root names. */
  async open(htmlFile: string): Promise<RenderPage> {
    const session = await this.#browser.open(pathToFileURL(htmlFile).href)
    const fault = this.#faults.get(session)
    if (fault) throw new Error(`${htmlFile}: ${fault}`)
    const page = new RenderPage(session)
    const { width, height } = await page.run(() => ({ ...document.getElementById('root')?.dataset }))
    if (!width || !height) throw new Error(`${htmlFile} has no root element with a size`)
    await page.resize(Number(width), Number(height))
    return page
  }

  /** For how many seconds its pages have worked: on a busy machine less than have passed. */
  async worked(): Promise<number> {
    const { processInfo } = await this.#browser.session.send('SystemInfo.getProcessInfo')
    return processInfo.reduce((sum, { type, cpuTime }) => sum + (type === 'renderer' ? cpuTime : 0), 0)
  }

  async end(): Promise<void> {
    this.#ends = true
    await this.#browser.end()
    // A scanner may hold a file of it: what is temporary fails nothing that is done.
    await rm(this.#profile, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }).catch(() => {})
  }
}
