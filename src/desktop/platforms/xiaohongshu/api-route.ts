import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { BuildStatus } from '../engine/api-operations.ts'
import type { ApiPage } from '../engine/api-publisher.ts'
import { buildPost, creatorRoute } from '../engine/creator-route.ts'
import { shapeOf } from '../engine/draft-covers.ts'
import { hasWords } from './caption.ts'
import { apiDraftIssues } from './draft.ts'
import { call, probe } from './page-calls.ts'

/**
 * The page puts a note together only on its way to sending it, and stops there because its own check is made to fail. So
 * that nothing rests on that check, no note leaves the window meanwhile.
 */
async function buildWithheld(api: ApiPage): Promise<void> {
  const page = api.run.page!
  const address = await call(page, 'noteEndpoint')
  if (!address) throw new Error('小红书网页SDK结构已变化')
  const release = await page.withhold(new URL(address).pathname)
  try {
    await buildPost(api)
  } catch (error) {
    // A page that is still at it after nobody waits any more may yet try to send.
    const status = await api.ask<BuildStatus | null>('buildStatus').catch(() => undefined)
    if (status && status.phase !== 'building') await release()
    throw error
  }
  await release()
}

export const xiaohongshuServices = creatorRoute({
  label: platformMetadata.xiaohongshu.name,
  uploadPage: '/publish/publish?target=video',
  draftIssues: apiDraftIssues,
  coverShape: run => shapeOf(run.work()),
  build: buildWithheld,
  async shown(run) {
    const state = await probe(run)
    const { titleCount, descriptionCount, uploadReady, cover } = state
    const isForm = titleCount === 1 && descriptionCount === 1
    return {
      ...state,
      content: isForm && hasWords(state, run.delivery.draft),
      media: uploadReady && !['', 'none'].includes(cover.preview) && !cover.editor,
    }
  },
})
