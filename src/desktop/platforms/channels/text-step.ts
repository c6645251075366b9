import { channelsText, channelsTitle } from '../../../shared/publishing/post-text.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { pause } from '../engine/waiting.ts'
import { showsText } from './draft.ts'
import { call, probe } from './page-calls.ts'

/** The page takes its texts only as they are really typed. */
export async function fillText(run: PublishRun, page: PublishPage): Promise<string[]> {
  const { draft } = run.delivery
  if (showsText(await probe(run), draft)) return []
  return run.typing(async () => {
    for (const [field, text] of [
      ['title', channelsTitle(draft)],
      ['description', channelsText(draft)],
    ] as const) {
      await call(page, 'focusField', field)
      await page.press('SelectAll')
      await page.type(text)
    }
    await pause(run, 250)
    return showsText(await probe(run), draft) ? [] : ['视频号未确认标题和描述，请检查后继续']
  })
}
