/*
 * Holds the accounts and the publishing defaults, loads them from the store and writes them back.
 * The array belongs to the host and is shared with it, so loading, changing and taking back all
 * happen inside that same array. Changes are made within commit, which stores them or restores
 * what was there before. Platform and login status are derived from the name and the connected
 * flag when the list is loaded.
 */
import { html } from 'lit-html'
import { type PlatformId, platformIds, platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { SettingValue } from '../../../shared/publishing/settings.ts'
import type { Dialog, Markup } from '../kit.ts'
import { catchUp, read, refill, write } from '../store.ts'

// The accounts of the demonstration, as they are stored, and how they and their platforms are shown.

const ACCOUNTS_KEY = 'vocaret.platform-ui.0.2.3'

export const PLATFORMS = platformIds.map(id => ({
  id,
  name: platformMetadata[id].fullName,
  logo: `assets/platform-logos/${id}.${['kuaishou', 'bilibili'].includes(id) ? 'svg' : 'png'}`,
}))
/**
 * Looks up by full name; an unknown one counts as douyin.
 */
export const platformOf = (name: string): PlatformId =>
  PLATFORMS.find(platform => platform.name === name)?.id ?? 'douyin'
export const platformRow = (id: string) => PLATFORMS.find(platform => platform.id === id) ?? PLATFORMS[0]!
/** Tabs are short of room. */
export const tabName = (id: PlatformId) => platformMetadata[id].name
export const logoOf = (id: PlatformId) => html`<img class="platform" src=${platformRow(id).logo} alt="">`

export type WorkbenchPublishDefaults = Record<string, SettingValue>

export interface WorkbenchAccount {
  id: string
  /** The platform's. */
  name: string
  platform?: PlatformId
  alias: string
  connected: boolean
  loginStatus?: 'logged_in' | 'not_logged_in' | 'checking' | 'logging_in'
  checkedAt?: number
  publishDefaults?: WorkbenchPublishDefaults
  publishDefaultsUpdatedAt?: number
}

/**
 * One account per platform, with the first two connected, so both states can be seen.
 */
export const firstAccounts = (): WorkbenchAccount[] =>
  PLATFORMS.map(({ name }, at) => ({ id: `demo-${at}`, name, alias: `花间日常 · ${name}`, connected: at < 2 }))

export interface PlatformUIHost {
  accounts: WorkbenchAccount[]
  render(): void
  notify(message: string): void
  dialog(title: string, content?: Markup, actions?: Markup): Dialog
}

export type GlobalDefaults = Partial<Record<PlatformId, WorkbenchPublishDefaults>>

interface Stored {
  accounts: WorkbenchAccount[]
  globalDefaults?: GlobalDefaults
}

/**
 * One account with an unknown platform name, or without a string id or alias, makes the whole
 * stored value invalid. The optional chaining lets a null entry fail the test instead of throwing.
 */
const isStored = ({ accounts }: Partial<Stored>) =>
  Array.isArray(accounts) &&
  accounts.every(
    account =>
      typeof account?.id === 'string' &&
      typeof account.alias === 'string' &&
      PLATFORMS.some(({ name }) => name === account.name),
  )

/** The accounts with their defaults. The list is the page's own and is only ever changed in place. */
export class AccountList {
  readonly accounts: WorkbenchAccount[]
  readonly host: PlatformUIHost
  defaults: GlobalDefaults = {}

  constructor(host: PlatformUIHost) {
    this.host = host
    this.accounts = host.accounts
    const stored = read<Stored>(ACCOUNTS_KEY, isStored)
    if (stored) {
      // Spliced, not assigned, because the host holds the same array.
      this.accounts.splice(0, this.accounts.length, ...stored.accounts)
      this.defaults = stored.globalDefaults ?? {}
    }
    for (const account of this.accounts) {
      account.platform = platformOf(account.name)
      account.loginStatus = loginStatus(account)
    }
    this.commit(() => {}) // what the next change is compared with
  }

  /** Changes and stores; what can't be stored is taken back, with every account the object that it was. */
  commit(change: () => void): boolean {
    // Precedes the copies below, so a failed write goes back to the state with the other tabs'
    // changes in it.
    catchUp<Stored>(ACCOUNTS_KEY, { accounts: this.accounts, globalDefaults: this.defaults }, isStored)
    // Pairs the object itself with a copy of its content; an open dialog may still hold that
    // object.
    const before = this.accounts.map(account => [account, structuredClone(account)] as const)
    const defaults = structuredClone(this.defaults)
    change()
    // The stored status comes from connected, so a passing one such as checking isn't written,
    // while the accounts in memory keep theirs.
    const accounts = this.accounts.map(account => ({ ...account, loginStatus: loginStatus(account) }))
    if (write(ACCOUNTS_KEY, { accounts, globalDefaults: this.defaults })) return true
    this.host.notify('保存失败：浏览器存储不可用，请重试')
    this.accounts.splice(0, this.accounts.length, ...before.map(([account, content]) => refill(account, content)))
    this.defaults = defaults
    return false
  }
}

export const loginStatus = ({ connected }: WorkbenchAccount) => (connected ? 'logged_in' : 'not_logged_in')

/**
 * Spreading splits by code points, so a leading emoji made of a surrogate pair isn't cut in half.
 * An empty alias shows 账.
 */
export const avatar = (alias: string) => html`<span class="avatar">${[...(alias || '账号')][0]}</span>`
