import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type {
  AccountPublishDefaults,
  LoginStatus,
  PendingPlatformLogin,
  PlatformAccount,
} from '../../../shared/publishing/account.ts'
import { checkedAccountPublishDefaults } from '../../../shared/publishing/platform-settings.ts'
import { isPlatform, type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { Account } from '../../account/account.ts'
import { type CredentialStorage, isLegacyCipher } from '../../account/credential-store.ts'
import { JsonFile } from '../../base/json-file.ts'
import { platforms } from '../platforms.ts'
import { ownerOf } from './owner.ts'

/** An account as it is kept. */
export interface StoredAccount extends PlatformAccount {
  password_cipher: string // Base64
  /** Where the kept picture came from. */
  avatarSource?: string
  /** Set once this account's publications have been declared as made by AI, unless the user chose otherwise. */
  vocaretAiDefaultVersion?: number
}

export interface AccountInput {
  id?: string
  platform: PlatformId
  alias?: string
  username?: string
  password?: string
  clearPassword?: boolean
}

/** What a login or a check finds out. */
export type SessionValues = Partial<
  Pick<
    StoredAccount,
    | 'pending'
    | 'loginStatus'
    | 'previousLoginStatus'
    | 'loginMessage'
    | 'checkedAt'
    | 'lastCheckAttemptAt'
    | 'lastLoginOpenedAt'
    | 'platformName'
    | 'platformUserId'
    | 'fansCount'
    | 'fansDisplay'
    | 'fansUpdatedAt'
    | 'worksCount'
    | 'worksDisplay'
    | 'worksUpdatedAt'
    | 'avatarVersion'
    | 'avatarSource'
  >
>

const MOST = 100
/** Nobody can open it any more: the store of an earlier version wrote it, or its key has been set aside. */
const LOST = ['LEGACY_CREDENTIAL', 'CREDENTIAL_DECRYPT_FAILED']
const CLOSED = '该平台已停止接入，请选择抖音、快手、视频号、小红书或 B站'

/** The user's accounts on the platforms. Each belongs to who was signed in when it was added; others don't see it. */
export class PlatformAccounts {
  readonly #file: JsonFile<StoredAccount[]>
  readonly #account: Account
  readonly #storage: CredentialStorage

  constructor(folder: string, account: Account, storage: CredentialStorage) {
    this.#account = account
    this.#storage = storage
    this.#file = new JsonFile<StoredAccount[]>(join(folder, 'accounts.json'), { fresh: () => [], read: rowsOf })
  }

  /** Where a file went that could not be read. */
  get movedAside(): string | undefined {
    return this.#file.movedAside
  }

  /** The key of who is signed in. */
  whose(): string | undefined {
    return ownerOf(this.#account)
  }

  owner(): string {
    const owner = this.whose()
    if (!owner) throw new Error('请先登录岚音口播账号')
    return owner
  }

  /** The accounts of who is signed in, with those whose first login isn't done. */
  rows(): StoredAccount[] {
    const owner = this.whose()
    return owner ? this.#file.value.filter(row => row.owner === owner && isPlatform(row.platform)) : []
  }

  has(id: string): boolean {
    return this.rows().some(row => row.id === id)
  }

  row(id: string): StoredAccount {
    return this.#find(this.#file.value, id)
  }

  #find(rows: StoredAccount[], id: string): StoredAccount {
    const owner = this.owner()
    const row = rows.find(one => one.id === id && one.owner === owner)
    if (!row) throw new Error('平台账号不存在或不属于当前岚音口播账号')
    return row
  }

  /** The row, of a platform that is still served. */
  enabled(id: string): StoredAccount {
    const row = this.row(id)
    if (!isPlatform(row.platform)) throw new Error(CLOSED)
    return row
  }

  list(): StoredAccount[] {
    return this.rows().filter(({ pending }) => !pending)
  }

  pendingLogins(): PendingPlatformLogin[] {
    const waiting = '扫码尚未完成，请返回扫码窗口继续'
    return this.rows()
      .filter(({ pending }) => pending)
      .map(({ id, platform, loginStatus, loginMessage }) => {
        const said = loginMessage && loginMessage !== '检测未完成，已保留最近状态'
        return { id, platform, status: loginStatus, message: said ? loginMessage : waiting }
      })
  }

  /** Without what only the back end may know. */
  view(row: StoredAccount): PlatformAccount {
    const { password_cipher: cipher, avatarSource: _, owner: __, ...seen } = row
    const { avatarUrl, avatar_url, avatarPath, avatar_path, ...view } = seen as Record<string, unknown>
    const isOld = !!cipher && isLegacyCipher(Buffer.from(cipher, 'base64'))
    const password = { hasPassword: !!cipher && !isOld, passwordNeedsReentry: isOld }
    return { ...view, ...password } as unknown as PlatformAccount
  }

  save(input: AccountInput): StoredAccount {
    const { platform, alias, username, password } = input
    const owner = this.owner()
    if (!isPlatform(platform)) throw new Error(CLOSED)
    if (!isText(alias, 40) || !isText(username, 120)) throw new Error('请选择平台，别名最多 40 字')
    if (!isText(password, 500)) throw new Error('账号密码无效')
    const known = input.id === undefined ? undefined : this.row(input.id)
    if (known && known.platform !== platform) throw new Error('已保存账号不能更换平台')
    if (!known && this.list().length >= MOST) throw new Error(`最多管理 ${MOST} 个平台账号`)
    const cipher = input.clearPassword ? '' : password ? this.#encrypt(password) : (known?.password_cipher ?? '')
    const now = Date.now()
    const row: StoredAccount = {
      loginMessage: '',
      platformName: '',
      loginStatus: 'not_logged_in',
      createdAt: now,
      ...known,
      id: known?.id ?? randomUUID(),
      owner,
      platform,
      alias: (alias ?? known?.alias ?? '').trim(),
      username: (username ?? known?.username ?? '').trim(),
      name: '',
      password_cipher: cipher,
      updatedAt: now,
    }
    row.name = nameOf(row)
    this.#file.change(rows => {
      const at = rows.findIndex(({ id }) => id === row.id)
      if (at >= 0) rows.splice(at, 1)
      rows.push(row)
    })
    return row
  }

  #encrypt(password: string): string {
    if (!this.#storage.isEncryptionAvailable()) throw new Error('系统安全存储不可用，暂时不能保存密码')
    return this.#storage.encryptString(password).toString('base64')
  }

  /** The account that a login of this platform fills: the one whose login was given up before, or a new one. */
  createPending(platform: PlatformId): string {
    const left = this.rows().find(row => row.pending && row.platform === platform)
    const { id } = left ?? this.save({ platform })
    this.#change(id, row => {
      row.pending = true
      const { revision } = platforms[platform].login
      if (revision) row.loginSessionRevision ??= revision
    })
    return id
  }

  updateSession(id: string, values: SessionValues): void {
    this.#change(id, row => {
      for (const [key, value] of Object.entries(values)) if (value !== undefined) Object.assign(row, { [key]: value })
      row.name = nameOf(row)
    })
  }

  savePublishDefaults(id: string, input: AccountPublishDefaults): StoredAccount {
    const checked = checkedAccountPublishDefaults(this.row(id).platform, input)
    this.putPublishDefaults([[id, checked]])
    return this.row(id)
  }

  /** All of them or none. */
  putPublishDefaults(settings: [id: string, defaults: AccountPublishDefaults][]): void {
    const publishDefaultsUpdatedAt = Date.now()
    this.#file.change(rows => {
      for (const [id, publishDefaults] of settings)
        Object.assign(this.#find(rows, id), {
          publishDefaults: structuredClone(publishDefaults),
          publishDefaultsUpdatedAt,
        })
    })
  }

  /** Some platforms are told that publications are made by AI, unless the user says otherwise: once for each account. */
  declareAi(): void {
    const missing = this.rows().filter(row => declaresAi(row.platform) && !row.vocaretAiDefaultVersion)
    if (!missing.length) return
    this.#file.change(rows => {
      for (const { id } of missing) {
        const row = this.#find(rows, id)
        const { declaration } = row.publishDefaults ?? {}
        if (!declaration) row.publishDefaults = { ...row.publishDefaults, declaration: 'ai' }
        row.vocaretAiDefaultVersion = 1
      }
    })
  }

  /** The saved login, in clear text, for the platform's own page. */
  credentials(id: string): { username: string; password: string } {
    const { username, password_cipher: cipher } = this.row(id)
    try {
      return { username, password: cipher && this.#storage.decryptString(Buffer.from(cipher, 'base64')) }
    } catch (cause) {
      if (!LOST.includes((cause as { code?: string }).code!)) throw cause
      const message = '密码保存方式已更新，请重新输入此平台账号密码；浏览器登录状态保留'
      throw Object.assign(new Error(message, { cause }), { code: 'LEGACY_CREDENTIAL' })
    }
  }

  remove(id: string): void {
    this.#file.change(rows => rows.splice(rows.indexOf(this.#find(rows, id)), 1))
  }

  /** Names the browser profile that holds the account's login. */
  partition(id: string): string {
    const { owner, platform, loginSessionRevision } = this.row(id)
    const again = platforms[platform].login.revision && loginSessionRevision === 1 ? '-login-v1' : ''
    return `kesto-platform-${owner.slice(0, 20)}-${id}${again}`
  }

  #change(id: string, work: (row: StoredAccount) => void): void {
    this.#file.change(rows => work(this.#find(rows, id)))
  }
}

