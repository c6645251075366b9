import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type {
  AccountSnapshot,
  AccountSummary,
  AccountUser,
  PaymentChannel,
  PaymentChannelConfig,
  RechargeOrder,
} from '../../shared/account/account.ts'
import type { PriceCatalog } from '../../shared/account/pricing.ts'
import { replaceFileSync } from '../base/files.ts'
import { type HttpClient, http } from '../base/http.ts'
import { AccountError, type ErrorBody } from './account-error.ts'
import { accountSnapshot, withStandardTalkPrices } from './account-snapshot.ts'
import type { CredentialStorage } from './credential-store.ts'
import { answersBytes, isSubmission, message, timeLimit } from './wire.ts'

export const PRODUCT = 'talking-video'

interface AccountFile {
  device?: string
  user?: AccountUser | null
  token_cipher?: string
}

interface SessionInfo {
  product_id: string
  user: AccountUser
  wallets?: { product_id: string; balance?: number }[]
}

/**
 * The signed-in session and the only way to the account server. Every change of the session raises `revision`;
 * whoever waits on the network compares it afterwards, best with `guard`, and drops what belongs to an older session.
 */
export class Account {
  readonly file: string
  readonly storage: CredentialStorage
  readonly server: string
  readonly device: string
  token = ''
  user: AccountUser | null = null
  /** The saved session could not be decrypted: the user has to sign in again. */
  locked = false
  revision = 0
  balance: number | null = null
  access: AccountSummary | null = null
  prices: PriceCatalog | undefined
  lastSynced: number | undefined
  onChanged: (snapshot: AccountSnapshot) => void = () => {}

  private readonly fetcher: HttpClient
  /** Who was signed in until the last session ended. */
  private last: AccountUser | null = null
  private snapshotSequence = 0
  /** The refresh that was started last. */
  #refreshing?: Promise<AccountSnapshot>
  private balanceSequence = 0
  /** How far this machine's clock is ahead of the server's, in milliseconds. */
  private ahead = 0

  /** `earlierDevice` is asked when the file is damaged: other records may still name this device. */
  constructor(
    directory: string,
    storage: CredentialStorage,
    server: string,
    fetcher: HttpClient = http,
    earlierDevice: () => string | undefined = () => undefined,
  ) {
    this.file = join(directory, 'account.json')
    this.storage = storage
    this.server = server
    this.fetcher = fetcher
    const stored = readStored(this.file, earlierDevice)
    this.device = stored.device ?? randomUUID()
    if (!stored.token_cipher) return
    try {
      this.token = storage.decryptString(Buffer.from(stored.token_cipher, 'base64'))
      this.user = stored.user ?? null
    } catch {
      this.locked = true
    }
  }

  get edition(): string | undefined {
    return this.access?.edition
  }

  public(): AccountSnapshot {
    return accountSnapshot(this)
  }

  persist(): void {
    if (this.token && !this.storage.isEncryptionAvailable())
      throw new Error(this.storage.trouble ?? '系统安全存储不可用，请解锁后重试')
    const content: AccountFile = { device: this.device, user: this.user }
    if (this.token) content.token_cipher = this.storage.encryptString(this.token).toString('base64')
    mkdirSync(join(this.file, '..'), { recursive: true, mode: 0o700 })
    replaceFileSync(this.file, JSON.stringify(content))
  }

  /** Does a login belong to whoever is signed in, or was until the session ended? What is under way is theirs. */
  isOfLast(login: unknown): boolean {
    const { username, email } = this.user ?? this.last ?? {}
    const plain = (name: unknown) => String(name).trim().toLowerCase()
    return [username, email].some(name => name && plain(name) === plain(login))
  }

  /** Remembers the session; the returned check fails with the message once the session is another one. */
  guard(message: string): () => void {
    const { token, revision, user } = this
    return () => {
      if (this.token !== token || this.revision !== revision || this.user?.id !== user?.id) throw new Error(message)
    }
  }

