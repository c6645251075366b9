/*
 * Turns price rules into text, in two ways. `priceText` words the rule stored with one call and is
 * strict: a doubtful record gives an empty string. `priceGroups` makes the rows of the price list
 * from the account's rules and its avatar video prices, sorted under the group titles of
 * `paidWork`, and `renderPrices` draws them.
 */
import { html, type TemplateResult } from 'lit-html'
import type { AccountSnapshot } from '../../../shared/account/account.ts'
import { paidWork } from '../../../shared/account/billing.ts'
import type { CallPricing } from '../../../shared/account/history.ts'
import type { PriceRule } from '../../../shared/account/pricing.ts'

const UNITS: Record<string, string> = { CALL: '次', CHAR: '字', SECOND: '秒' }

export const unitOf = ({ unit = '' }: CallPricing): string => UNITS[unit] ?? ''

/**
 * A quantity of 1 is left out: 2 credits per 1 second read "2 积分／秒", 3 per 100 characters "3
 * 积分／100字".
 */
const each = (credits: unknown, quantity: unknown, unit: string) =>
  `${credits} 积分／${Number(quantity) === 1 ? '' : quantity}${unit}`

const isWhole = (value: unknown, least: number) =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= 1_000_000

/** The price that a call was charged by; nothing when its record doesn't say. */
export function priceText(rule?: CallPricing): string {
  // A missing `configured` is accepted; just an explicit `false` rules the record out.
  if (!rule || rule.configured === false || !isWhole(rule.credits, 0) || !isWhole(rule.quantity, 1)) return ''
  // An unknown unit gives an empty string, which also becomes the result.
  return unitOf(rule) && each(rule.credits, rule.quantity, unitOf(rule))
}

/**
 * A set keeps the order of first appearance, so `paidWork` decides the order of the titles. Work
 * without a group adds none.
 */
const GROUPS = new Set(Object.values(paidWork).flatMap(({ group }) => group ?? []))

const CATALOG_UNITS: Record<string, string> = { ...UNITS, IMAGE: '张', CHARACTER: '字' }

type Priced = Pick<AccountSnapshot, 'creationPricing' | 'avatarVideoPrices'>

interface PriceGroup {
  title: string
  rows: { name: string; price: string }[]
}

/** What creating costs, by what it is for. What is free needs no row. */
export function priceGroups({ creationPricing, avatarVideoPrices }: Priced): PriceGroup[] {
  // Brought into the shape of a rule, so that avatar prices pass through the same filter and
  // grouping.
  const videos = avatarVideoPrices.map(
    ({ resolution, credits }): PriceRule => ({
      capability: 'AVATAR_VIDEO',
      name: `${resolution} 形象视频`,
      credits,
      quantity: 1,
      unit: 'SECOND',
    }),
  )
  // Missing credits become NaN, which is not above 0, so such a rule is dropped like a free one.
  const rules = [...(creationPricing?.rules ?? []).filter(({ included }) => !included), ...videos].filter(
    ({ credits }) => Number(credits) > 0,
  )
  return Array.from(GROUPS, title => ({
    title,
    rows: rules
      .filter(({ capability }) => capability && paidWork[capability]?.group === title)
      .map(({ name = '', credits, quantity, unit = '' }) => ({
        name,
        price: each(credits, quantity, CATALOG_UNITS[unit] ?? '次'),
      })),
  })).filter(({ rows }) => rows.length)
}

const group = ({ title, rows }: PriceGroup) =>
  html`<div><h3>${title}</h3><dl>${rows.map(({ name, price }) => html`<dt>${name}</dt><dd>${price}</dd>`)}</dl></div>`

/**
 * Without any creation rules the avatar prices aren't shown either.
 */
export const renderPrices = (account: AccountSnapshot): TemplateResult =>
  account.creationPricing?.rules?.length
    ? html`<div class="line"><h2>创作费用</h2><small>按后台规则计费</small></div>
        <div class="thirds">${priceGroups(account).map(group)}</div>
        <small>提交调用时按当次报价扣费，配音按原文字数计量。结果未知时继续核对原任务，明确失败按后台规则返还。</small>`
    : html`<h2>创作费用</h2><p>云端调用：价格待确认</p>`
