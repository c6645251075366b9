import { html, nothing } from 'lit-html'
import { type BillingCapability, talkCapability } from '../../../shared/account/billing.ts'
import { operationEstimate, quote, speechCharacters } from '../../../shared/account/pricing.ts'
import { MAX_DURATION } from '../../../shared/narration/talk-cuts.ts'
import type { Operation } from '../../../shared/tasks/task.ts'
import { motionIsGenerated } from '../../../shared/video/generated-motion.ts'
import { createDefaultVisualElements } from '../../../shared/video/visual-elements.ts'
import { confirmedAccount } from '../../host/account.ts'
import { host } from '../../host/bridge.ts'
import { shell } from '../../state/shell-state.ts'
import type { CreatorDraft } from '../../state/types.ts'
import { highQualityRule, highTalkCredits, highTalkPlanReady } from './content/quality.ts'
import { draft } from './draft.ts'
import { chargeIsOpen, narrationIsPaid, talkIsPaid, timingIsPaid } from './making/known-work.ts'
import type { Input } from './making/records.ts'
import { session } from './session.ts'
import { liveTasks } from './state.ts'
import { reusablePlan } from './style/packaging.ts'

// What the next step costs: it stands on the button that spends it, and is asked for again before anything is sent.

export type PaidAction = 'write' | 'voice' | 'main' | 'finish'

const catalog = () => shell.data.account.creationPricing

const price = (capability: BillingCapability, units: number | null) =>
  units === null ? null : operationEstimate(catalog(), capability, units)

type Script = Pick<CreatorDraft, 'script' | 'durationFactor'>
type Film = Partial<Pick<CreatorDraft, 'quality'>> & { resolution: string; duration: number }

/** How long a script will be spoken, at four characters a second. */
export const speechSeconds = ({ script, durationFactor }: Script) =>
  Math.min(MAX_DURATION, Math.max(1, (script.length / 4) * durationFactor))

const speechUnits = (choices: Script) => {
  const byCharacter = catalog()?.rules?.some(({ capability, unit }) => capability === 'SPEECH' && unit === 'CHARACTER')
  return byCharacter ? speechCharacters(choices.script) : speechSeconds(choices)
}

/** Subtitles are timed by ear, and graphics made for this narration are drawn by a model. */
function packagingCredits(seconds: number | null): number | null {
  const motion = motionIsGenerated(draft().visualElements) ? price('MOTION', seconds) : 0
  const hearing = timingIsPaid() ? 0 : price('ASR', seconds && speakingTime())
  return motion === null || hearing === null ? null : motion + hearing
}

const planIsHeld = () => !!reusablePlan(session().main?.id, session().planTaskId)

/** The credits of a step that could begin now; null while they can't be told. */
export function operationCredits(action: PaidAction): number | null {
  const { main, voiceURL, voiceDuration } = session()
  if (action === 'write') return price('SCRIPT', 1)
  if (action === 'voice') return narrationIsPaid() ? 0 : price('SPEECH', speechUnits(draft()))
  if (action === 'finish') return planIsHeld() ? 0 : packagingCredits(main?.duration || null)
  if (draft().quality === 'high') return highTalkCredits()
  if (talkIsPaid()) return 0
  return price(talkCapability(draft().resolution)!, (voiceURL && voiceDuration) || null)
}

export function affordable(action: PaidAction): boolean {
  const credits = operationCredits(action)
  const { balance } = shell.data.account
  if (!host.live) return true
  if (credits === null || balance === null) return false
  return balance >= credits || ((action === 'voice' || action === 'main') && chargeIsOpen(action))
}

const words = (credits: number | null) =>
  !host.live ? '' : credits === null ? '费用待确认' : credits ? `${credits}积分` : '不消耗积分'

/** A price after the words of a button. */
export const cost = (text: string) => (text ? html`<span class="cost">· ${text}</span>` : nothing)

/** What an amount of one capability costs, in words. */
export const fee = (capability: BillingCapability, units: number | null = 1) => words(price(capability, units))

/** Several amounts as one, when more may follow them. */
export function totalFrom(amounts: (number | null)[]): string {
  const credits = amounts.includes(null) ? null : amounts.reduce<number>((sum, one) => sum + one!, 0)
  return words(credits) + (host.live && credits ? '起' : '')
}

