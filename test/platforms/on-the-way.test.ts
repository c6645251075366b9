import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { DeliveryStatus } from '../../src/shared/publishing/delivery.ts'
import { until } from '../until.ts'
import { aDraft } from './delivery.ts'
import { makeVideo, openRig } from './rig.ts'

// What the user and the world do while a work is on its way to 抖音.

test('on the way to 抖音', async t => {
  const rig = await openRig(t)
  const { world, settings, call } = rig
  const video = makeVideo(rig.folder)

  /** Starts a publication, and comes back once it says so. */
  async function begin(status: DeliveryStatus, { apiEnabled = true } = {}) {
    settings.publishing.douyinApiEnabled = apiEnabled
    const uploads = world.begun.size
    const id = await rig.start(await rig.addWork(video), aDraft())
    await until(status, async () => (await rig.delivery(id)).status === status)
    if (status === 'uploading') await until('a part of the video', () => world.begun.size > uploads)
    return id
  }
  const ways = [{ apiEnabled: true }, { apiEnabled: false }]

  for (const way of ways)
    await t.test(`an upload that failed is made again, ${JSON.stringify(way)}`, async () => {
      rig.set({ upload: 'fails' })
      const id = await begin('review', way)
      await rig.rest(id)
      rig.set({})
      await call('resumePublish', id)
      const delivery = await rig.rest(id)
      assert.deepEqual([delivery.status, world.posts.length], ['published', 1], delivery.message)
      await rig.settle(delivery)
    })

  for (const way of ways)
    await t.test(`a page that loads anew takes the video again, ${JSON.stringify(way)}`, async () => {
      rig.set({ upload: 'waits' })
      const id = await begin('uploading', way)
      const window = rig.windows.at(-1)!
      await window.navigate(window.url, { force: true })
      rig.set({})
      let delivery = await rig.rest(id)
      assert.match(delivery.message, /^平台页面已重新加载|会话/)
      await call('resumePublish', id)
      delivery = await rig.rest(id)
      if (!way.apiEnabled) {
        assert.deepEqual([delivery.preparedForReview, world.posts.length], [true, 0], delivery.message)
        await call('approvePublish', id, { confirm: true, platformReviewed: true })
        delivery = await rig.rest(id)
      }
      assert.deepEqual([delivery.status, world.posts.length], ['published', 1], delivery.message)
      await rig.settle(delivery)
    })

  for (const way of ways)
    await t.test(`a login that ends during the upload comes back, ${JSON.stringify(way)}`, async () => {
      rig.set({ upload: 'waits' })
      const id = await begin('uploading', way)
      world.expire('douyin')
      rig.set({})
      const stopped = await rig.rest(id)
      assert.equal(stopped.status, 'login_required', stopped.message)
      world.scan('douyin', '1001')
      // Nobody has to press anything: the login is noticed.
      await until('the login is noticed', async () => (await rig.delivery(id)).status !== 'login_required')
      const delivery = await rig.rest(id)
      assert.deepEqual([delivery.status, world.posts.length], ['published', 1], delivery.message)
      await rig.settle(delivery)
    })

  for (const way of ways)
    await t.test(`nobody else's profile gets the work, ${JSON.stringify(way)}`, async () => {
      rig.set({ upload: 'waits' })
      const id = await begin('uploading', way)
      world.expire('douyin')
      rig.set({})
      assert.equal((await rig.rest(id)).status, 'login_required')
      world.scan('douyin', '1002')
      await until('both names', async () => (await rig.delivery(id)).message.includes('山野骑行'))
      const { status, message } = await rig.delivery(id)
      assert.deepEqual([status, world.posts.length], ['login_required', 0])
      assert.match(message, /当前登录的是“山野骑行”，这条作品要发布到“小满说茶”/)
      world.expire('douyin')
      world.scan('douyin', '1001')
      await until('the login is noticed', async () => (await rig.delivery(id)).status !== 'login_required')
      const delivery = await rig.rest(id)
      assert.deepEqual([delivery.status, world.posts.map(({ uid }) => uid)], ['published', ['1001']], delivery.message)
      await rig.settle(delivery)
    })

  for (const way of ways)
    await t.test(`not even when they took over during the upload, ${JSON.stringify(way)}`, async () => {
      rig.set({ upload: 'waits' })
      const id = await begin('uploading', way)
      world.change('douyin', '1002')
      rig.set({})
      const delivery = await rig.rest(id)
      assert.notEqual(delivery.status, 'published', delivery.message)
      assert.equal(world.posts.length, 0)
      world.change('douyin', '1001')
      await rig.settle(delivery)
    })

  await t.test('a receipt that comes after everybody stopped waiting is found, and nothing is sent again', async () => {
    settings.publishing.douyinApiEnabled = false
    rig.set({ notice: 15_000 })
    const id = await rig.start(await rig.addWork(video), aDraft())
    const unsure = await rig.rest(id, 'submitting')
    assert.equal(unsure.status, 'unknown')
    await assert.rejects(call('resumePublish', id), /不能重复发布/)
    await until('the receipt', async () => (await rig.delivery(id)).status !== 'unknown')
    const delivery = await rig.rest(id)
    assert.deepEqual([delivery.status, world.posts.length], ['published', 1])
    assert.match(delivery.message, /迟到的发布回执已确认/)
    await rig.settle(delivery)
  })

  await t.test('a window that dies while the answer is awaited leaves a question, not a second post', async () => {
    settings.publishing.douyinApiEnabled = true
    rig.set({ answer: 15_000 })
    const id = await begin('submitting')
    await until('a post', () => world.posts.length)
    await rig.windows.at(-1)!.close()
    const delivery = await rig.rest(id)
    assert.deepEqual([delivery.status, world.posts.length], ['unknown', 1], delivery.message)
    await rig.settle(delivery)
  })

  await t.test('what the user cancels is not sent', async () => {
    rig.set({ upload: 'waits' })
    const id = await begin('uploading')
    await call('cancelPublish', id)
    rig.set({})
    await sleep(2000)
    assert.deepEqual([(await rig.delivery(id)).status, world.posts.length], ['canceled', 0])
  })
})
