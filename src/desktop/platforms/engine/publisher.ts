import { usesApi } from '../../../shared/publishing/prepared-page.ts'
import { checkByApi, publishByApi } from './api-publisher.ts'
import { hasSentPublication } from './evidence.ts'
import { checkByPage, publishByPage } from './page-publisher.ts'
import type { Platform } from './platform.ts'
import type { Publisher } from './publish-run.ts'
import { canUseApiPublication, prepareNativeReview, tooLate } from './review.ts'

/**
 * Publishes both ways: by the services of the platform's page, or by its form when the user wants to look at that, or
 * when only the form can say what the draft asks for.
 */
export const publisher = ({ services, form }: Pick<Platform, 'services' | 'form'>): Publisher => ({
  async publish(run) {
    const { delivery, site } = run
    const { draft } = delivery
    if (hasSentPublication(delivery)) throw new Error('请先核对发布结果，不能重复发送')
    const late = tooLate(delivery)
    if (late) return run.update(late)
    const byServices = site.apiEnabled && canUseApiPublication(delivery) && !services.needsForm?.(draft)
    const issues = byServices ? services.draftIssues(draft) : (form.draftIssues?.(draft) ?? [])
    if (issues.length) return run.update({ status: 'review', message: issues.join('；') })
    if (byServices) return publishByApi(run, services)
    const anew = usesApi(delivery)
    const native = prepareNativeReview(delivery)
    if (native) run.update(native)
    return publishByPage(run, form, services, { anew })
  },
  check: run => (usesApi(run.delivery) ? checkByApi(run, services) : checkByPage(run, form)),
  checksAlone: services.late?.alone === true || form.list !== undefined,
})
