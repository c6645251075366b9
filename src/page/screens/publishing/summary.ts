import type { DeliveryStatus, DeliveryView } from '../../../shared/publishing/delivery.ts'

const UNDER_WAY: DeliveryStatus[] = ['queued', 'preparing', 'uploading', 'submitting']

/** What has become of some deliveries, in one line; empty when there are none but those that were called off. */
export function deliverySummary(deliveries: Pick<DeliveryView, 'status'>[]): string {
  const counts = new Map<DeliveryStatus, number>()
  for (const { status } of deliveries) counts.set(status, (counts.get(status) ?? 0) + 1)
  const count = (some: DeliveryStatus[]) => some.reduce((sum, status) => sum + (counts.get(status) ?? 0), 0)
  const all = deliveries.length - count(['canceled'])
  const published = count(['published'])
  const underWay = count(UNDER_WAY)
  const waiting = all - published - underWay
  if (!all) return ''
  return [
    `发布 ${all} 项`,
    `已发 ${published}`,
    ...(underWay ? [`进行中 ${underWay}`] : []),
    ...(waiting ? [`待处理 ${waiting}`] : []),
  ].join(' · ')
}
