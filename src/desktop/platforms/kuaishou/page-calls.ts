import { caller } from '../engine/page-scripts.ts'
import type { PublishRun } from '../engine/publish-run.ts'
import type * as scripts from './in-page/main.ts'
import type { KuaishouPageState } from './page-state.ts'

export const call = caller<typeof scripts>()

export async function probe({ page, site }: PublishRun): Promise<KuaishouPageState> {
  if (!page?.open || !URL.canParse(page.url) || new URL(page.url).origin !== site.origin)
    throw new Error('快手窗口尚未准备好')
  return call(page, 'pageProbe', undefined, { readOnly: true })
}
