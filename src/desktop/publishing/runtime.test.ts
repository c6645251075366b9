import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { DEMO_USER } from '../../../dev/stand-ins/account/store.ts'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import { aDraft } from '../../../test/platforms/delivery.ts'
import { fakePlatforms } from '../../../test/publishing/fake-platforms.ts'
import { until } from '../../../test/until.ts'
import type { PublishingOperations } from '../../shared/publishing/operations.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { writePageState } from '../library/page-state.ts'
import type { Publisher } from '../platforms/engine/publish-run.ts'
import { openPublishing } from './runtime.ts'

const options = { billingQuote: { unitPrice: 2, priceVersion: 1 } }

async function open(t: TestContext, publish: Publisher['publish']) {
  const workshop = await openWorkshop(t)
  const { engine, account, folder } = workshop
  const file = join(engine.root, 'a.mp4')
  writeFileSync(file, 'video')
  engine.state.files.a = file
  engine.state.tasks.push({ id: 'a', outputId: 'a', operation: 'render', status: 'succeeded', payload: {} } as Task)
  const work = { id: 'a', outputId: 'a', projectId: 'p', title: '手冲咖啡', creationId: 'c' }
  await writePageState(engine, {
    projects: [{ id: 'p', name: '咖啡', created_at: 1 }],
    works: [{ ...work, type: 'vocaret', status: 'success', created_at: 1 }],
  })
  const accounts = fakePlatforms(account, ['one'])
  const check = async () => ({ published: false, reason: 'pending' })
  const runtime = await openPublishing({
    folder: join(folder, 'Publishing'),
    engine,
    account,
    accounts,
    dialogs: {} as never,
    publishers: { douyin: { publish, check } },
  })
  t.after(() => runtime.stop())
  const call = <Name extends keyof PublishingOperations>(name: Name, ...args: unknown[]) =>
    runtime.call(name, args) as Promise<ReturnType<PublishingOperations[Name]>>
  return { ...workshop, accounts, runtime, call }
}

test('a work of the page is shown, published and thrown away, by the operations that the page calls', async t => {
  let finish = () => {}
  const finished = new Promise<void>(resolve => {
    finish = resolve
  })
  const { runtime, call } = await open(t, async run => {
    run.update({ status: 'uploading' })
    await run.openPage('https://creator.douyin.com/upload')
    await finished
    run.update({ status: 'published' })
    await run.closePage()
  })
  const { works } = await runtime.snapshot('p')
  assert.deepEqual(
    works.map(({ id, project_id, title, creationId, outputBytes }) => [id, project_id, title, creationId, outputBytes]),
    [['a', 'p', '手冲咖啡', 'c', 5]],
  )
  const [id] = await call('publishWork', 'a', aDraft({ accountIds: ['one'] }), options)
  await until('a preview', async () => (await call('publishPreview', id)).available)
  const { image } = await call('publishPreview', id)
  assert.equal(await (await runtime.mediaResponse(new Request(`http://127.0.0.1${image}`))).text(), 'picture')
  assert.deepEqual([await call('expandPublish', id), (await call('publishPreview', id)).expanded], [true, true])
  assert.deepEqual(
    [await call('togglePublishSound', id), await call('togglePublishSound', id)],
    [{ muted: false }, { muted: true }],
  )
  await assert.rejects(call('previewArchiveLibrary', 'p', 'work', ['a']), { message: '请先处理此作品的发布任务' })
  await assert.rejects(call('removePlatformAccount', 'one'), /请先处理或取消此账号的发布任务/)
  assert.equal(runtime.publisher.active.size, 1)

  finish()
  await until('the end of the delivery', () => !runtime.publisher.active.size)
  const { publishing, publishQueue } = await runtime.snapshot('p')
  const [delivery] = publishing.deliveries
  assert.deepEqual([delivery!.status, delivery!.projectId, 'owner' in delivery!], ['published', 'p', false])
  assert.deepEqual((await runtime.snapshot('other')).publishing.deliveries, [])
  assert.equal(publishQueue.deliveries.length, 1)
  const { token } = await call('previewArchiveLibrary', 'p', 'work', ['a'])
  assert.equal(await call('archiveLibrary', 'p', 'work', ['a'], token), 1)
  const { works: left, trash } = await runtime.snapshot('p')
  assert.deepEqual([left, trash?.works.length], [[], 1])
})

test('only whoever is signed in is served, and what fails at their start is tried again', async t => {
  const { runtime, account, accounts, call, fault } = await open(t, async () => {})
  for (const name of ['toString', 'constructor', 'nothing'])
    await assert.rejects(runtime.call(name as never, []), /发布操作无效/)
  await assert.rejects(runtime.call('checkPublish', { 0: 'id' } as never), /发布操作无效/)

  const { start } = accounts
  let starts = 0
  accounts.start = () => {
    if (++starts === 1) throw new Error('not yet')
    start({ of: () => [], pause() {} })
  }
  await assert.rejects(runtime.snapshot('p'), /not yet/)
  await Promise.all([runtime.snapshot('p'), runtime.snapshot('p'), call('cancelAllPublishes', 'p')])
  assert.equal(starts, 2)

  await fault({ endpoint: '/api/auth/me', how: { delay: 3000 } })
  const late = assert.rejects(call('cancelAllPublishes', 'p'), { message: '账号已变化，请在当前账号重新操作' })
  await account.login(DEMO_USER.email, DEMO_USER.password, true)
  await late

  await account.logout()
  const { works, publishQueue, trash } = await runtime.snapshot('p')
  assert.deepEqual([works, publishQueue, trash], [[], { drafts: [], deliveries: [] }, undefined])
})

test('what a lost connection has stopped goes on at one word; what may be there already is left alone', async t => {
  let there = false
  const { runtime, call } = await open(t, async run => {
    if (run.delivery.draft.title === '已提交') run.update({ status: 'submitting' })
    if (!there) throw new Error('net::ERR_INTERNET_DISCONNECTED')
    run.update({ status: 'published' })
  })
  await runtime.snapshot('p')
  const ids: string[] = []
  for (const title of ['未提交', '已提交'])
    ids.push(...(await call('publishWork', 'a', aDraft({ accountIds: ['one'], title }), options)))
  const deliveries = async () => (await runtime.snapshot('p')).publishQueue.deliveries
  const statuses = async () => (await deliveries()).map(({ status }) => status).join()
  await until('both have stopped', async () => (await statuses()) === 'review,unknown')
  there = true
  assert.equal(await call('resumePublishes', ids), 1)
  await until('the end of the first', async () => (await statuses()) === 'published,unknown')
})
