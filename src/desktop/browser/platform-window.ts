import { randomUUID } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import { within } from '../base/within.ts'
import type { Browser } from './browser.ts'
import type { Session } from './connection.ts'
import { KEYS, type Key } from './keys.ts'

interface WindowEvents {
  /** Another document is there and can be read. */
  document: []
  loaded: []
  /** The address changed, the document stayed. */
  moved: []
  /** The page could not be opened. */
  failed: []
  /** A line that the page itself logged as information, not one of its frames. */
  info: [line: string]
  popup: [window: PlatformWindow]
  /** A post leaves, from this window or a popup of it, once everybody who listens has returned and nobody held it. */
  posting: [hold: () => void]
  /** The site hasn't taken the last one. */
  refused: []
  /** The user closed the window while it was held: it works on unseen. */
  hidden: []
  closed: []
}

/** Runs around whatever is done in a window, and may refuse it. */
export type Guard = <T>(work: () => Promise<T>, readOnly: boolean) => Promise<T>

export interface WindowOptions {
  /** An expression whose value holds the scripts for pages by name; `fileInput` finds an input for a file. */
  scripts(): string
  /** Where a page may go by itself. */
  trusts(url: string): boolean
  setSound(page: Session, on: boolean): Promise<unknown>
  mirrors?: Mirrors
  posting?: Posting
}

/** How a site takes posts. */
export interface Posting {
  /** How the paths begin to which they are sent. */
  paths: string[]
  /** Whether an answer, if there was one, says that the site hasn't taken the post. */
  refuses(answer: { status: number; body: string }): boolean
}

/** Other hosts that have the static files of one of a site's hosts. They are asked in its place, and no page notices. */
export interface Mirrors {
  readonly host: string
  /** Where a file of that host is taken from at the moment; nothing for what stays with it. */
  addressOf(url: string): string | undefined
  /** Goes on to the next one; false when there is none left. */
  next(): boolean
  reset(): void
}

/** What one document has of them. */
interface Scripts {
  document: string
  installed: Promise<Protocol.Runtime.EvaluateResponse>
  running: Map<string, Promise<unknown>>
}

const LOAD_LIMIT = 45_000
const CALL_LIMIT = 5000
const ASK_AGAIN = 1000
const CALL = 'function (name, argument) { return this[name](argument) }'
// The browser asks before it closes such a page, and the answer can be no.
const HOLD = 'addEventListener("beforeunload", event => event.preventDefault())'

/** A window of an account's browser. It works unseen as well as shown, with the same document. */
export class PlatformWindow extends EventEmitter<WindowEvents> {
  readonly id = randomUUID()
  readonly opener?: PlatformWindow
  /** Where the first of its openers keeps purpose and guard, for all of them. */
  readonly root: PlatformWindow
  readonly popups = new Set<PlatformWindow>()
  purpose = ''
  guard?: Guard
  url = 'about:blank'
  /** Names the document of this moment, empty between two; a script for an earlier one never reaches it. */
  document = ''
  shown = false
  closed = false
  /** It closes at this moment, or has closed. */
  closing = false
  /** A script of this document failed. */
  broken = false
  /** What came of the last post that left it, as far as its site has said: "sent" until that has refused it. */
  posted?: 'sent' | 'refused'
  /** The answer by which its site has refused that. */
  refusal = ''
  readonly #browser: Browser
  readonly #page: Session
  readonly options: WindowOptions
  #context = 0
  #scripts?: Scripts
  #target = ''
  #navigation = Promise.resolve()
  #navigating?: Promise<void>
  #held?: boolean
  #leaving = false
  #withheld?: string

