import { html, type TemplateResult } from 'lit-html'
import { operationEstimate } from '../../../shared/account/pricing.ts'
import { shell } from '../../state/shell-state.ts'

/** What a look at so many seconds of a presenter's video costs; null while that is not known. */
export const understandingCredits = (seconds: number): number | null =>
  operationEstimate(shell.data.account.creationPricing, 'VIDEO_UNDERSTAND', seconds)

/** The same after the words of a button. */
export const understandingCost = (seconds: number): TemplateResult =>
  html`<span class="cost">· 预计${understandingCredits(seconds) ?? '待确认'}积分</span>`
