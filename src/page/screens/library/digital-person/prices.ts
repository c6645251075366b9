/*
 * Turns the price rules of the current offer into credits and compares them with the balance. A
 * missing offer, tier or rule gives null, which `isAffordable` refuses and `creditWords` words as
 * still being read.
 */
import { type PriceRule, quote } from '../../../../shared/account/pricing.ts'
import type { AvatarCapabilities } from '../../../../shared/narration/talk-capabilities.ts'
import { shell } from '../../../state/shell-state.ts'
import type { AvatarDraft } from '../../../state/types.ts'

// What each step of a digital person costs, by what the service offers now; null while that is not known.

type Offer = AvatarCapabilities | undefined
type Film = Pick<AvatarDraft, 'resolution' | 'duration'>

/**
 * The step of 5 is spread last, so it overrides any rounding step in the rule. Videos pass their
 * seconds as units.
 */
const priced = (rule: PriceRule | undefined, units = 1) => (rule ? quote({ ...rule, rounding_step: 5 }, units) : null)

export const tierOf = (offer: Offer, { resolution }: Pick<Film, 'resolution'>) =>
  offer?.video?.resolutions?.find(({ id }) => id === resolution)

export const pictureCredits = (offer: Offer) => priced(offer?.imagePrice)
export const suggestionCredits = (offer: Offer) => priced(offer?.suggestionPrice)
export const videoCredits = (offer: Offer, film: Film) => priced(tierOf(offer, film)?.price, film.duration)

/**
 * The video as a whole must be offered explicitly, but a tier is ruled out only by `available:
 * false`; one that the offer doesn't list passes.
 */
export const videoIsOffered = (offer: Offer, film: Film): boolean =>
  offer?.video?.available === true && tierOf(offer, film)?.available !== false

export function isAffordable(credits: number | null): boolean {
  const { balance } = shell.data.account
  return credits !== null && balance !== null && balance >= credits
}

/**
 * Zero is a known price and reads 免费, 15 reads 15积分.
 */
export const creditWords = (credits: number | null): string =>
  credits === null ? '费用读取中' : credits ? `${credits}积分` : '免费'