/** The credits of a call that is made again, since the answer to the last one was of no use. */
export function creditsAgain(
  operation: Operation,
  { text = '', durationFactor = 1, quality, resolution = '720p', speechId, mainId, generatedMotion }: Input = {},
): number | null {
  if (operation === 'write') return price('SCRIPT', 1)
  if (operation === 'speech') return price('SPEECH', speechUnits({ script: text, durationFactor }))
  const lengthOf = (made?: string) => liveTasks().find(({ id }) => id === made)?.media?.duration ?? null
  if (operation === 'talk') return quality === 'high' ? null : price(talkCapability(resolution)!, lengthOf(speechId))
  return generatedMotion ? price('MOTION', lengthOf(mainId)) : 0
}

/** The same, as it stands on a button. */
export const feeAgain = (operation: Operation, input?: Input) => cost(words(creditsAgain(operation, input)))

/** About what a whole video costs, from its subject on, when nothing has to be made twice. */
export function filmCredits({ quality, resolution, duration }: Film): number | null {
  const rule = highQualityRule(resolution)
  const parts = [
    price('SCRIPT', 1),
    price('SPEECH', speechUnits({ script: '字'.repeat(duration * 4), durationFactor: 1 })),
    quality === 'high'
      ? quote(rule && { ...rule, rounding_step: 5 }, duration)
      : price(talkCapability(resolution)!, duration),
    price('ASR', duration),
    motionIsGenerated(createDefaultVisualElements()) ? price('MOTION', duration) : 0,
  ]
  return parts.includes(null) ? null : parts.reduce<number>((sum, credits) => sum + credits!, 0)
}

/** What it costs to have a text spoken; without one, the open creation's. */
export const speechFee = (choices?: Script) =>
  choices ? fee('SPEECH', speechUnits(choices)) : words(operationCredits('voice'))

const speakingTime = () => (session().voiceURL && session().voiceDuration) || speechSeconds(draft())

export function talkFee(): string {
  const { quality, resolution } = draft()
  if (!draft().script.trim() && !session().voiceURL) return ''
  if (quality !== 'high') return talkIsPaid() ? words(0) : fee(talkCapability(resolution)!, speakingTime())
  if (host.live && highQualityRule() && !highTalkPlanReady()) return '费用待计算'
  const credits = highTalkCredits()
  return host.live && credits === 0 ? '0积分' : words(credits)
}

/** What the two qualities cost in their usual resolutions. */
export function qualityFees(): string {
  const rule = highQualityRule('768p')
  const standard = price('TALK_1080', 60)
  const high = rule ? quote({ ...rule, rounding_step: 5 }, 60) : null
  const named = (name: string, credits: number | null) =>
    `${name}${credits === null ? '暂无报价' : `每分钟约${credits}积分`}`
  return `${named('标准质量 1080P ', standard)}，${named('高质量 768P ', high)}。`
}

/** A video is composed from the plan that it has as often as the user likes. */
export const composingFee = () => (host.live ? '合成免费' : '')

export function packagingFee(): string {
  if (planIsHeld()) return composingFee()
  return words(packagingCredits(session().main?.duration || speakingTime()))
}

const toPay = (credits: number) =>
  `本次需要${credits}积分，当前剩余${shell.data.account.balance ?? 0}积分，请充值后再生成`

/** Why a step can't be paid, or nothing. */
export function shortage(action: PaidAction): string {
  const credits = operationCredits(action)
  return credits === null || affordable(action) ? '' : toPay(credits)
}

/** The last look at price and balance before paid work: the user pays what the button said, or nothing. */
export async function assertFunds(action: PaidAction): Promise<void> {
  if (!host.live) return
  const shown = operationCredits(action)
  const user = shell.data.account.user?.id
  const account = await confirmedAccount()
  if (account.user?.id !== user) throw new Error('账号已变化，请重新打开创作')
  const credits = operationCredits(action)
  if (credits === null) throw new Error('费用尚未确认，请等待用量计算完成')
  if (credits !== shown) throw new Error(`本次费用已更新为${credits}积分，请确认后重新点击`)
  if (!affordable(action)) throw new Error(toPay(credits))
}
