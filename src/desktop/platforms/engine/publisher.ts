import { checkByApi, publishByApi } from './api-publisher.ts'
import { hasSentPublication, servicesOf } from './evidence.ts'
import { checkByPage, publishByPage } from './page-publisher.ts'
import type { Platform } from './platform.ts'
import type { Publisher } from './publish-run.ts'
import { canUseApiPublication, prepareNativeReview } from './review.ts'

/** Publishes both ways: by the services of the platform's page, or by its form when the user wants to look at that. */
export const publisher = ({ services, form }: Required<Pick<Platform, 'services' | 'form'>>): Publisher => ({
  async publish(run) {
    const { delivery, site } = run
    if (hasSentPublication(delivery)) throw new Error('请先核对发布结果，不能重复发送')
    if (site.apiEnabled && canUseApiPublication(delivery)) return publishByApi(run, services)
    const anew = servicesOf(delivery).mode === 'api'
    const native = prepareNativeReview(delivery)
    if (native) run.update(native)
    return publishByPage(run, form, { anew })
  },
  check: run => (servicesOf(run.delivery).mode === 'api' ? checkByApi(run, services) : checkByPage(run, form)),
})
