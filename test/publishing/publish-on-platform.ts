import type { Post } from '../../dev/stand-ins/platforms/scenario.ts'
import { Account } from '../../src/desktop/account/account.ts'
import { openBackEnd } from '../../src/desktop/application.ts'
import { PlatformWindow } from '../../src/desktop/browser/platform-window.ts'
import type { Delivery } from '../../src/shared/publishing/delivery.ts'
import { aDraft } from '../platforms/delivery.ts'
import { asUser, bringToEnd, isPostOf } from './bring-to-end.ts'
import { type Role, stopAt } from './stop-at.ts'

// Run by `on-platform.test.ts` as a process of its own: the whole back end publishes to platforms as they stand in, and is
// stopped at some step; or it is the one that is started after that.

const [folder, server, platforms, control, role, at] = process.argv.slice(2) as [
  string,
  string,
  string,
  string,
  Role,
  string,
]
const { step, used } = stopAt(role, Number(at))

const { request } = Account.prototype
Account.prototype.request = function (this: Account, ...args: Parameters<typeof request>) {
  return step(() => request.apply(this, args))
} as typeof request
for (const name of ['call', 'setFile', 'navigate'] as const) {
  const work = PlatformWindow.prototype[name] as (...args: unknown[]) => Promise<unknown>
  Object.assign(PlatformWindow.prototype, {
    [name](this: PlatformWindow, ...args: unknown[]) {
      return step(() => work.apply(this, args))
    },
  })
}

const refused = async (): Promise<never> => {
  throw new Error('nobody is here')
}
const dialogs = { openFiles: refused, saveFile: refused, openFolder: refused, ask: refused, showError: refused }
const { operations, close } = await openBackEnd({ folder, server, dialogs, platforms, headless: true, url: id => id })
const publishing = {
  call: operations.publishingCall.run,
  snapshot: operations.publishingSnapshot.run,
}

const bilibili = { copyright: 'original', partitionId: '1020', source: '', creationStatementId: '-1' } as const
const { platformAccounts: accounts } = await publishing.snapshot('p')
const draft = (title: string, accountIds = accounts.map(({ id }) => id)) =>
  aDraft({ title, accountIds, tags: ['咖啡'] }, { bilibili })
if (role !== 'user') {
  const options = { billingQuote: { unitPrice: 2, priceVersion: 1 } }
  const call = asUser(publishing)
  await call('publishBatch', [{ workId: 'a', draft: draft(`直接发 ${role} ${at}`) }], options)
  const looked = [{ workId: 'b', draft: draft(`先看看 ${role} ${at}`, [accounts.at(-1)!.id]) }]
  await call('publishBatch', looked, { ...options, reviewBeforePublish: true })
}
const isPosted = async (delivery: Delivery) => {
  const { posts } = (await (await fetch(control)).json()) as { posts: Post[] }
  return posts.some(post => isPostOf(post, delivery))
}
await bringToEnd(publishing, isPosted, { pause: 500 })
await close()
process.stdout.write(String(used()))
process.exit(0)