  /** One call to the account server: a GET without a body, else a POST. Answers bytes where a model's work comes back. */
  async request<T = unknown>(endpoint: string, body?: unknown, authenticated = true): Promise<T> {
    const { token, revision } = this
    if (!this.server) throw new Error('此安装包没有配置账号服务，暂时无法登录；请向提供者索取正式版本')
    if (authenticated && !token) throw new AccountError(401, { message: '请先登录岚音口播' })
    const { headers, content } = message(endpoint, body)
    if (authenticated) headers.Authorization = `Bearer ${token}`
    const stopWatching = authenticated && isSubmission(endpoint, body) ? this.watchSubmissionBalance() : undefined
    const call = { method: body === undefined ? 'GET' : 'POST', headers, body: content, timeout: timeLimit(endpoint) }
    const response = await this.fetcher(this.server + endpoint, call)
      .catch(unreachable)
      .finally(stopWatching)
    const ahead = Date.now() - Date.parse(response.headers.get('date') ?? '')
    if (Math.abs(ahead - this.ahead) > 2000) this.ahead = ahead // an answer tells whole seconds, and was on its way
    const bytes = Buffer.from(await response.arrayBuffer().catch(unreachable))
    if (response.ok && answersBytes(endpoint)) return bytes as T
    const answer = response.status === 204 ? undefined : parsed(bytes)
    if (response.ok) return answer as T
    if (response.status === 401 && authenticated && token === this.token && revision === this.revision) {
      this.end()
      this.persist()
      this.onChanged(this.public())
    }
    throw new AccountError(response.status, (answer ?? undefined) as ErrorBody | undefined)
  }

  async login(username: string, password: string, confirm = false): Promise<AccountSnapshot> {
    const valid = typeof username === 'string' && typeof password === 'string'
    if (!valid || username.length > 200 || password.length > 100) throw new Error('登录资料无效')
    const revision = ++this.revision // what the old session still waits for no longer counts
    const answer = await this.request<{ token?: string; user?: AccountUser } | undefined>(
      '/api/auth/login',
      {
        username: username.trim(),
        password,
        product_id: PRODUCT,
        device_label: `岚音口播 · ${this.device.slice(0, 12)}`,
        confirm_switch: Boolean(confirm),
        ...(this.token && { resume_token: this.token }),
      },
      false,
    )
    if (this.revision !== revision) throw new Error('账号已变化，请重新登录')
    if (!answer?.token || !answer.user?.id) throw new Error('登录结果不完整，请重试')
    this.clear()
    this.token = answer.token
    this.user = answer.user
    this.locked = false
    try {
      this.storage.renew?.()
      this.persist()
    } catch (error) {
      this.end() // a session that a restart would forget is none
      throw error
    }
    return this.refresh()
  }

  async logout(): Promise<AccountSnapshot> {
    await this.request('/api/auth/logout', {})
    this.end()
    this.persist()
    return this.public()
  }

  /** Reads the user, the prices and the summary anew. One that another has overtaken answers what that one brings. */
  refresh(): Promise<AccountSnapshot> {
    const own = this.#refresh()
    this.#refreshing = own
    return own
  }

