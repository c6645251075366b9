import assert from 'node:assert/strict'
import { cpSync, mkdirSync, renameSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openWorkshop } from '../../../../dev/stand-ins/account/workshop.ts'
import { aDraft, openRecords } from '../../../../test/publishing/records.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { nativeReviewReady } from '../../platforms/engine/review.ts'
import { cancelMany, reconcile } from '../records/outcome.ts'
import { Publishing } from '../records/publishing.ts'
import { PublishCredits } from './credits.ts'

const SERVICE = '/api/client/vocaret/publishing'
const billingQuote = { unitPrice: 2, priceVersion: 1 }

async function open(t: TestContext, works = 1) {
  const workshop = await openWorkshop(t)
  const records = openRecords(t)
  const entries = Array.from({ length: works }, (_, at) => {
    records.addWork(`work-${at}`)
    return { workId: `work-${at}`, draft: aDraft({ accountIds: ['douyin'] }) }
  })
  const start = () => {
    const publishing = new Publishing(join(records.folder, 'publishing'), records.sources)
    return { publishing, credits: new PublishCredits(publishing, workshop.account) }
  }
  /** What each delivery has cost, and what the server says of it. */
  const paid = async () => {
    const { ledger, publishHolds } = await workshop.insight()
    return Object.values(publishHolds).map(({ delivery_id, status }) => {
      const sum = ledger.filter(row => row.reference === delivery_id).reduce((total, { delta }) => total + delta, 0)
      return [status, sum || 0]
    })
  }
  return { ...workshop, ...records, entries, start, paid, ...start() }
}

test('credits are held before a delivery exists, and follow what becomes of it', async t => {
  const { publishing, credits, entries, paid, insight } = await open(t, 5)
  const [sent, dropped, denied, lost, waiting] = await credits.enqueueBatch(entries, { billingQuote })
  assert.deepEqual(await paid(), Array(5).fill(['held', -2]))
  const holds = Object.values((await insight()).publishHolds)
  assert.equal(sent!.billing!.contentHash, holds[0]!.content_hash)

  publishing.update(sent!.id, { status: 'submitting' })
  publishing.update(sent!.id, { status: 'published' })
  cancelMany(publishing, [dropped!.id])
  for (const { id } of [denied!, lost!]) publishing.update(id, { status: 'unknown' })
  reconcile(publishing, denied!.id, false)
  cancelMany(publishing, [lost!.id])
  await credits.flush()
  const [settled, released, held] = [
    ['settled', -2],
    ['released', 0],
    ['held', -2],
  ]
  assert.deepEqual(await paid(), [settled, released, released, held, held], 'an open question keeps its credits')

  await credits.guard(denied!.id)
  assert.deepEqual((await paid())[2], held, 'who goes on after "not published" pays for one more try')
  await credits.recover()
  assert.deepEqual((await paid())[2], held)
  reconcile(publishing, lost!.id, true)
  await credits.flush()
  assert.deepEqual((await paid())[3], settled)

  for (const { id } of [sent!, dropped!]) await assert.rejects(credits.guard(id), /当前发布任务不能再次执行/)
  publishing.update(waiting!.id, { reviewBeforePublish: true })
  await credits.guard(waiting!.id)
  publishing.update(waiting!.id, { draft: { ...waiting!.draft, title: '另一个标题' } })
  await assert.rejects(credits.guard(waiting!.id), /发布计费记录未匹配/)
})

test('a refusal writes nothing and leaves the way free for the next try', async t => {
  const { publishing, credits, entries, setBalance, paid, control } = await open(t, 2)
  const enqueue = (quote: object | undefined = billingQuote) => credits.enqueueBatch(entries, { billingQuote: quote })
  await setBalance(3)
  await assert.rejects(enqueue(), { code: 'INSUFFICIENT_BALANCE', balance: 3, required: 4 })
  await setBalance(4)
  await control('publish-price', { unit_price: 1, price_version: 2 })
  await assert.rejects(enqueue(), { code: 'PRICE_CHANGED', unitPrice: 1, priceVersion: 2 })
  await assert.rejects(enqueue({}), { code: 'PUBLISH_QUOTE_REQUIRED' })
  assert.deepEqual([publishing.deliveries(), await paid()], [[], []])
  assert.equal((await enqueue({ unitPrice: 1, priceVersion: 2 })).length, 2)
})

test('whatever is lost between us and the server: a delivery without credits never, credits without a delivery not for long', async t => {
  const faults = [
    { done: true, how: 'drop' },
    { done: false, how: 'drop' },
    { how: { spoil: 'content_hash' } },
    { how: { status: 500 } },
  ] as const
  for (const fault of faults)
    await t.test(JSON.stringify(fault), async t => {
      const { publishing, credits, entries, paid, fault: breakNext, start } = await open(t, 2)
      await breakNext({ endpoint: `${SERVICE}/reserve-batch`, ...fault })
      await assert.rejects(credits.enqueueBatch(entries, { billingQuote }))
      assert.deepEqual(publishing.deliveries(), [])
      const [first, second] = await credits.enqueueBatch(entries, { billingQuote })
      assert.deepEqual((await paid()).slice(-2), Array(2).fill(['held', -2]))
      assert.ok((await paid()).slice(0, -2).every(([status]) => status === 'released'))

      for (const action of ['settle', 'release']) await breakNext({ endpoint: `${SERVICE}/${action}`, ...fault })
      publishing.update(first!.id, { status: 'published' })
      cancelMany(publishing, [second!.id])
      await credits.flush()
      assert.deepEqual(await start().credits.recover(), { pending: 0 })
      assert.deepEqual((await paid()).slice(-2), [
        ['settled', -2],
        ['released', 0],
      ])
    })
})

