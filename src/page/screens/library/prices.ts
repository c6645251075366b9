import { html, type TemplateResult } from 'lit-html'
import { operationEstimate } from '../../../shared/account/pricing.ts'
import { confirmedAccount } from '../../host/account.ts'
import { shell } from '../../state/shell-state.ts'
import type { Asset } from '../../state/types.ts'

/** What a look at so many seconds of a presenter's video costs; null while that is not known. */
export const understandingCredits = (seconds: number): number | null =>
  operationEstimate(shell.data.account.creationPricing, 'VIDEO_UNDERSTAND', seconds)

/** Stands after the words of a button. */
const cost = (credits: number | null) => html`<span class="cost">· 预计${credits ?? '待确认'}积分</span>`

export const understandingCost = (seconds: number): TemplateResult => cost(understandingCredits(seconds))

/**
 * The pictures or seconds that are paid for at one press: an import of which nothing has been understood yet is paid for as it
 * was ordered, with what the user has removed since.
 */
function unitsAskedWith({ kind, duration = 0, billingId, billingPayload }: Asset): number {
  const isBegun = shell.data.assets.some(one => one.billingId === billingId && one.analysisStatus === 'success')
  const ordered = isBegun ? [] : Object.values(billingPayload?.assetUnits ?? {})
  return ordered.length ? ordered.reduce((sum, units) => sum + units) : kind === '图片' ? 1 : duration
}

/** What it costs to have a picture or a video of a project understood. */
export function materialCredits(material: Asset): number | null {
  const units = unitsAskedWith(material)
  return material.kind === '图片'
    ? operationEstimate(shell.data.account.creationPricing, 'IMAGE_UNDERSTAND', units)
    : understandingCredits(units)
}

export const materialCost = (material: Asset): TemplateResult => cost(materialCredits(material))

/** The last look before something is paid: the user pays what the button said, or nothing. */
export async function assertPrice(credits: () => number | null, read: () => Promise<unknown> = confirmedAccount) {
  const shown = credits()
  await read()
  const now = credits()
  if (now !== shown)
    throw new Error(now === null ? '费用尚未确认，请稍后重试' : `本次费用已更新为${now}积分，请确认后重新点击`)
}
