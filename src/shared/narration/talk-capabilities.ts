import type { PriceRule } from '../account/pricing.ts'
import type { RoutingSnapshot } from '../tasks/routing.ts'
import type { TalkResolution } from './talk-format.ts'
import type { HighTalkResolution, TalkQuality } from './talk-quality-plan.ts'

/** Which talking-head videos can be made now, as the page offers them. */
export interface TalkCapabilities extends StandardTalkCapability {
  routes: RoutingSnapshot['capabilityRoutes']
  qualities: TalkQualities & {
    cloud_standard: boolean // standard quality is made in the cloud for this account
    hardware_supported: boolean
    resources_ready: boolean
    hardware_state: 'checking' | 'supported' | 'unsupported' | 'error'
    allowed: TalkQuality[]
  }
}

export interface StandardTalkCapability {
  ready: boolean
  resolutions: TalkResolution[]
}

export interface TalkQualities {
  standard: { available: boolean; resolutions: TalkResolution[] }
  high: {
    available: boolean
    resolutions: HighTalkResolution[]
    reason?: string
    configVersion?: number
    prices?: AvatarTier[]
  }
}

/** A resolution of the digital-person service and what it costs. */
export interface AvatarTier {
  id: string // "768P" or "2K"
  available: boolean
  price?: { credits: number; quantity?: number; version: number }
}

/** What the digital-person service offers, and at which prices. */
export interface AvatarCapabilities {
  config_version?: number
  video?: AvatarVideoOffer
  imagePrice?: PriceRule // of a person's picture
  suggestionPrice?: PriceRule // of suggested settings
}

export interface AvatarVideoOffer {
  audio_driven?: boolean
  available?: boolean
  config_version?: number
  resolutions?: AvatarTier[]
}
