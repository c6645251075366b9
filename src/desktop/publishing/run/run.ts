import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import type { BilibiliCatalog, PlatformAccount } from '../../../shared/publishing/account.ts'
import type { Delivery, PublishAttempt } from '../../../shared/publishing/delivery.ts'
import type { CoverAspect } from '../../../shared/publishing/draft.ts'
import { statusRule } from '../../../shared/publishing/status.ts'
import { turns } from '../../base/turns.ts'
import { within } from '../../base/within.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import { submissionOf } from '../../platforms/engine/evidence.ts'
import { type Person, personOf } from '../../platforms/engine/person.ts'
import type { PlatformSite, PublishPage, PublishRun, SeenIdentity } from '../../platforms/engine/publish-run.ts'
import { wordsIn } from '../../platforms/engine/refusal.ts'
import { Trail } from '../../platforms/engine/trail.ts'
import type { DeliveryWindows } from './delivery-windows.ts'
import type { PublishHost } from './host.ts'

const CLOSE_LIMIT = 5000
const oneTypist = turns<'keyboard'>()

/** One delivery in the hands of its platform, from taking its window to giving it back. */
export class Run implements PublishRun {
  readonly id: string
  readonly #host: PublishHost
  readonly #windows: DeliveryWindows
  readonly #stop = new AbortController()
  readonly #trail = new Trail()
  readonly #sameSession: () => boolean

  constructor(id: string, host: PublishHost, windows: DeliveryWindows) {
    this.id = id
    this.#host = host
    this.#windows = windows
    this.#sameSession = host.accounts.sameSession()
  }

  get delivery(): Delivery {
    return this.#host.records.delivery(this.id)
  }

  get others(): Delivery[] {
    const { accountId } = this.delivery
    return this.#host.records.deliveries().filter(one => one.accountId === accountId && one.id !== this.id)
  }

  get account(): PlatformAccount {
    return this.#host.accounts.account(this.delivery.accountId)
  }

  work(): ReturnType<PublishRun['work']> {
    return this.#host.records.work(this.delivery.workId)
  }

  get site(): PlatformSite {
    return this.#host.site(this.delivery.platform)
  }

  /**
   * What sends says so in the same write: a crash in between leaves no attempt that nobody knows of. What stops the
   * delivery says why; `failure` is what its user is not told.
   */
  update(values: Partial<Delivery>, failure?: unknown): void {
    if (this.stopped) return
    const { status, preparedForReview } = values
    const begins = status === 'submitting' && !statusRule(this.delivery.status).sent
    const rests = status !== undefined && !statusRule(status).stopped
    const isWell = status === 'published' || preparedForReview
    this.#host.records.update(this.id, {
      ...values,
      ...(begins && { publishAttempt: this.#attempt(values) }),
      ...(rests && { diagnostics: isWell ? undefined : this.#trail.told(failure, this.#window) }),
    })
  }

  #attempt(values: Partial<Delivery>): PublishAttempt {
    const { delivery } = this
    const now = Date.now()
    const { attemptId = randomUUID(), uid = '', startedAt = now } = submissionOf({ ...delivery, ...values }) ?? {}
    const { source, draft } = structuredClone(delivery)
    const lease = this.#windows.lease(delivery) ?? this.#windows.take(delivery)
    return {
      ...delivery.publishAttempt,
      ...lease,
      attemptId,
      uid,
      startedAt,
      phase: 'sending',
      source,
      draft,
      updatedAt: now,
    }
  }

  coverFile(id: string): string {
    return this.#host.records.coverFile(id)
  }

  captureCover(seconds: number, aspect: CoverAspect): Promise<string> {
    return this.#host.records.captureCover(this.delivery.workId, seconds, aspect)
  }

  get #window(): PlatformWindow | undefined {
    return this.#windows.windowOf(this)
  }

  get page(): PublishPage | undefined {
    return this.#window && this.#pageOf(this.#window)
  }

  async openPage(url: string): Promise<PublishPage> {
    return this.#pageOf(await this.#windows.open(this.delivery, url))
  }

