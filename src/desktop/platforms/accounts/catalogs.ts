import { join } from 'node:path'
import type { BilibiliCatalog, BilibiliChoice } from '../../../shared/publishing/account.ts'
import { isRecord } from '../../../shared/publishing/platform-settings.ts'
import { NO_STATEMENT } from '../../../shared/publishing/settings.ts'
import { JsonFile } from '../../base/json-file.ts'
import type { PlatformSettings } from '../engine/settings.ts'
import { platforms } from '../platforms.ts'
import type { PlatformAccounts, StoredAccount } from './store.ts'
import type { AccountWindows } from './windows.ts'

interface StoredCatalog extends BilibiliCatalog {
  /** Whom the platform has told it. */
  uid: string
  updatedAt: number
}
interface Stored {
  version: 1
  accounts: Record<string, StoredCatalog>
}

/** The account's browser may have to start first. */
const LIMIT = 30_000
const UNBOUND = '请先扫码绑定B站账号'
const NONE: BilibiliCatalog = { partitions: [], statements: [], permissions: {} }
const fresh = (): Stored => ({ version: 1, accounts: {} })

/** What a platform lets each account choose from, as it last said so. A list that can't be had leaves the one before. */
export class Catalogs {
  readonly #file: JsonFile<Stored>
  readonly #accounts: PlatformAccounts
  readonly #windows: AccountWindows
  readonly #settings: PlatformSettings
  readonly #asking = new Map<string, Promise<void>>()

  constructor(folder: string, accounts: PlatformAccounts, windows: AccountWindows, settings: PlatformSettings) {
    this.#accounts = accounts
    this.#windows = windows
    this.#settings = settings
    this.#file = new JsonFile<Stored>(join(folder, 'bilibili-partitions.json'), {
      fresh,
      read: stored =>
        isRecord(stored) && stored.version === 1 && isRecord(stored.accounts) ? (stored as unknown as Stored) : fresh(),
    })
  }

  #key(id: string): string {
    return `${this.#accounts.owner()}\0${id}`
  }

  #rows(): StoredAccount[] {
    return this.#accounts.list().filter(({ platform }) => platforms[platform].catalog)
  }

  /** Nothing for an account that was never told, or belongs to another person there by now. */
  of(id: string): BilibiliCatalog | undefined {
    const known = this.#file.value.accounts[this.#key(id)]
    return known?.uid === this.#accounts.row(id).platformUserId ? known : undefined
  }

  /** Asks the platform; once for all who ask at the same time. */
  refresh(id: string): Promise<void> {
    const key = this.#key(id)
    const asking = this.#asking.get(key) ?? this.#ask(id, key).finally(() => this.#asking.delete(key))
    this.#asking.set(key, asking)
    return asking
  }

  async #ask(id: string, key: string): Promise<void> {
    const { platform, platformUserId: uid, loginStatus } = this.#accounts.row(id)
    const { catalog } = platforms[platform]
    if (!catalog || !uid || loginStatus !== 'logged_in') throw new Error(UNBOUND)
    const signal = AbortSignal.timeout(LIMIT)
    const found = await catalog(this.#settings, url => this.#windows.request(id, url, { signal }))
    const isSame = this.#accounts.has(id) && this.#key(id) === key && this.#accounts.row(id).platformUserId === uid
    if (!isSame) throw new Error('B站账号已变化，分区列表未保存')
    this.#file.change(({ accounts }) => {
      accounts[key] = { uid, ...found, updatedAt: Date.now() }
    })
  }

  /** Of one account, or of all that are logged in. */
  async refreshAll(id?: string): Promise<void> {
    const rows = this.#rows().filter(one => one.loginStatus === 'logged_in' && one.platformUserId)
    const wanted = id ? rows.filter(one => one.id === id) : rows
    if (!wanted.length) throw new Error(UNBOUND)
    for (const one of wanted) await this.refresh(one.id)
  }

  /** Fails for a choice that the account isn't known to have. */
  assertOffered(id: string, { partitionId, creationStatementId }: Record<string, unknown>): void {
    if (!platforms[this.#accounts.row(id).platform].catalog) return
    const { partitions, statements } = this.of(id) ?? NONE
    const has = (list: BilibiliChoice[], wanted: unknown) => list.some(one => one.id === String(wanted))
    if (partitionId && !has(partitions, partitionId)) throw new Error('请刷新当前B站账号的分区目录')
    if (creationStatementId && creationStatementId !== NO_STATEMENT && !has(statements, creationStatementId))
      throw new Error('请刷新当前B站账号的创作声明目录')
  }

  /** As the screens know them; the lists of the first account that has any stand for all where nobody is named. */
  snapshot() {
    const catalogs = Object.fromEntries(this.#rows().map(({ id }) => [id, this.of(id) ?? NONE]))
    const first = (list: 'partitions' | 'statements') =>
      Object.values(catalogs).find(one => one[list].length)?.[list] ?? []
    return {
      bilibiliPartitions: first('partitions'),
      bilibiliCreationStatements: first('statements'),
      bilibiliCatalogs: catalogs,
    }
  }
}
