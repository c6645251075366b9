import type { PageReview } from './api-operations.ts'
import type { PublishRun } from './publish-run.ts'
import { type FilledPage, reviewReadiness } from './review.ts'
import { isForUser } from './user-words.ts'
import { waitFor } from './waiting.ts'

// The user looks at the post on the page that will send it. What they approve is bound to that page as it stands.

const LOOK = { every: 250, limit: 30_000 }

const texts: Record<string, string> = {
  content: '标题、正文或标签',
  media: '视频或封面',
  publish_button: '发布按钮',
  login: '账号登录',
  verification: '安全验证',
  platform_error: '平台提示',
  dialog: '页面弹窗',
  binding: '发布内容绑定',
  page: '页面状态',
}

/** What the user reads when a page can't be made ready: which part of it, and how it goes on. */
export const notPassed = (label: string, missing: string): string =>
  `${label}发布页面尚未通过检查：${missing}；尚未发送投稿，请继续准备后检查`

/** A part of the page's preparation. Where its failure has no words for the user, they hear which part it was. */
export const preparing = <Result>(label: string, part: string, work: Promise<Result>): Promise<Result> =>
  work.catch(cause => {
    throw isForUser(cause.message) ? cause : new Error(notPassed(label, texts[part]), { cause })
  })

/**
 * Waits until the page shows the whole post, and answers the token that stands for it. With the token of an approved one
 * it asks once: that post must still be there. Otherwise it answers what is missing.
 */
export async function bindLook(
  run: PublishRun,
  shown: (run: PublishRun) => Promise<FilledPage>,
  review: (expectedToken?: string) => Promise<PageReview>,
  approved: string,
): Promise<{ token: string } | { missing: string }> {
  let pending: string[] = []
  const bound = await waitFor(run, LOOK, async () => {
    const page = reviewReadiness(await shown(run))
    pending = page.pending
    if (!page.ready) return (!!approved || page.terminal) && { token: '' }
    const answer = await review(approved || undefined)
    if (answer.ready) return answer
    pending = ['binding']
    return (!!approved || answer.reason !== 'not_prepared') && { token: '' }
  })
  return bound?.token ? { token: bound.token } : { missing: pending.map(name => texts[name]).join('、') }
}
