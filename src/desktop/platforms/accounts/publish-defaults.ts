/*
 * Keeps one JSON file of publishing settings, by person and then by platform. `save` checks the
 * input and stores it under the current owner, `get` reads that person's part, and `sync` takes it
 * from `get` and writes it into the chosen accounts.
 */
import { join } from 'node:path'
import type { AccountPublishDefaults, GlobalPublishDefaults } from '../../../shared/publishing/account.ts'
import { checkedAccountPublishDefaults, isRecord } from '../../../shared/publishing/platform-settings.ts'
import { isPlatform, type PlatformId } from '../../../shared/publishing/platforms.ts'
import { JsonFile } from '../../base/json-file.ts'
import type { PlatformAccounts, StoredAccount } from './store.ts'

type ByOwner = Record<string, GlobalPublishDefaults>

const DAMAGED = '平台全局设置损坏，请保留配置文件'

/** What the user wants for all accounts of a platform. Publications read it only once it is copied into an account. */
export class PlatformPublishDefaults {
  readonly #file: JsonFile<ByOwner>
  readonly #accounts: PlatformAccounts

  constructor(folder: string, accounts: PlatformAccounts) {
    this.#accounts = accounts
    this.#file = new JsonFile<ByOwner>(join(folder, 'publish-defaults.json'), {
      fresh: () => ({}),
      damaged: DAMAGED,
      read(stored) {
        if (isRecord(stored)) return stored as ByOwner
        throw new Error(DAMAGED)
      },
    })
  }

  /** The settings of who is signed in. */
  get(): GlobalPublishDefaults {
    // A copy, so that a caller who changes the answer doesn't change what the file object holds.
    return structuredClone(this.#file.value[this.#accounts.whose() ?? ''] ?? {})
  }

  save(platform: PlatformId, input: AccountPublishDefaults): GlobalPublishDefaults {
    if (!isPlatform(platform)) throw new Error('发布平台无效')
    const checked = checkedAccountPublishDefaults(platform, input)
    const owner = this.#accounts.owner()
    this.#file.change(all => {
      // The person's other platforms stay, while the settings of this one are replaced as a whole.
      all[owner] = { ...all[owner], [platform]: structuredClone(checked) }
    })
    return this.get()
  }

  /** Copies them into accounts, into all or none. */
  sync(ids: string[]): StoredAccount[] {
    // Duplicates are refused: ['a', 'a'] has length 2 but makes a set of 1.
    const valid = Array.isArray(ids) && ids.every(id => typeof id === 'string') && new Set(ids).size === ids.length
    if (!valid || !ids.length || ids.length > 100) throw new Error('请选择需要同步的账号')
    const settings = this.get()
    const chosen = ids.map(id => this.#accounts.row(id))
    const missing = chosen.find(({ platform }) => !settings[platform])
    if (missing) throw new Error(`请先保存${missing.platform}的全局设置`)
    // The missing settings are looked for and each entry is checked before this one call writes,
    // so a refusal leaves the accounts as they were.
    this.#accounts.putPublishDefaults(
      chosen.map(({ id, platform }) => [id, checkedAccountPublishDefaults(platform, settings[platform]!)]),
    )
    return this.#accounts.list()
  }
}
