/*
 * Checks how the queue sorts, opens, offers actions and explains waiting. Rows are made from a few
 * fields each, passed to the functions of `queue.ts` and `statuses.ts`, and compared by id, tab or
 * the Chinese words on the buttons. Nothing is drawn and no state is shared between the tests, so
 * the expected words are the ones a user reads.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import '../../../../../test/page/connect.ts'
import { aDelivery } from '../../../../../test/platforms/delivery.ts'
import type { Delivery } from '../../../../shared/publishing/delivery.ts'
import { blockedBy, firstTab, firstTabs, queuePage, shortTitle } from './queue.ts'
import { nameOf, shownOf } from './statuses.ts'

/**
 * The id is the place in the list, so expected orders can be read as indexes; a row that brings
 * its own id overrides it.
 */
const each = (...rows: Partial<Delivery>[]) => rows.map((row, at) => aDelivery({ id: `${at}`, ...row }))

test('what waits longest stands first, and of what is over the newest', () => {
  const ids = (...asked: Parameters<typeof queuePage>) => queuePage(...asked).rows.map(({ id }) => id)
  const published = each(
    { status: 'published', createdAt: 3, updatedAt: 4 },
    { status: 'published', createdAt: 1, updatedAt: 9 },
    { status: 'queued', createdAt: 2 },
    { status: 'queued', createdAt: 1 },
    { status: 'queued', createdAt: 1 },
  )
  // Row 1 was created first but updated last (9 against 4), so this order holds only if
  // `updatedAt` decides.
  assert.deepEqual(ids(published, 'published', 0), ['1', '0'])
  // Rows 3 and 4 have the same `createdAt`; the smaller id goes first, which keeps the order
  // steady from one drawing to the next.
  assert.deepEqual(ids(published, 'pending', 0), ['3', '4', '2'])

  const eleven = each(...Array<Partial<Delivery>>(11).fill({ status: 'review' }))
  // Eleven rows at ten a page leave one on page 1. With ten there is only page 0, so the wanted
  // page 1 falls back to it.
  assert.deepEqual(
    [queuePage(eleven, 'attention', 1).rows.length, queuePage(eleven.slice(1), 'attention', 1).page],
    [1, 0],
    'the last page goes with its last row',
  )
})

test('the queue opens where something happens', () => {
  const open = (order: keyof typeof firstTabs, ...list: Delivery['status'][]) =>
    firstTab(each(...list.map(status => ({ status }))), firstTabs[order])
  assert.equal(open('opened', 'queued', 'unknown', 'uploading'), 'active')
  // The same two rows open different tabs: 'opened' asks for attention before pending, 'sent' the
  // other way round.
  assert.equal(open('opened', 'queued', 'unknown'), 'attention')
  assert.equal(open('sent', 'queued', 'unknown'), 'pending')
  // A published row is in none of the tabs asked for, so the fallback answers.
  assert.equal(open('opened', 'published'), 'active')
})

test('each delivery offers what can still be done about it, and nothing that could send it twice', () => {
  // The session and work of the upload match those of the review surface here. One of the cases
  // below changes only `reviewSurfaceSession`, and confirming turns into preparing again.
  const ready: Partial<Delivery> = {
    status: 'review',
    reviewBeforePublish: true,
    preparedForReview: true,
    reviewSurfaceKind: 'native',
    uploadSession: 's',
    uploadWorkId: 'work',
    reviewSurfaceSession: 's',
    reviewSurfaceWorkId: 'work',
    reviewSurfaceAccountId: 'account',
  }
  // The expected names start with the cancel step, if there is one, followed by the steps in their
  // order, so the likeliest comes last.
  const cases: [Partial<Delivery>, string[]][] = [
    [{ status: 'queued' }, ['取消任务']],
    [{ status: 'submitting' }, []],
    [{ status: 'published' }, []],
    [{ status: 'login_required' }, ['取消任务', '打开登录页面', '继续发布']],
    [ready, ['取消任务', '查看发布页面', '确认发布']],
    [{ ...ready, reviewSurfaceSession: 'older' }, ['取消任务', '查看发布页面', '继续准备']],
    [{ status: 'review', reviewReason: 'platform_settings' }, ['取消任务', '打开平台确认设置']],
    [{ status: 'verification_required', verificationKind: 'sms' }, ['取消等待', '输入验证码']],
    [{ status: 'verification_required', verificationKind: 'security' }, ['取消等待', '完成验证']],
    [{ status: 'interrupted', verificationInterrupted: true }, ['取消等待', '继续发布']],
    [{ status: 'unknown' }, ['取消任务', '确认结果', '核对结果']],
    [{ status: 'canceled' }, []],
    [{ status: 'canceled', cancellationNeedsReconcile: true }, ['确认平台结果']],
    [{ status: 'of a later version' as never }, []],
  ]
  for (const [values, names] of cases) {
    const delivery = aDelivery(values)
    const { cancel, steps = [] } = shownOf(delivery)
    assert.deepEqual(
      [...(cancel ? [cancel] : []), ...steps].map(step => nameOf(step, delivery)),
      names,
      values.status,
    )
  }
})

test('a delivery that has no room in its account leads to what keeps it', () => {
  const cancelled = { status: 'canceled', cancellationNeedsReconcile: true } as const
  // A single unknown delivery leaves room, while two open ones fill the account, and the first of
  // them names the tab. A plainly canceled one and one of another account take no place. A login
  // that is required blocks alone.
  const cases: [others: Partial<Delivery>[], where: string][] = [
    [[{ status: 'unknown' }], ''],
    [[{ status: 'unknown' }, { status: 'canceled' }, { status: 'unknown', accountId: 'other' }], ''],
    [[{ status: 'unknown' }, cancelled], '待处理'],
    [[cancelled, cancelled], '已取消'],
    [[{ status: 'login_required' }], '待处理'],
  ]
  for (const [others, where] of cases) {
    const [delivery, ...rest] = each({ status: 'queued' }, ...others)
    // Takes the tab's name from between the quotation marks; no sentence at all gives an empty
    // string.
    assert.equal(/“(.+)”/.exec(blockedBy(delivery!, [delivery!, ...rest]))?.[1] ?? '', where)
  }
})

test('a long title ends between two characters', () => {
  assert.equal(shortTitle('一'.repeat(30)), `${'一'.repeat(24)}…`)
  // One visible character made of several code points: 24 of them just fit, though the string's
  // `length` is far greater.
  const family = '👨‍👩‍👧'
  assert.equal(shortTitle(family.repeat(24)), family.repeat(24))
})