  constructor(browser: Browser, page: Session, options: WindowOptions, opener?: PlatformWindow) {
    super()
    this.#browser = browser
    this.#page = page
    this.options = options
    this.opener = opener
    this.root = opener?.root ?? this
    this.shown = opener?.shown ?? false
    opener?.popups.add(this)
    this.#follow()
    page.on('Page.javascriptDialogOpening', dialog => this.#answer(dialog))
    page.on('Fetch.requestPaused', request => this.#admit(request))
  }

  /** The window and all that its page has opened, the newest popup first. */
  get family(): PlatformWindow[] {
    return [this, ...[...this.popups].reverse().flatMap(popup => popup.family)]
  }

  /** Sent before the page's first request. */
  prepare(): Promise<unknown> {
    const page = this.#page
    return Promise.all([
      page.send('Fetch.enable', { patterns: this.#paused() }),
      page.send('Inspector.enable'),
      // With this every document can be told from the one before, also one without scripts.
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: '0' }),
      // An unseen page stays awake while somebody looks at its pictures.
      page.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      page.send('Page.startScreencast', { format: 'jpeg', quality: 10, maxWidth: 64, maxHeight: 64 }),
      // A popup brings its window up.
      this.opener && !this.shown && this.#browser.place(page, { windowState: 'minimized' }),
    ])
  }

  #paused(): Protocol.Fetch.RequestPattern[] {
    const { mirrors, posting } = this.options
    const posts = (posting?.paths ?? []).map(path => ({ urlPattern: `*${path}*` }))
    return [
      { resourceType: 'Document' },
      ...(mirrors ? [{ urlPattern: `https://${mirrors.host}/*` }] : []),
      ...(this.#withheld ? [{ urlPattern: `*${this.#withheld}*` }] : []),
      ...posts.flatMap(post => [post, { ...post, requestStage: 'Response' as const }]),
    ]
  }

  /** Until the answer is called no request to this path leaves the document, whichever host it is for. */
  async withhold(path: string): Promise<() => Promise<unknown>> {
    await this.#pause(path)
    return () => this.#pause()
  }

  #pause(withheld?: string): Promise<unknown> {
    this.#withheld = withheld
    return this.#page.send('Fetch.enable', { patterns: this.#paused() })
  }

  #follow(): void {
    const page = this.#page
    const own = page.target.targetId
    const heads = (leaving: boolean) => (event: { frameId: string }) => {
      if (event.frameId === own) this.#leaving = leaving
    }
    page.on('Page.frameRequestedNavigation', heads(true))
    page.on('Page.frameStartedNavigating', heads(true))
    page.on('Page.frameStoppedLoading', heads(false))
    page.on('Page.screencastFrame', ({ sessionId }) => page.send('Page.screencastFrameAck', { sessionId }))
    page.on('Runtime.executionContextsCleared', () => {
      this.document = ''
    })
    page.on('Runtime.executionContextCreated', ({ context }) => {
      if (!context.auxData?.isDefault || context.auxData.frameId !== own) return
      this.document = context.uniqueId
      this.broken = false
      this.#context = context.id
    })
    page.on('Runtime.consoleAPICalled', ({ type, args, executionContextId }) => {
      if (type === 'info' && executionContextId === this.#context) this.emit('info', String(args[0]?.value ?? ''))
    })
    page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      if (exceptionDetails.executionContextId === this.#context) this.broken = true
    })
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      this.url = frame.url + (frame.urlFragment ?? '')
      if (this.#withheld) this.#pause().catch(() => {}) // it may be closing
      if (frame.unreachableUrl) this.emit('failed')
    })
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== own) return
      this.url = url
      this.emit('moved')
    })
    page.on('Page.domContentEventFired', () => this.emit('document'))
    page.on('Page.loadEventFired', () => this.emit('loaded'))
    page.on('Inspector.targetCrashed', () => this.close()) // it would never answer again
    page.once('gone', () => {
      this.closed = this.closing = true
      this.opener?.popups.delete(this)
      for (const popup of this.popups) popup.close()
      this.emit('closed')
    })
  }

  /** An open question stops all scripts of its page, so only the user of a shown window is waited for. */
  #answer({ type, hasBrowserHandler }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    const leaves = type === 'beforeunload'
    if (!leaves && this.shown && hasBrowserHandler) return
    const stays = leaves && this.#held && !this.#leaving
    this.#page.send('Page.handleJavaScriptDialog', { accept: (leaves && !stays) || type === 'alert' })
    if (stays) this.hide().then(() => this.emit('hidden'))
  }

  async #admit(paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, frameId, request, redirectedRequestId, resourceType } = paused
    const page = this.#page
    const { pathname } = new URL(request.url)
    const isPost = request.method === 'POST' && this.options.posting?.paths.some(path => pathname.startsWith(path))
    if (paused.responseStatusCode || paused.responseErrorReason) {
      // Heard before the page hears it, which may send the same once more.
      const answer = isPost && (await this.#answerOf(paused))
      if (answer && this.options.posting!.refuses(answer)) {
        this.root.posted = 'refused'
        this.root.refusal = answer.body
        this.root.emit('refused')
      }
      return void page.send('Fetch.continueRequest', { requestId })
    }
    let held = !!this.#withheld && pathname.startsWith(this.#withheld)
    // A redirected one is the same once more.
    if (isPost && !held && !redirectedRequestId) {
      this.root.emit('posting', () => {
        held = true
      })
      if (!held) {
        this.root.posted = 'sent'
        this.root.refusal = ''
      }
    }
    if (held) return void page.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
    if (resourceType !== 'Document') {
      const url = this.options.mirrors?.addressOf(request.url)
      return void page.send('Fetch.continueRequest', { requestId, ...(url && { url }) })
    }
    // Where a trusted site itself leads on to is its own choice.
    if (frameId !== page.target.targetId || redirectedRequestId || this.options.trusts(request.url))
      return void page.send('Fetch.continueRequest', { requestId })
    await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {})
    // A popup that is closed before this, while it still waits, stops its opener for good.
    if (this.opener && this.url === 'about:blank') this.close()
  }

  async #answerOf({ requestId, responseStatusCode: status = 0 }: Protocol.Fetch.RequestPausedEvent) {
    const answer = await this.#page.send('Fetch.getResponseBody', { requestId }).catch(() => undefined)
    const body = Buffer.from(answer?.body ?? '', answer?.base64Encoded ? 'base64' : 'utf8').toString()
    return { status, body }
  }

  /**
   * Goes to an address once every earlier one has been gone to, and is done when the new document is there. An address
   * that is on its way or shown already is not asked for again, unless forced.
   */
  navigate(url: string, { force = false } = {}): Promise<void> {
    if (!force && this.#target === url && (this.#navigating || this.url === url)) return this.#navigation
    this.#target = url
    const navigation = this.#navigation.catch(() => {}).then(() => this.#load(url))
    this.#navigation = this.#navigating = navigation
    const settled = (target: string) => () => {
      if (this.#navigating !== navigation) return
      this.#navigating = undefined
      this.#target = target
    }
    navigation.then(settled(url), settled(''))
    return navigation
  }

  async #load(url: string): Promise<void> {
    if (this.closed) return
    const over = new AbortController()
    const happens = (event: 'document' | 'closed') => once(this, event, { signal: over.signal })
    const load = async () => {
      const { document } = this
      const { errorText, loaderId } = await this.#page.send('Page.navigate', { url })
      if (errorText === 'net::ERR_ABORTED') return // another address took its place
      if (errorText) throw new Error('平台页面未能打开，请检查网络后重试')
      while (loaderId && (!this.document || this.document === document)) await happens('document')
    }
    const closed = happens('closed').then(() => Promise.reject(new Error('平台窗口已关闭')))
    const late = () => new Error('平台页面加载超时，请检查网络后继续')
    await within(LOAD_LIMIT, Promise.race([closed, load()]), late).finally(() => over.abort())
  }

  /**
   * Calls a script in the document of this moment, as if the user had just clicked. Who calls the same one while it still
   * runs gets its answer too. Only the waiting has a limit: the script goes on.
   */
  call<R>(script: string, argument?: unknown, { readOnly = false, limit = CALL_LIMIT } = {}): Promise<R> {
    return this.#guarded(() => this.#shared(script, argument) as Promise<R>, { readOnly, limit })
  }

  async #shared(script: string, argument: unknown): Promise<unknown> {
    const { running } = await this.#inDocument()
    const key = JSON.stringify([script, argument])
    const known = running.get(key)
    if (known) return known
    const run = this.#call(script, argument, true).then(({ value }) => value)
    running.set(key, run)
    const over = () => running.delete(key)
    run.then(over, over)
    return run
  }

  /** Gives a file to the one input that a selector finds; `pierce` looks in shadow roots too. */
  setFile(selector: string, file: string, { pierce = false } = {}): Promise<void> {
    return this.#guarded(
      async () => {
        const { objectId } = await this.#call('fileInput', { selector, pierce }, false)
        await this.#page.send('DOM.setFileInputFiles', { objectId, files: [file] })
        this.#page.send('Runtime.releaseObject', { objectId: objectId! })
      },
      { limit: LOAD_LIMIT },
    )
  }

  async #inDocument(): Promise<Scripts> {
    while (!this.document && !this.closed) {
      const over = new AbortController()
      const { signal } = over
      const changes = [
        once(this.#page, 'Runtime.executionContextCreated', { signal }),
        once(this, 'closed', { signal }),
      ]
      await Promise.race(changes).finally(() => over.abort())
    }
    if (this.closed) throw new Error('平台窗口已关闭')
    const { document } = this
    if (this.#scripts?.document === document) return this.#scripts
    const source = { uniqueContextId: document, expression: this.options.scripts() }
    this.#scripts = { document, installed: this.#page.send('Runtime.evaluate', source), running: new Map() }
    return this.#scripts
  }

  async #call(script: string, argument: unknown, returnByValue: boolean): Promise<Protocol.Runtime.RemoteObject> {
    const { objectId } = resultOf(await (await this.#inDocument()).installed)
    const call = { objectId, functionDeclaration: CALL, arguments: [{ value: script }, { value: argument }] }
    const how = { returnByValue, awaitPromise: true, userGesture: true }
    return resultOf(await this.#page.send('Runtime.callFunctionOn', { ...call, ...how }))
  }

  point(kind: 'move' | 'click', x: number, y: number): Promise<void> {
    const button = { x, y, button: 'left', clickCount: 1 } as const
    return this.#guarded(async () => {
      await this.#page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y })
      if (kind === 'move') return
      await this.#page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...button })
      await this.#page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...button })
    })
  }

  /** Writes text where the caret is, in place of what is selected. */
  type(text: string): Promise<void> {
    return this.#guarded(() => this.#page.send('Input.insertText', { text }))
  }

  press(key: Key): Promise<void> {
    return this.#guarded(async () => {
      await this.#page.send('Input.dispatchKeyEvent', { type: 'keyDown', ...KEYS[key] })
      await this.#page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...KEYS[key] })
    })
  }

  /** Whatever is done in the page has a limit: the browser never answers for input whose document went away under it. */
  #guarded<T>(work: () => Promise<T>, { readOnly = false, limit = CALL_LIMIT } = {}): Promise<T> {
    const { guard } = this.root
    const told = () => within(limit, work(), noAnswer).catch(error => Promise.reject(leftBehind(error) ?? error))
    return guard ? guard(told, readOnly) : told()
  }

  /** What the page looks like, as a JPEG of this width; a shown one keeps its size, since its user would see it shrink. */
  async picture(width: number): Promise<Buffer> {
    const clip = this.shown ? undefined : await this.#scaledTo(width)
    const { data } = await this.#page.send('Page.captureScreenshot', { format: 'jpeg', quality: 70, clip })
    return Buffer.from(data, 'base64')
  }

  async #scaledTo(width: number): Promise<Protocol.Page.Viewport> {
    const { cssVisualViewport: seen } = await this.#page.send('Page.getLayoutMetrics')
    const { pageX: x, pageY: y, clientWidth, clientHeight: height } = seen
    return { x, y, width: clientWidth, height, scale: width / clientWidth }
  }

  /** Brings the window before the user, with its popups behind it. */
  async show(): Promise<void> {
    for (const window of this.family.reverse()) {
      window.shown = true
      await window.#browser.place(window.#page, { windowState: 'normal' })
      await window.#page.send('Page.bringToFront')
    }
  }

  async hide(): Promise<void> {
    for (const window of this.family) {
      window.shown = false
      await window.#browser.place(window.#page, { windowState: 'minimized' })
    }
  }

  /** While it is held, a window that the user closes is only hidden. */
  async hold(on: boolean): Promise<void> {
    const first = this.#held === undefined
    this.#held = on
    if (!first) return
    const source = { source: HOLD, worldName: 'shell', runImmediately: true }
    await this.#page.send('Page.addScriptToEvaluateOnNewDocument', source)
    // The browser asks only where the page has been touched; a script run from here counts as a touch.
    const touch = () => this.#page.run(() => {}).catch(() => {})
    this.on('document', touch)
    await touch()
  }

  async sound(on: boolean): Promise<void> {
    await this.options.setSound(this.#page, on)
  }

  /** Closes the window whatever its page says, its popups first. */
  async close(): Promise<void> {
    if (this.closed) return
    this.closing = true
    const closed = once(this, 'closed')
    await Promise.all([...this.popups].map(popup => popup.close()))
    const ask = () => this.#browser.closePage(this.#page).catch(() => {}) // it is gone already
    ask()
    const again = setInterval(ask, ASK_AGAIN) // the browser forgets it while the first document comes in
    await closed.finally(() => clearInterval(again))
  }
}

