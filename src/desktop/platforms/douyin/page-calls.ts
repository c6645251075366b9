import type { PageScripts } from '../page-scripts.ts'
import type { PublishPage, PublishRun } from '../publish-run.ts'
import type { DouyinPageState } from './page-state.ts'

type Result<Name extends keyof PageScripts> = Awaited<ReturnType<PageScripts[Name]>>

/** Calls one of the scripts for 抖音's pages. */
export const call = <Name extends keyof PageScripts>(
  page: PublishPage,
  script: Name,
  argument?: Parameters<PageScripts[Name]>[0],
): Promise<Result<Name>> => page.call(script, argument)

export async function probe({ page, site }: PublishRun): Promise<DouyinPageState> {
  if (!page?.open || !URL.canParse(page.url) || new URL(page.url).origin !== site.origin)
    throw new Error('抖音窗口尚未准备好')
  return page.call('pageProbe' satisfies keyof PageScripts, undefined, { readOnly: true })
}
