/** A call that the account server refused, with what its answer tells the user to do about it. */
export class AccountError extends Error {
  readonly status: number
  readonly code?: string
  readonly balance?: number
  readonly required?: number
  readonly unitPrice?: number
  readonly priceVersion?: number
  readonly retryAfter?: number // seconds

  constructor(status: number, body: ErrorBody = {}) {
    const short = body.code === 'INSUFFICIENT_BALANCE' && '积分不足，请充值后继续'
    super(readable(body.message) ? body.message : short || '账号服务暂不可用，请稍后重试')
    this.status = status
    this.code = body.code
    this.balance = body.balance
    this.required = body.required
    this.unitPrice = body.unit_price
    this.priceVersion = body.price_version
    if (Number.isSafeInteger(body.retry_after)) this.retryAfter = Math.min(900, Math.max(1, body.retry_after!))
  }
}

export interface ErrorBody {
  message?: string
  code?: string
  balance?: number
  required?: number
  unit_price?: number
  price_version?: number
  retry_after?: number
}

/** A proxy's error page is no message for the user. */
const readable = (message: unknown): message is string => typeof message === 'string' && !/[<>]/.test(message)
