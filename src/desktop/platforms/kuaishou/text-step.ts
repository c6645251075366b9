import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { kuaishouFormText } from '../../../shared/publishing/post-text.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { waitFor } from '../engine/waiting.ts'
import { plainText } from './draft.ts'
import { call, probe } from './page-calls.ts'
import type { KuaishouPageState } from './page-state.ts'

// 快手 has one text for title, description and topics. Its editor takes only what is typed.

export const hasText = (
  { descriptionCount, description }: Pick<KuaishouPageState, 'descriptionCount' | 'description'>,
  { draft }: Pick<Delivery, 'draft'>,
): boolean => descriptionCount === 1 && plainText(description) === plainText(kuaishouFormText(draft))

export async function fillText(run: PublishRun, page: PublishPage): Promise<string[]> {
  if (hasText(await probe(run), run.delivery)) return []
  return run.typing(async () => {
    await call(page, 'focusDescription')
    await page.press('SelectAll')
    await page.type(kuaishouFormText(run.delivery.draft))
    // The editor may still write its own text once more.
    let same = 0
    const taken = await waitFor(run, { every: 250, limit: 4000 }, async () => {
      same = hasText(await probe(run), run.delivery) ? same + 1 : 0
      return same === 2
    })
    return taken ? [] : ['快手尚未确认发布文案，请检查后继续']
  })
}
