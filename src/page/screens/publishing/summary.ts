import type { DeliveryStatus, DeliveryView } from '../../../shared/publishing/delivery.ts'

const UNDER_WAY: DeliveryStatus[] = ['queued', 'preparing', 'uploading', 'submitting']

/** What has become of some deliveries, in one line; empty when there are none. */
export function deliverySummary(deliveries: Pick<DeliveryView, 'status'>[]): string {
  const count = (some: DeliveryStatus[]) => deliveries.filter(({ status }) => some.includes(status)).length
  const published = count(['published'])
  const underWay = count(UNDER_WAY)
  const waiting = deliveries.length - published - underWay - count(['canceled'])
  if (!deliveries.length) return ''
  return [
    `发布 ${deliveries.length} 项`,
    `已发 ${published}`,
    ...(underWay ? [`进行中 ${underWay}`] : []),
    ...(waiting ? [`待处理 ${waiting}`] : []),
  ].join(' · ')
}
