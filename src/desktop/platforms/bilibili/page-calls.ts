import { caller } from '../engine/page-scripts.ts'
import type { PublishRun } from '../engine/publish-run.ts'
import type * as scripts from './in-page/main.ts'
import type { ArchivePageState } from './page-state.ts'

export const call = caller<typeof scripts>()

export async function probe({ page, site }: PublishRun): Promise<ArchivePageState> {
  if (!page?.open || !URL.canParse(page.url) || !new URL(page.url).hostname.endsWith(site.domain))
    throw new Error('B站窗口尚未准备好')
  return call(page, 'pageProbe', undefined, { readOnly: true })
}
