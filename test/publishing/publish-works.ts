import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Account } from '../../src/desktop/account/account.ts'
import { createCredentialStorage } from '../../src/desktop/account/credential-store.ts'
import { http } from '../../src/desktop/base/http.ts'
import { nativeReviewReady, needsPublishReview } from '../../src/desktop/platforms/publish-review.ts'
import type { Publisher } from '../../src/desktop/platforms/publish-run.ts'
import { openPublishing } from '../../src/desktop/publishing/runtime.ts'
import { Engine } from '../../src/desktop/tasks/engine.ts'
import type { Delivery } from '../../src/shared/publishing/delivery.ts'
import { aDraft } from '../platforms/delivery.ts'
import { fakePlatforms } from './fake-platforms.ts'

// Run by `killed.test.ts` as a process of its own: publishes some works and is stopped at some step, or is the user who
// starts the application after that and brings everything to its end.

const [folder, server, platform, role, step] = process.argv.slice(2) as [string, string, string, string, string]

/** Before a file is put in place, and before and after each request, something may go wrong. */
let left = role === 'user' ? Number.POSITIVE_INFINITY : Number(step)
const passes = (): boolean => left-- !== 0
const die = () => process.kill(process.pid, 'SIGKILL')

const { renameSync } = fs
if (role === 'killed')
  fs.renameSync = (...args) => {
    if (!passes()) die()
    renameSync(...args)
  }
syncBuiltinESMExports()

const request: typeof http = async (...args) => {
  if (!passes()) {
    if (role === 'killed') die()
    throw new Error('lost on the way there')
  }
  const answer = await http(...args)
  if (!passes()) {
    if (role === 'killed') die()
    throw new Error('lost on the way back')
  }
  return answer
}

const posted = async () => (await http(`${platform}/posts`, { timeout: 5000 })).json() as Promise<string[]>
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
    await request(`${platform}/post/${run.delivery.id}`, { method: 'POST', timeout: 5000 })
    run.update({ status: 'published', message: '已发布' })
    await run.closePage()
  },
  check: async () => ({ published: false, reason: 'pending' }),
}

const storage = createCredentialStorage({ platform: 'linux', directory: folder })
const account = new Account(folder, storage, server, request)
const engine = new Engine(join(folder, 'Library'), { account })
const runtime = await openPublishing({
  folder: join(folder, 'Publishing'),
  engine,
  account,
  accounts: fakePlatforms(account, ['one', 'two']),
  dialogs: {} as never,
  publishers: { douyin: publisher },
})
const deliveries = async () => (await runtime.snapshot('p')).publishQueue.deliveries as Delivery[]
/** Tries again when it fails, as the user would. */
const call = (name: string, ...args: unknown[]) => runtime.call(name, args).catch(() => runtime.call(name, args))

const final = ({ status }: Delivery) => status === 'published' || status === 'canceled'

/** Goes on as the user would, until every delivery has come to its end. */
async function settle(): Promise<void> {
  const posts = await posted()
  const next: Record<string, (delivery: Delivery) => Promise<unknown>> = {
    review: ({ id, preparedForReview }) =>
      preparedForReview
        ? call('approvePublish', id, { confirm: true, platformReviewed: true })
        : call('resumePublish', id),
    login_required: ({ id }) => call('cancelPublish', id),
    interrupted: ({ id }) => call('resumePublish', id),
    unknown: ({ id }) => call('reconcilePublish', id, posts.includes(id)),
  }
  for (const delivery of await deliveries()) await next[delivery.status]?.(delivery)
}

const draft = (title: string, ...accountIds: string[]) => aDraft({ title, accountIds })
const options = { billingQuote: { unitPrice: 2, priceVersion: 1 } }
if (role !== 'user') {
  await runtime.snapshot('p')
  const plain = [
    { workId: 'a', draft: draft('发出去', 'one', 'two') },
    { workId: 'b', draft: draft('不发', 'two') },
  ]
  await call('publishBatch', plain, options)
  await call('publishBatch', [{ workId: 'c', draft: draft('先看看', 'one') }], {
    ...options,
    reviewBeforePublish: true,
  })
}
for (const end = Date.now() + 20_000; ; await sleep(5)) {
  if ((await deliveries()).every(final)) break
  if (Date.now() > end)
    throw new Error(JSON.stringify((await deliveries()).map(({ status, message }) => [status, message])))
  await settle()
}
await runtime.stop()
if (role === 'user') await runtime.snapshot('p') // what the account server still has to hear
process.stdout.write(String(Number(step) - left)) // how many steps it took
process.exit(0)
