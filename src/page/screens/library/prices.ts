import { html, type TemplateResult } from 'lit-html'
import { operationEstimate } from '../../../shared/account/pricing.ts'
import { shell } from '../../state/shell-state.ts'
import type { Asset } from '../../state/types.ts'

/** What a look at so many seconds of a presenter's video costs; null while that is not known. */
export const understandingCredits = (seconds: number): number | null =>
  operationEstimate(shell.data.account.creationPricing, 'VIDEO_UNDERSTAND', seconds)

/** Stands after the words of a button. */
const cost = (credits: number | null) => html`<span class="cost">· 预计${credits ?? '待确认'}积分</span>`

export const understandingCost = (seconds: number): TemplateResult => cost(understandingCredits(seconds))

/** What it costs to have a picture or a video of a project understood. */
export const materialCost = ({ kind, duration = 0 }: Pick<Asset, 'kind' | 'duration'>): TemplateResult =>
  kind === '图片'
    ? cost(operationEstimate(shell.data.account.creationPricing, 'IMAGE_UNDERSTAND', 1))
    : understandingCost(duration)
