import type { PriceCatalog, PriceRule } from './pricing.ts'

// The signed-in account, as the account server tells it and as the page sees it.

export interface AccountUser {
  id: string
  username?: string
  email?: string
  nickname?: string
}

/** What the account server says of this user's access and special prices. */
export interface AccountSummary {
  edition?: string
  avatar_video_prices?: { resolution: string; credits: number }[]
  music_pricing?: PriceRule
  music_available?: boolean
  publishing_pricing?: { configured?: boolean; unit_price?: number; price_version?: number; unit?: string }
  /** Prices by the second of standard talk that replace those of the catalogue. */
  cloud_standard_prices?: { resolution: '768P' | '2K'; credits: number; version: number }[]
}

export interface PublishingPricing {
  configured: boolean
  unitPrice?: number
  priceVersion?: number
  unit?: string
}

export interface AccountSnapshot {
  server: string
  loggedIn: boolean
  user: AccountUser | null
  sessionRevision: number
  balance: number | null
  pricing: PriceRule[]
  creationPricing?: PriceCatalog
  avatarVideoPrices: { resolution: string; credits: number }[]
  publishingPricing: PublishingPricing
  access: AccountSummary
  ledger: never[]
  calls: never[]
  lastSynced?: number
  credentialStorage: { locked: boolean; reauthenticationRequired: boolean }
  musicCapabilities: { max_duration: number; durations: number[] }
  musicPricing?: PriceRule
  capabilities: Record<'copy' | 'vision' | 'select' | 'tts' | 'asr' | 'music', boolean>
}

/** The account server runs on this machine: it plays the real one, and nothing costs money. */
export const isDemonstration = (server: string): boolean =>
  /^https?:\/\/(127\.0\.0\.1|localhost|\[::1\])(:|\/|$)/.test(server)

export type PaymentChannel = 'wechat' | 'alipay'

export interface RechargePack {
  id: string
  amount_cents: number
  credits: number
  base_credits?: number
  bonus_credits?: number
}

export interface PaymentChannelConfig {
  enabled?: boolean
  packs: RechargePack[]
}

export interface RechargeOrder {
  id: string
  status: 'PENDING' | 'PAID' | 'CLOSED' | 'EXPIRED' | 'FAILED'
  amount_cents: number
  credits: number
  expires_at?: number
  qr_image?: string
  qr_error_correction?: string
  checkout_url?: string
  embedded_checkout_url?: string
  message?: string
}
