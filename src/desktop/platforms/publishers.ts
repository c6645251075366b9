import { douyinServices } from './douyin/api-route.ts'
import { douyinForm } from './douyin/page-flow.ts'
import { type ApiRoute, checkByApi, publishByApi } from './engine/api-publisher.ts'
import { apiMode } from './engine/api-records.ts'
import { checkByPage, type PageFlow, publishByPage, type UploadPageState } from './engine/page-publisher.ts'
import type { Publisher, Publishers } from './engine/publish-run.ts'
import { canUseApiPublication, hasSentPublication, prepareNativeReview } from './engine/review.ts'

/** A platform with both ways: by its page's own services, or by its form when the user wants to look at that first. */
const publisher = <Media, State extends UploadPageState>(
  services: ApiRoute<Media>,
  form: PageFlow<State>,
): Publisher => ({
  async publish(run) {
    const { delivery, site } = run
    if (hasSentPublication(delivery)) throw new Error('请先核对发布结果，不能重复发送')
    if (site.apiEnabled && canUseApiPublication(delivery)) return publishByApi(run, services)
    const anew = apiMode(delivery) === 'api'
    const native = prepareNativeReview(delivery)
    if (native) run.update(native)
    return publishByPage(run, form, { anew })
  },
  check: run => (apiMode(run.delivery) === 'api' ? checkByApi(run, services) : checkByPage(run, form)),
})

export const publishers: Publishers = {
  douyin: publisher(douyinServices, douyinForm),
}
