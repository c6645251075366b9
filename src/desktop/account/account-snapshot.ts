import type { AccountSnapshot, AccountSummary } from '../../shared/account/account.ts'
import type { PriceCatalog } from '../../shared/account/pricing.ts'
import type { Account } from './account.ts'

type Shown = Pick<
  Account,
  'server' | 'token' | 'user' | 'revision' | 'balance' | 'prices' | 'access' | 'lastSynced' | 'locked'
>

/** What the page may know of the account: never its token. */
export function accountSnapshot(account: Shown): AccountSnapshot {
  const { access, prices, locked } = account
  const publishing = access?.publishing_pricing
  return {
    server: account.server,
    loggedIn: account.token !== '',
    user: account.user,
    sessionRevision: account.revision,
    balance: account.balance,
    pricing: prices?.rules ?? [],
    creationPricing: prices,
    avatarVideoPrices: access?.avatar_video_prices ?? [],
    publishingPricing: publishing
      ? {
          configured: publishing.configured === true,
          unitPrice: publishing.unit_price,
          priceVersion: publishing.price_version,
          unit: publishing.unit,
        }
      : { configured: false },
    access: { ...access },
    ledger: [],
    calls: [],
    lastSynced: account.lastSynced,
    credentialStorage: { locked, reauthenticationRequired: locked },
    musicCapabilities: { max_duration: 120, durations: [30, 60, 90, 120] },
    musicPricing: access?.music_pricing,
    capabilities: {
      copy: true,
      vision: true,
      select: true,
      tts: true,
      asr: true,
      music: access?.music_available === true,
    },
  }
}

const TIERS = { TALK_720: '768P', TALK_1080: '768P', TALK_2K: '2K', TALK_4K: '2K' } as const

/** Puts the account's own prices of standard talk in place of the catalogue's, when it has any. */
export function withStandardTalkPrices(catalog: PriceCatalog, access: AccountSummary): PriceCatalog {
  const own = access?.cloud_standard_prices
  if (!own?.length || !catalog.rules) return catalog
  const rules = catalog.rules.map(rule => {
    if (!rule.capability || !(rule.capability in TIERS)) return rule
    const price = own.find(row => row.resolution === TIERS[rule.capability as keyof typeof TIERS])
    if (!price) return { ...rule, configured: false }
    const { credits, version } = price
    return { ...rule, credits, quantity: 1, unit: 'SECOND' as const, rounding_step: 5, version, configured: true }
  })
  return { ...catalog, rules }
}
