import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DeliveryView } from '../../../shared/publishing/delivery.ts'
import { shortTime } from '../../kit/format.ts'
import { publishCanConfirm, publishStatusLabel } from './delivery-status.ts'

const NOW = Date.parse('2025-04-18T10:00:00Z')

const delivery = (fields: Partial<DeliveryView>): DeliveryView =>
  ({
    id: 'd',
    workId: 'w',
    accountId: 'a',
    platform: 'channels',
    status: 'queued',
    message: '',
    ...fields,
  }) as DeliveryView

/** A page of 视频号 that the user asked to see before it goes out. */
const filled: Partial<DeliveryView> = {
  status: 'review',
  reviewReason: 'user',
  reviewBeforePublish: true,
  channelsPublicationMode: 'api',
  reviewSurfaceKind: 'mounted-api',
  reviewPageToken: '12345678',
  preparedForReview: true,
  uploadSession: 's',
  uploadWorkId: 'w',
  reviewSurfaceSession: 's',
  reviewSurfaceWorkId: 'w',
  reviewSurfaceAccountId: 'a',
}

test('a prepared delivery can go out only from the very page that was filled for it', () => {
  assert.equal(publishCanConfirm(delivery(filled)), true)
  const others: Partial<DeliveryView>[] = [
    { reviewPageToken: '1234567' },
    { reviewSurfaceKind: 'native' },
    { platform: 'douyin' },
    { reviewSurfaceAccountId: 'b' },
    { uploadWorkId: 'x' },
    { reviewReason: 'platform_settings' },
    { message: '请选择匹配话题后继续' },
    { status: 'queued' },
  ]
  for (const changed of others)
    assert.equal(publishCanConfirm(delivery({ ...filled, ...changed })), false, JSON.stringify(changed))
})

test('the state of a delivery tells what it waits for', () => {
  const labels: [Partial<DeliveryView>, string][] = [
    [filled, '待检查'],
    [{ ...filled, reviewPageToken: '1234567' }, '待准备'],
    [{ ...filled, message: '请先处理好竖封面' }, '待处理封面'],
    [{ status: 'review', message: '封面未通过' }, '待处理封面'],
    [{ status: 'review', reviewReason: 'topic' }, '需处理'],
    [{ status: 'submitting', publicationConfirmation: { phase: 'confirming', attemptId: '', startedAt: 0 } }, '确认中'],
    [{ status: 'submitting', message: '请完成短信验证' }, '待验证码'],
    [{ status: 'verification_required', verificationKind: 'sms' }, '待验证码'],
    [{ status: 'verification_required', verificationKind: 'security' }, '待验证'],
    [
      { status: 'published', draft: { settings: { scheduleAt: '2025-04-19T10:00:00Z' } } as never },
      `已定时 ${shortTime(Date.parse('2025-04-19T10:00:00Z'))}`,
    ],
    [{ status: 'published', draft: { settings: { scheduleAt: '' } } as never }, '已发布'],
    [{ status: 'of a later version' as never }, '待处理'],
  ]
  for (const [fields, label] of labels) assert.equal(publishStatusLabel(delivery(fields), NOW), label)
})
