export const CREDIT_CODE = 'INSUFFICIENT_BALANCE'

type Credits = { balance?: number; required?: number }

/** The refusal of work that the balance doesn't cover; the page answers it with the way to recharge. */
export function insufficientCredits(credits: Credits): Error & Credits {
  const known = Object.entries(credits).filter(([, amount]) => Number.isSafeInteger(amount) && amount >= 0)
  const refusal = { code: CREDIT_CODE, status: 402, action: 'recharge', ...Object.fromEntries(known) }
  return Object.assign(new Error('积分不足，请充值后继续'), refusal)
}

export const isInsufficientCredits = (error: unknown): boolean =>
  (error as { code?: unknown } | null | undefined)?.code === CREDIT_CODE

// Holds a plan against the balance, by an account's own list of prices. No road of the application asks for that: the
// account server decides.

const CLONE = 'tts_clone'
const UNITS = ['CALL', 'CHAR', 'SECOND']

interface Rule {
  credits: number
  quantity: number
  unit: string
}

type ListedRule = Partial<Rule> & { capability?: string; configured?: boolean }

export interface PricedAccount {
  balance?: number | null
  billingMode?: string
  pricing?: readonly ListedRule[]
  voiceClonePricing?: ListedRule
}

const isWhole = (value: unknown, least: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least

const safe = (amount: number): number => (Number.isSafeInteger(amount) ? amount : Number.MAX_SAFE_INTEGER)

/** The price of a capability, when the account has a usable one. */
export function ruleFor(account: PricedAccount, capability: string): Rule | null {
  const { billingMode, pricing = [], voiceClonePricing } = account
  if (billingMode !== 'MODEL_PRICING') return null
  const isClone = capability === CLONE
  const listed = pricing.find(rule => rule.capability === capability)
  const rule = (isClone && voiceClonePricing) || listed
  const isUsable = rule?.configured === true && isWhole(rule.credits, 0) && isWhole(rule.quantity, 1)
  return isUsable && (isClone ? ['CHAR'] : UNITS).includes(rule.unit ?? '') ? (rule as Rule) : null
}

/** The least that a step costs: what has no price yet costs something. */
export function minimumCharge(account: PricedAccount, capability: string, units = 1): number {
  const rule = ruleFor(account, capability)
  if (!rule) return capability === CLONE ? 0 : 1
  const amount = rule.unit !== 'CALL' && Number.isFinite(units) && units > 0 ? units : 1
  return safe(Math.ceil(amount / rule.quantity) * rule.credits)
}

interface Planned {
  /** Of each capability. */
  units?: Record<string, number>
  /** How often all of it is done. */
  count?: number
}

/** Fails when the balance can't cover what is planned. */
export function assertCreditBalance(
  account: PricedAccount,
  capabilities: readonly string[] = ['copy'],
  { units = {}, count = 1 }: Planned = {},
): { balance: number; minimumRequired: number } {
  const { balance } = account
  if (!isWhole(balance, 0))
    throw Object.assign(new Error('暂时无法确认积分，请稍后重试'), { code: 'BALANCE_UNAVAILABLE' })
  const once = [...new Set(capabilities)].reduce((sum, one) => sum + minimumCharge(account, one, units[one]), 0)
  const required = safe(once * (isWhole(count, 1) ? count : 1))
  if (balance < required) throw insufficientCredits({ balance, required })
  return { balance, minimumRequired: required }
}

/** Was work refused for want of credits before anybody took it? Only the server's own word counts. */
export const trustedCreditRejection = (error: unknown): boolean =>
  isInsufficientCredits(error) && (error as { confirmedNotAccepted?: unknown }).confirmedNotAccepted === true