  async #refresh(): Promise<AccountSnapshot> {
    if (!this.token) return this.public()
    const { revision } = this
    const snapshot = ++this.snapshotSequence
    const balance = ++this.balanceSequence
    const [session, prices, access] = await Promise.all([
      this.request<SessionInfo>('/api/auth/me'),
      this.request<PriceCatalog>(`/api/products/${PRODUCT}/creation-prices`),
      this.request<AccountSummary>('/api/vocaret/account'),
    ])
    if (revision !== this.revision) return this.public()
    if (snapshot !== this.snapshotSequence) return this.#refreshing!
    if (session.product_id !== PRODUCT) throw new Error('账号会话与岚音口播不匹配，请重新登录')
    this.user = session.user
    if (balance === this.balanceSequence) this.balance = walletBalance(session)
    this.access = access
    this.prices = withStandardTalkPrices(prices, access)
    this.lastSynced = Date.now()
    return this.public()
  }

  async refreshBalance(): Promise<void> {
    if (!this.token) return
    const { token, revision } = this
    const sequence = ++this.balanceSequence
    const session = await this.request<SessionInfo>('/api/auth/me')
    if (token !== this.token || revision !== this.revision || sequence !== this.balanceSequence) return
    if (session.product_id !== PRODUCT) throw new Error('账号会话与岚音口播不匹配')
    this.balance = walletBalance(session)
    this.lastSynced = Date.now()
    this.onChanged(this.public())
  }

  /** Shows the user how paid work changes the balance while it is being submitted; answers how to stop. */
  watchSubmissionBalance(): () => void {
    const { token, revision } = this
    let stopped = false
    const current = () => token === this.token && revision === this.revision
    const round = async () => {
      if (stopped || !current()) return
      await this.refreshBalance().catch(() => {})
      if (!stopped && current()) timer = setTimeout(round, 1500).unref()
    }
    let timer = setTimeout(round, 250).unref()
    return () => {
      stopped = true
      clearTimeout(timer)
      if (token && current()) this.refreshBalance().catch(() => {})
    }
  }

  async paymentConfig(): Promise<Record<PaymentChannel, PaymentChannelConfig>> {
    const read = (channel: PaymentChannel) =>
      this.#payment<PaymentChannelConfig>(`${channel}/config?product_id=${PRODUCT}`)
    const [wechat, alipay] = await Promise.all([read('wechat'), read('alipay')])
    return { wechat, alipay }
  }

  async paymentCreate(order: {
    channel: PaymentChannel
    amount_cents: number
    offer_id: string
    request_key: string
  }): Promise<RechargeOrder> {
    const { channel, amount_cents, offer_id, request_key } = order
    if (!CHANNELS.has(channel) || !Number.isSafeInteger(amount_cents) || !isName(request_key, /^[\w:-]{1,80}$/))
      throw new Error('充值资料无效')
    const body = { amount_cents, offer_id, request_key, product_id: PRODUCT }
    return this.#order(`${channel}/orders`, body)
  }

  async paymentStatus(order: { channel: PaymentChannel; id: string; query?: boolean }): Promise<RechargeOrder> {
    const { channel, id, query = false } = order
    if (!CHANNELS.has(channel) || !isName(id, /^[\w-]{1,80}$/)) throw new Error('订单编号无效')
    const path = `${channel}/orders/${id}`
    return query ? this.#order(`${path}/query`, {}) : this.#order(path)
  }

  /** An answer that says nothing is none: whoever waits for it can ask again. */
  async #payment<T>(path: string, body?: object): Promise<T> {
    const answer = await this.request<T | undefined>(`/api/payments/${path}`, body)
    if (!answer) throw new Error('账号服务暂不可用，请稍后重试')
    return answer
  }

  /** The server says by its own clock when an order ends. */
  async #order(path: string, body?: object): Promise<RechargeOrder> {
    const { expires_at, ...order } = await this.#payment<RechargeOrder>(path, body)
    return { ...order, expires_at: expires_at && expires_at + this.ahead }
  }

  private end(): void {
    this.revision++
    this.clear()
  }

  private clear(): void {
    this.last = this.user ?? this.last
    this.token = ''
    this.user = null
    this.balance = null
    this.access = null
  }
}

const CHANNELS: ReadonlySet<string> = new Set<PaymentChannel>(['wechat', 'alipay'])

const isName = (value: unknown, form: RegExp) => typeof value === 'string' && form.test(value)

const walletBalance = ({ wallets }: SessionInfo): number =>
  wallets?.find(wallet => wallet.product_id === PRODUCT)?.balance ?? 0

/** A file that can't be read now is no file that isn't there: it would be written over, with its device. */
function readStored(file: string, earlierDevice: () => string | undefined): AccountFile {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (cause) {
    if ((cause as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw new Error('本机账号记录暂时无法读取，请关闭正在使用它的程序后重新打开岚音口播', { cause })
  }
  try {
    return JSON.parse(text) ?? {}
  } catch {
    return { device: earlierDevice() } // it no longer says who was signed in
  }
}

function parsed(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString())
  } catch {
    return undefined
  }
}

function unreachable(cause: unknown): never {
  throw new Error('暂时无法连接账号服务，请检查网络后重试', { cause })
}