/** The code of what a script itself threw in the page. */
export const SCRIPT_FAILED = 'PAGE_SCRIPT_FAILED'

/** The code of a call whose document went away under it: the page has gone on, and can be asked again. */
export const PAGE_WENT_ON = 'PAGE_WENT_ON'

/** The code of a call that the page has not answered in time. It may still run. */
export const NO_ANSWER = 'PLATFORM_ACCOUNT_PROBE_TIMEOUT'

const DOCUMENT_GONE = /^\w+\.\w+: .*(context|navigated or closed|was collected|object id|with given id)/i
const WINDOW_GONE = /: the (page is gone|browser has ended)$/

/** The browser's own words for a page that went away are for nobody who publishes something. */
function leftBehind(cause: Error): Error | undefined {
  if (WINDOW_GONE.test(cause.message)) return new Error('平台窗口已关闭', { cause })
  if (!DOCUMENT_GONE.test(cause.message)) return
  return Object.assign(new Error('平台页面已重新加载', { cause }), { code: PAGE_WENT_ON })
}

const noAnswer = () => Object.assign(new Error('平台页面资料检查超时，请检查网络后继续'), { code: NO_ANSWER })

function resultOf({ result, exceptionDetails: failure }: Protocol.Runtime.EvaluateResponse) {
  if (!failure) return result
  const told = failure.exception?.description ?? String(failure.exception?.value ?? failure.text)
  const message = told.replace(/\n +at .*$/s, '').replace(/^\w*Error: /, '')
  throw Object.assign(new Error(message), { code: SCRIPT_FAILED })
}