test('a full disk after the hold gives the credits back; a damaged ledger stops everything and stays', async t => {
  const { publishing, credits, entries, paid, folder, start } = await open(t)
  const { change } = publishing
  publishing.change = () => {
    throw new Error('disk full')
  }
  await assert.rejects(credits.enqueueBatch(entries, { billingQuote }), /disk full/)
  assert.deepEqual(await paid(), [['released', 0]])
  publishing.change = change
  writeFileSync(join(folder, 'publishing', 'publish-billing.json'), '{"version":1}')
  assert.throws(start, /发布计费记录损坏，请保留数据并联系支持/)
})

test('a fee that a full disk kept from the ledger is told as soon as there is room', async t => {
  const { publishing, credits, entries, paid, folder } = await open(t)
  const [delivery] = await credits.enqueueBatch(entries, { billingQuote })
  const ledger = join(folder, 'publishing', 'publish-billing.journal')
  renameSync(ledger, `${ledger}.kept`)
  mkdirSync(ledger)
  publishing.update(delivery!.id, { status: 'published' })
  await credits.flush()
  assert.deepEqual(await paid(), [['held', -2]])
  rmdirSync(ledger)
  renameSync(`${ledger}.kept`, ledger)
  await credits.flush()
  assert.deepEqual(await paid(), [['settled', -2]])
})

test('what is held is given back, though this device has forgotten its name, or the deliveries are gone', async t => {
  const { publishing, credits, entries, paid, account, folder, start } = await open(t, 3)
  const [first] = await credits.enqueueBatch(entries.slice(0, 1), { billingQuote })
  const [sent] = await credits.enqueueBatch(entries.slice(1), { billingQuote })
  Object.assign(account, { device: 'another' })
  cancelMany(publishing, [first!.id])
  await credits.flush()
  const held = ['held', -2]
  assert.deepEqual(await paid(), [['released', 0], held, held])

  const offline = t.mock.method(account, 'request', async () => {
    throw new Error('fetch failed', { cause: 'offline' })
  })
  publishing.update(sent!.id, { status: 'submitting' })
  publishing.update(sent!.id, { status: 'published' })
  await credits.flush()
  offline.mock.restore()
  rmSync(join(folder, 'publishing', 'publishing.json'))
  await start().credits.recover()
  assert.deepEqual((await paid()).slice(1), [
    ['settled', -2],
    ['released', 0],
  ])
})

test('a backup from before a post was paid asks the user whether it is there, and is not paid again', async t => {
  const { publishing, credits, entries, paid, folder, start } = await open(t)
  const [delivery] = await credits.enqueueBatch(entries, { billingQuote })
  const { id } = delivery!
  const [place, backup] = [join(folder, 'publishing'), join(folder, 'backup')]
  cpSync(place, backup, { recursive: true })
  publishing.update(id, { status: 'submitting' })
  publishing.update(id, { status: 'published' })
  await credits.flush()
  rmSync(place, { recursive: true })
  renameSync(backup, place)
  const restored = start()
  await assert.rejects(restored.credits.guard(id), /请查看抖音作品列表后确认结果/)
  assert.equal(restored.publishing.delivery(id).status, 'unknown')
  reconcile(restored.publishing, id, false)
  await restored.credits.guard(id)
  assert.deepEqual(await paid(), [['settled', -2]])
})

test('a look that nobody ordered costs nothing', async t => {
  const { publishing, credits, entries, paid } = await open(t)
  const [{ id, workId }] = (await credits.enqueueBatch(entries, { billingQuote })) as [Delivery]
  const again = { reviewBeforePublish: true, reviewAfterAttempt: true, uploadSession: 'window', uploadWorkId: workId }
  publishing.update(id, again)
  publishing.update(id, { status: 'review', ...nativeReviewReady(publishing.delivery(id)) })
  cancelMany(publishing, [id])
  await credits.flush()
  assert.deepEqual(await paid(), [['released', 0]])
})

test('a fee is due once a publication stands ready for the look that the user asked for, whatever comes then', async t => {
  const { publishing, credits, entries, paid } = await open(t)
  const [delivery] = await credits.enqueueBatch(entries, { billingQuote, reviewBeforePublish: true })
  const { id, workId } = delivery as Delivery
  publishing.update(id, { uploadSession: 'window', uploadWorkId: workId })
  publishing.update(id, { status: 'review', ...nativeReviewReady(publishing.delivery(id)) })
  cancelMany(publishing, [id])
  await credits.flush()
  assert.deepEqual(await paid(), [['settled', -2]])
})
