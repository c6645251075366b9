import { join } from 'node:path'
import { testStorage } from '../../dev/stand-ins/account/test-storage.ts'
import { Account } from '../../src/desktop/account/account.ts'
import { http } from '../../src/desktop/base/http.ts'
import type { Publisher } from '../../src/desktop/platforms/engine/publish-run.ts'
import { nativeReviewReady, needsPublishReview } from '../../src/desktop/platforms/engine/review.ts'
import { openPublishing } from '../../src/desktop/publishing/runtime.ts'
import { Engine } from '../../src/desktop/tasks/engine.ts'
import { aDraft } from '../platforms/delivery.ts'
import { asUser, bringToEnd } from './bring-to-end.ts'
import { fakePlatforms } from './fake-platforms.ts'
import { type Role, stopAt } from './stop-at.ts'

// Run by `killed.test.ts` as a process of its own: publishes some works and is stopped at some step, or is the user who
// starts the application after that and brings everything to its end.

const [folder, server, platform, role, at] = process.argv.slice(2) as [string, string, string, Role, string]
const { request, used } = stopAt(role, Number(at))

const publisher: Publisher = {
  async publish(run) {
    run.update({ status: 'preparing' })
    const page = await run.openPage('https://creator.douyin.com/upload')
    run.update({ uploadSession: page.id, uploadWorkId: run.delivery.workId })
    if (run.delivery.draft.title === '不发') return run.update({ status: 'login_required' })
    if (needsPublishReview(run.delivery))
      return run.update({ status: 'review', ...nativeReviewReady(run.delivery), message: '请检查' })
    await run.guard()
    run.assertCanSubmit()
    run.update({ status: 'submitting' })
    await request(`${platform}/post/${run.delivery.id}`, { method: 'POST', timeout: 60_000 })
    run.update({ status: 'published', message: '已发布' })
    await run.closePage()
  },
  check: async () => ({ published: false, reason: 'pending' }),
}

const storage = testStorage(folder)
const account = new Account(folder, storage, server, request)
const runtime = await openPublishing({
  folder: join(folder, 'Publishing'),
  engine: new Engine(join(folder, 'Library'), { account }),
  account,
  accounts: fakePlatforms(account, ['one', 'two']),
  dialogs: {} as never,
  publishers: { douyin: publisher },
})

if (role !== 'user') {
  await runtime.snapshot('p')
  const draft = (title: string, ...accountIds: string[]) => aDraft({ title, accountIds })
  const options = { billingQuote: { unitPrice: 2, priceVersion: 1 } }
  const plain = [
    { workId: 'a', draft: draft('发出去', 'one', 'two') },
    { workId: 'b', draft: draft('不发', 'two') },
  ]
  const looked = [{ workId: 'c', draft: draft('先看看', 'one') }]
  await asUser(runtime)('publishBatch', plain, options)
  await asUser(runtime)('publishBatch', looked, { ...options, reviewBeforePublish: true })
}
await bringToEnd(runtime, async ({ id }) => {
  const answer = await http(`${platform}/posts`, { timeout: 60_000 })
  return ((await answer.json()) as string[]).includes(id)
})
await runtime.stop()
if (role === 'user') await runtime.snapshot('p') // what the account server still has to hear
process.stdout.write(String(used()))
process.exit(0)