export const declaresAi = (platform: PlatformId): boolean => platformMetadata[platform].defaults.declaration === 'ai'

const isText = (value: unknown, longest: number) =>
  value === undefined || (typeof value === 'string' && value.length <= longest)

const nameOf = ({ alias, platformName, platform }: StoredAccount): string =>
  alias || platformName || `${platformMetadata[platform]?.fullName ?? platform}账号`

/** Also after a write that failed, when the rows are taken from the file once more. */
function rowsOf(stored: unknown): StoredAccount[] {
  if (!Array.isArray(stored)) throw new Error('no list of accounts')
  for (const row of stored) repair(row)
  return stored
}

const UNSURE = /暂未能确认登录状态|平台提示访问频繁|平台网络异常/

/** What the end of the application left half done, and what earlier versions wrote otherwise. */
export function repair(row: StoredAccount): void {
  const scanned = platforms[row.platform]?.login.scanned // it may be of a platform that is served no more
  if (scanned && !row.platformName && row.loginStatus !== 'logged_in') row.pending = true
  if (row.loginStatus === 'unknown' && row.checkedAt && row.loginMessage === '登录有效') row.loginStatus = 'logged_in'
  if (row.loginStatus === 'logging_in' || row.loginStatus === 'checking')
    row.loginStatus = row.previousLoginStatus || 'unknown'
  const tried = (row.lastCheckAttemptAt ?? 0) > (row.checkedAt ?? 0)
  if (row.loginStatus === 'logged_in' && tried && UNSURE.test(row.loginMessage))
    row.loginStatus = row.previousLoginStatus = 'unknown' satisfies LoginStatus
}
