import type { PublishingPricing } from '../../../shared/account/account.ts'
import type { DeliveryView } from '../../../shared/publishing/delivery.ts'

// What a publication costs. An unknown price is never shown as none.

/** The price that the user has seen; the account server refuses when it has changed since. */
export interface Quote {
  unitPrice: number
  priceVersion: number
}

const isWhole = (value: unknown, least: number, most = Number.MAX_SAFE_INTEGER): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most

export function quoteOf({ configured, unitPrice, priceVersion, unit }: Partial<PublishingPricing>): Quote | undefined {
  const isKnown = configured === true && unit === 'platform_account_video'
  if (!isKnown || !isWhole(unitPrice, 0, 1_000_000) || !isWhole(priceVersion, 1)) return undefined
  return { unitPrice, priceVersion }
}

export function feeMessage(quote: Quote | undefined, tasks: number): string {
  if (!quote) return '发布价格尚未确认，请返回账号页自动同步后重试；不代表免费。'
  const { unitPrice } = quote
  return `预计 ${tasks * unitPrice} 积分（${tasks} 条任务 × ${unitPrice} 积分，每个平台账号分别计费）。开始时预占积分，发布成功后结算；上传后先检查在视频、封面及文案全部就绪时结算，后续发布不重复扣费。尚未达到结算条件且确认未发布时释放预占。`
}

/** What the user has prepared earlier costs nothing more. */
export const reviewedFeeMessage = ({ billing }: DeliveryView): string =>
  billing?.version === 1
    ? '本任务沿用原计费记录，不新增发布费用；检查就绪已计费的任务确认发布不重复扣费。'
    : '历史任务不追溯收取本次新增发布费用。'
