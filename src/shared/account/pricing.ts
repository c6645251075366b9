import { type BillingCapability, paidWork } from './billing.ts'

// What an operation will cost, computed alike in the back end and in the page. The account server charges the same.

/** One price, as the account server publishes it: so many credits for so many units. */
export interface PriceRule {
  capability?: BillingCapability
  name?: string
  credits?: number | string | null
  quantity?: number | string | null
  unit?: 'SECOND' | 'CHARACTER' | 'IMAGE' | 'CALL'
  rounding_step?: number | null
  version?: number
  configured?: boolean
  included?: boolean
}

export interface PriceCatalog {
  version?: number
  rules?: PriceRule[]
}

const MICRO = 1_000_000

function whole(value: number | string | null | undefined, least: number): bigint | undefined {
  const number = value === null || value === '' ? Number.NaN : Number(value)
  return Number.isSafeInteger(number) && number >= least ? BigInt(number) : undefined
}

/** The credits of so many units, rounded up once to the rule's step; nothing when the rule can't tell. */
export function quote(rule: PriceRule | null | undefined, units: number | null = 1): number | null {
  if (!rule) return null
  const credits = whole(rule.credits, 0)
  const quantity = whole(rule.quantity, 1)
  const isTalk = !!rule.capability && !!paidWork[rule.capability]?.resolution
  const step = whole(rule.rounding_step ?? (isTalk ? 1 : 5), 1)
  const micro = Math.round(Number(units) * MICRO)
  if (credits === undefined || !quantity || !step || !Number.isFinite(micro) || Number(units) < 0) return null
  const price = BigInt(micro) * credits
  const perStep = BigInt(MICRO) * quantity * step
  return Number(((price + perStep - 1n) / perStep) * step)
}

/** The price of an operation by the first configured rule of its capability. */
export function estimate(
  catalog: PriceCatalog | null | undefined,
  capability: BillingCapability,
  units: number | null = 1,
): number | null {
  return quote(
    catalog?.rules?.find(rule => rule.capability === capability && rule.configured !== false),
    units,
  )
}

/** The price of an operation as it will run: work on this machine costs what the same work costs in the cloud. */
export const operationEstimate = (
  catalog: PriceCatalog | null | undefined,
  capability: BillingCapability,
  units: number | null = 1,
  _routing?: unknown,
): number | null => estimate(catalog, capability, units)

/** The characters of a speech text that a price by the character counts: all but white space. */
export const speechCharacters = (text: string | null | undefined): number => [...(text ?? '').replace(/\s/g, '')].length
