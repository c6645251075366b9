import type { DeliveryView } from '../../../../shared/publishing/delivery.ts'
import { PLACES, stopsAccount } from '../../../../shared/publishing/status.ts'
import { shownOf, type Tab } from './statuses.ts'

// Which deliveries stand on which page of the queue.

export const PAGE = 10

export interface TabInfo {
  name: string
  title: string
  /** What is over has its newest first; what isn't, its oldest. */
  newest?: 'updatedAt' | 'createdAt'
}

export const queueTabs: Record<Tab, TabInfo> = {
  pending: { name: '待发布', title: '尚未启动发布脚本的任务' },
  active: { name: '进行中', title: '发布脚本正在执行' },
  attention: { name: '待处理', title: '脚本受阻、已中断或投稿结果待核对的任务' },
  published: { name: '已发布', title: '已发布', newest: 'updatedAt' },
  canceled: { name: '已取消', title: '已取消', newest: 'createdAt' },
}

export const tabIds = Object.keys(queueTabs) as Tab[]

/** Where the queue opens: at the first of these that holds anything. */
export const firstTabs: Record<'opened' | 'sent', Tab[]> = {
  opened: ['active', 'attention', 'pending'],
  sent: ['active', 'pending', 'attention'],
}

export const firstTab = (deliveries: DeliveryView[], order: Tab[]): Tab =>
  order.find(tab => deliveries.some(delivery => shownOf(delivery).tab === tab)) ?? 'active'

/**
 * Why a delivery doesn't begin. What waits for the user keeps a place of its account, wherever it is shown, and a
 * login or a check stops all others.
 */
export function blockedBy({ status, accountId }: DeliveryView, deliveries: DeliveryView[]): string {
  const open = deliveries.filter(one => one.accountId === accountId && shownOf(one).steps)
  const first = open.find(stopsAccount) ?? (open.length >= PLACES ? open[0] : undefined)
  if (status !== 'queued' || !first) return ''
  return `请先处理“${queueTabs[shownOf(first).tab].name}”中此账号的其他发布，随后会自动开始`
}

export interface QueuePage {
  counts: Record<Tab, number>
  rows: DeliveryView[]
  page: number
  pages: number
}

/** The nearest page that there is. */
export function queuePage(deliveries: DeliveryView[], chosen: Tab, wanted: number): QueuePage {
  const counts = Object.fromEntries(tabIds.map(tab => [tab, 0])) as QueuePage['counts']
  for (const delivery of deliveries) counts[shownOf(delivery).tab]++
  const { newest } = queueTabs[chosen]
  const order = (one: DeliveryView, other: DeliveryView) =>
    (newest ? other[newest] - one[newest] : one.createdAt - other.createdAt) || (one.id < other.id ? -1 : 1)
  const pages = Math.max(1, Math.ceil(counts[chosen] / PAGE))
  const page = Math.min(wanted, pages - 1)
  const own = deliveries.filter(delivery => shownOf(delivery).tab === chosen).sort(order)
  return { counts, rows: own.slice(page * PAGE, (page + 1) * PAGE), page, pages }
}

const LONGEST = 24
const characters = new Intl.Segmenter('zh-CN')

/** So much of a title as a row has room for. */
export function shortTitle(title: string): string {
  const parts = Array.from(characters.segment(title), ({ segment }) => segment)
  return parts.length > LONGEST ? `${parts.slice(0, LONGEST).join('')}…` : title
}
