import assert from 'node:assert/strict'
import { describe, test } from 'node:test'
import { aDelivery } from '../../../../test/platforms/delivery.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { archiveConfirmed } from './attempt-archive.ts'
import { hasSentPublication } from './evidence.ts'
import * as review from './review.ts'

const changed = (delivery: Delivery, values: Partial<Delivery> | undefined): Delivery => ({ ...delivery, ...values })

test('publish options: nothing but a clear yes or no to a look before publishing', () => {
  assert.deepEqual(review.checkedPublishOptions(), { reviewBeforePublish: false })
  assert.deepEqual(review.checkedPublishOptions({ reviewBeforePublish: true }), { reviewBeforePublish: true })
  for (const options of [null, [], 'yes', { reviewBeforePublish: 'yes' }, { reviewBeforePublish: true, price: 0 }])
    assert.throws(() => review.checkedPublishOptions(options), /发布方式无效/)
})

test('which way a delivery may go, and whether the platform may have it', () => {
  const cases: [Partial<Delivery>, { api: boolean; sent: boolean }][] = [
    [{}, { api: true, sent: false }],
    [{ reviewBeforePublish: true }, { api: false, sent: false }],
    [{ checkOnly: true }, { api: false, sent: false }],
    [{ reviewTransport: 'native' }, { api: false, sent: false }],
    [
      { status: 'review', reviewReason: 'user' },
      { api: false, sent: false },
    ],
    // Followed up on the way it went, whatever is wished meanwhile.
    [
      { reviewBeforePublish: true, douyinApiSubmission: { attemptId: 'a' } },
      { api: true, sent: true },
    ],
    [{ douyinApiSubmission: null }, { api: true, sent: false }],
    [{ status: 'verification_required' }, { api: true, sent: true }],
    [
      { platform: 'bilibili', reviewBeforePublish: true },
      { api: true, sent: false },
    ],
    [
      { platform: 'bilibili', bilibiliSubmission: { token: 't' } },
      { api: true, sent: true },
    ],
    [
      { platform: 'bilibili', bilibiliSubmission: { token: 't', guardRejected: true } },
      { api: true, sent: false },
    ],
  ]
  for (const [values, { api, sent }] of cases) {
    const delivery = aDelivery(values)
    assert.equal(review.canUseApiPublication(delivery), api, JSON.stringify(values))
    assert.equal(hasSentPublication(delivery), sent, JSON.stringify(values))
  }
})

describe('an approval holds for the window, the content and the form that the user looked at', () => {
  const approve = { confirm: true, platformReviewed: true } as const
  const prepared = (values: Partial<Delivery> = {}) => {
    const filled = aDelivery({ reviewBeforePublish: true, uploadSession: 'w1', uploadWorkId: 'work', ...values })
    return changed(filled, { status: 'review', ...review.nativeReviewReady(filled) })
  }

  test('on the full form', () => {
    const delivery = prepared()
    assert.ok(review.needsPublishReview(delivery))
    const approved = changed(delivery, review.approvePublishReview(delivery, approve))
    assert.equal(review.needsPublishReview(approved), false)
    const elsewhere = { uploadSession: 'w2' }
    const edited = { draft: { ...approved.draft, title: '别的标题' } }
    const rendered = { source: { size: 2, mtime: 2 } }
    for (const change of [elsewhere, edited, rendered, { derivedCoverIds: {} }, { checkOnly: true }])
      assert.ok(review.needsPublishReview(changed(approved, change)), JSON.stringify(change))

    const nothingPrepared = changed(delivery, review.invalidatePublishReview(delivery))
    const refused: [Delivery, Parameters<typeof review.approvePublishReview>[1], RegExp][] = [
      [nothingPrepared, approve, /尚未完成准备/],
      [changed(delivery, edited), approve, /尚未完成准备/],
      [changed(delivery, { status: 'unknown' }), approve, /尚未完成准备/],
      [delivery, { platformReviewed: true }, /请确认本次发布内容/],
      [delivery, { ...approve, reviewDraftSnapshot: 'older' }, /画面已更新/],
    ]
    for (const [stands, approval, message] of refused)
      assert.throws(() => review.approvePublishReview(stands, approval), message)
  })

  test("on a form that the page's services filled", () => {
    const filled = prepared({ platform: 'channels', channelsPublicationMode: 'api' })
    const ready = (length: number) => review.mountedApiReviewReady(filled, 't'.repeat(length))
    for (const length of [7, 129]) assert.throws(() => ready(length), /凭证无效/)
    assert.throws(() => review.mountedApiReviewReady(aDelivery(), 'token-of-the-page'), /凭证无效/)
    ready(128)
    const delivery = changed(filled, ready(8))
    const seen = { ...approve, reviewPageToken: 'tttttttt' }
    assert.throws(() => review.approvePublishReview(delivery, approve), /画面已更新/)
    const approved = changed(delivery, review.approvePublishReview(delivery, seen))
    assert.equal(review.needsPublishReview(approved), false)
    assert.equal(review.approvedApiReviewToken(approved, 'w1'), 'tttttttt')
    assert.equal(review.approvedApiReviewToken(approved, 'w2'), '')
    const filledAnew = changed(approved, { reviewPageToken: 'uuuuuuuu' })
    assert.ok(review.needsPublishReview(filledAnew))
    assert.equal(review.approvedApiReviewToken(filledAnew, 'w1'), '')
  })
})

test('a delivery changes over to the full form only while nothing was sent', () => {
  const onApi = aDelivery({
    status: 'interrupted',
    douyinPublicationMode: 'api',
    reviewBeforePublish: true,
    uploadSession: 'w1',
    douyinApiMedia: { uid: '1' },
  })
  const over = changed(onApi, review.prepareNativeReview(onApi))
  const { status, douyinPublicationMode, uploadSession, douyinApiMedia, reviewBeforePublish } = over
  assert.deepEqual(
    { status, douyinPublicationMode, uploadSession, douyinApiMedia, reviewBeforePublish },
    {
      status: 'queued',
      douyinPublicationMode: 'dom',
      uploadSession: undefined,
      douyinApiMedia: null,
      reviewBeforePublish: true,
    },
  )
  assert.throws(
    () => review.prepareNativeReview(changed(onApi, { douyinApiSubmission: { attemptId: 'a' } })),
    /不能切换发布方式或重复发送/,
  )
  assert.equal(review.prepareNativeReview(aDelivery()), undefined)
})

test("an attempt goes into the history on the user's word about that very attempt, and on nothing else", () => {
  const sent = aDelivery({
    status: 'interrupted',
    verification: 'user',
    verifiedAt: 200,
    douyinApiSubmission: { attemptId: 'a', startedAt: 100 },
    douyinApiResult: { phase: 'unknown' },
    douyinApiMedia: { uid: '1' },
  })
  const archived = changed(sent, archiveConfirmed(sent))
  assert.equal(archived.status, 'queued')
  assert.equal(hasSentPublication(archived), false)
  assert.equal(archived.douyinApiMedia, null)
  assert.deepEqual(archived.douyinApiSubmissionHistory, [
    {
      attemptId: 'a',
      startedAt: 100,
      result: { phase: 'unknown' },
      outcome: 'explicitly-confirmed-not-published',
      verifiedAt: 200,
    },
  ])
  for (const change of [{ verifiedAt: 99 }, { status: 'unknown' as const }, { verification: '' as const }])
    assert.equal(archiveConfirmed(changed(sent, change)), undefined, JSON.stringify(change))
})