  #pageOf(window: PlatformWindow): PublishPage {
    return {
      id: window.id,
      get url() {
        return window.url
      },
      get open() {
        return !window.closed
      },
      get refused() {
        return window.posted === 'refused'
      },
      get refusal() {
        return window.posted === 'refused' ? wordsIn(window.refusal) : ''
      },
      navigate: (url, options) => window.navigate(url, options),
      call: (script, argument, options) => {
        const { op = script, kind = '' } = (argument ?? {}) as { op?: string; kind?: string }
        const answer = window.call<never>(script, argument, options)
        return this.#trail.ask(`${op} ${kind}`.trim(), answer, { changes: !options?.readOnly })
      },
      setFile: async (selector, file, options) => {
        this.assertCanSubmit()
        if (!existsSync(file)) throw new Error('本地文件已移动或删除')
        await window.setFile(selector, file, options)
      },
      point: (kind, x, y) => window.point(kind, x, y),
      type: text => window.type(text),
      press: key => window.press(key),
      show: () => window.show(),
      withhold: path => window.withhold(path),
      nextMirror: () => window.options.mirrors?.next() === true,
      resetMirrors: () => window.options.mirrors?.reset(),
      onReceipt: (prefix, listener) => {
        const hear = (line: string) => {
          if (line.startsWith(prefix)) listener(line.slice(prefix.length))
        }
        window.on('info', hear)
        return () => window.off('info', hear)
      },
    }
  }

  async aside<Result>(url: string, look: (page: PublishPage) => Promise<Result>): Promise<Result> {
    const { accounts } = this.#host
    const window = await accounts.openWindow(this.delivery.accountId, url, { show: false, purpose: 'look' })
    const stop = () => window.close()
    this.signal.addEventListener('abort', stop)
    try {
      await window.navigate(url)
      return await look(this.#pageOf(window))
    } finally {
      this.signal.removeEventListener('abort', stop)
      await window.close()
    }
  }

  closePage(): Promise<void> {
    return closeWindow(this.#host, this.#windows, this.delivery)
  }

  guard(): Promise<void> {
    return this.#host.credits.guard(this.id)
  }

  assertCanSubmit(): void {
    const { delivery } = this
    if (this.stopped || !this.#window || this.#windows.isStopped(delivery))
      throw new Error('此账号需要完成登录、安全验证或等待限流恢复，尚未发送本次请求')
    if (!this.#windows.mayLook(delivery)) throw new Error('请先处理此账号上一条发布')
  }

  critical<Result>(work: () => Promise<Result>): Promise<Result> {
    const { owner, accountId } = this.delivery
    return this.#windows.critical(`${owner}/${accountId}`, work)
  }

  typing<Result>(work: () => Promise<Result>): Promise<Result> {
    return oneTypist('keyboard', work)
  }

  get person(): Person {
    return personOf(this.delivery, this.account)
  }

  get choices(): BilibiliCatalog | undefined {
    return this.#host.accounts.choices(this.delivery.accountId)
  }

  refreshChoices(): Promise<void> {
    return this.#host.accounts.refreshChoices(this.delivery.accountId).catch(() => {})
  }

  async identity(): Promise<SeenIdentity> {
    const window = this.#window
    if (!window) throw new Error('本条发布窗口已变化，请重新核对任务')
    return this.#trail.ask('identity', this.#host.accounts.inspect(this.delivery.accountId, window))
  }

  rememberLogin(identity: SeenIdentity): void {
    if (!this.stopped) this.#host.accounts.remember(this.delivery.accountId, identity)
  }

  loginLost(options?: { verification?: boolean; unconfirmed?: boolean }): void {
    if (!this.stopped) this.#host.accounts.loginLost(this.delivery.accountId, options)
  }

  get stopped(): boolean {
    if (!this.#stop.signal.aborted && !this.#sameSession()) this.stop()
    return this.#stop.signal.aborted
  }

  get signal(): AbortSignal {
    return this.#stop.signal
  }

  stop(): void {
    this.#stop.abort()
  }

  async wait(milliseconds: number): Promise<boolean> {
    if (!this.stopped) await this.#host.clock.wait(milliseconds, this.signal)
    return !this.stopped
  }

  now(): number {
    return this.#host.clock.now()
  }
}

/** Closes a delivery's own window without asking its page; fails when it stays open. */
export async function closeWindow(host: PublishHost, windows: DeliveryWindows, delivery: Delivery): Promise<void> {
  const window = windows.windowOf(delivery)
  if (!window) return
  try {
    await within(CLOSE_LIMIT, window.close(), () => new Error('平台窗口尚未关闭'))
  } catch (error) {
    if (delivery.status === 'published')
      host.records.update(delivery.id, { message: '作品已发布，平台窗口尚未关闭，请关闭后继续' })
    throw error
  }
}
