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
