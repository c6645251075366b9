import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import test from 'node:test'
import { aDelivery } from '../../../../test/platforms/delivery.ts'
import { aDraft, openRecords } from '../../../../test/publishing/records.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { journalOf, readJournalled } from '../../base/record-journal.ts'
import { archiveConfirmed } from '../../platforms/engine/attempt-archive.ts'
import { commitBatch, planBatch } from './batch.ts'
import { coverFile, registerCover } from './covers.ts'
import { cancelMany, reconcile } from './outcome.ts'
import { Publishing } from './publishing.ts'
import { putDrafts, saveDraft } from './save-draft.ts'
import { type PublishingState, parts } from './state.ts'

const mine = (values: Partial<Delivery>) => aDelivery({ owner: 'me', ...values })

function withDeliveries(t: test.TestContext, ...deliveries: Partial<Delivery>[]) {
  const records = openRecords(t)
  const { publishing, folder } = records
  publishing.change([], state => {
    state.deliveries = deliveries.map(mine)
  })
  const changed: string[] = []
  publishing.on('changed', ({ id }) => changed.push(id))
  const file = join(folder, 'publishing', 'publishing.json')
  const stored = () => readJournalled(file, parts).document as PublishingState
  const onDisk = () => stored().deliveries
  return { ...records, changed, file, stored, onDisk }
}

test('a change is on disk when the call returns; one that cannot be saved did not happen', t => {
  const { publishing, file, stored, onDisk, changed } = withDeliveries(t, { id: 'a' }, { id: 'b' })
  const live = publishing.delivery('a')
  publishing.update('a', { status: 'uploading', uploadSession: 's' })
  assert.deepEqual([live.status, onDisk()[0]!.status, onDisk()[1]!.status], ['uploading', 'uploading', 'queued'])
  assert.deepEqual(changed, ['a'])

  const journal = journalOf(file)
  renameSync(journal, `${journal}.kept`)
  mkdirSync(journal)
  const before = JSON.stringify(publishing.state)
  assert.throws(() => publishing.update('a', { status: 'submitting', uploadSession: undefined, extra: 1 }))
  assert.throws(() => cancelMany(publishing, ['a', 'b']))
  assert.throws(() => publishing.stopAll())
  assert.equal(JSON.stringify(publishing.state), before)
  assert.equal(publishing.delivery('a'), live)
  rmdirSync(journal)
  renameSync(`${journal}.kept`, journal)
  assert.deepEqual([changed, onDisk()[0]], [['a'], live])
  rmSync(journal) // as if somebody had put back the whole folder
  publishing.update('b', { message: 'x' })
  for (const workId of ['one', 'two', 'one'])
    publishing.change([live], state => {
      putDrafts(state, [{ ...aDraft(), workId, owner: 'me', updatedAt: 1 }])
      live.message = workId
    })
  assert.deepEqual(stored(), publishing.state)
  const workIds = stored().drafts.map(({ workId }) => workId)
  assert.deepEqual([workIds, existsSync(journal)], [['two', 'one'], true])

  publishing.close()
  publishing.update('a', { message: 'what was still under way' })
  assert.deepEqual([JSON.parse(readFileSync(file, 'utf8')), existsSync(journal)], [publishing.state, false])
})

test('after a restart nothing that may have been sent is queued, and a damaged file is left alone', t => {
  const asked = 10
  const douyinCheck = { platform: 'douyin', verificationKind: 'sms', verificationRequestedAt: asked } as const
  const cases: [Partial<Delivery>, Partial<Delivery>][] = [
    [{ status: 'queued' }, { status: 'interrupted' }],
    [
      { status: 'uploading', message: '上传中' },
      { status: 'interrupted', message: '上传中' },
    ],
    [{ status: 'review' }, { status: 'review' }],
    [{ status: 'of a later version' as never }, { status: 'unknown', message: '发布结果需核对' }],
    [{ status: 'canceled', cancelPreviousStatus: 'later' as never }, { cancelPreviousStatus: 'unknown' }],
    [
      { status: 'review', preparedForReview: true, reviewSurfaceSession: 'page' },
      { status: 'review', preparedForReview: false, reviewSurfaceSession: '' },
    ],
    [
      { status: 'submitting', message: '正在投稿，请勿重复提交' },
      { status: 'unknown', message: '发布结果需核对' },
    ],
    [{ status: 'verification_required' }, { status: 'unknown', verificationInterrupted: true }],
    [
      { status: 'unknown', updatedAt: 11, ...douyinCheck },
      { status: 'unknown', verificationInterrupted: true },
    ],
    [{ status: 'unknown', updatedAt: 11, ...douyinCheck, verifiedAt: 12 }, { verificationInterrupted: undefined }],
    [
      { projectId: 'gone', projectName: '' },
      { projectId: 'gone', projectName: '已删除工程' },
    ],
  ]
  const { folder, sources, file } = withDeliveries(t, ...cases.map(([values], at) => ({ ...values, id: String(at) })))
  const again = new Publishing(join(folder, 'publishing'), sources)
  for (const [at, [, expected]] of cases.entries()) {
    const found = again.delivery(String(at))
    assert.deepEqual(Object.fromEntries(Object.keys(expected).map(key => [key, found[key]])), expected)
  }

  for (const damaged of ['{"deliveries":[]}', '{"drafts":[', 'null']) {
    writeFileSync(file, damaged)
    assert.throws(() => new Publishing(join(folder, 'publishing'), sources), {
      message: '发布记录损坏，请保留数据并联系支持',
    })
    assert.equal(readFileSync(file, 'utf8'), damaged)
  }
})

test('what the user has cancelled stays cancelled until the user says how it ended', t => {
  const { publishing, changed } = withDeliveries(t, { id: 'a' }, { id: 'b', status: 'unknown' }, { id: 'c' })
  publishing.update('c', { status: 'submitting' })
  assert.throws(() => cancelMany(publishing, ['a', 'c']), { message: '发布请求已发送，请先核对结果' })
  assert.equal(publishing.delivery('a').status, 'queued')

  const [a, b] = cancelMany(publishing, ['a', 'b', 'a'])
  assert.deepEqual([a!.message, a!.cancelPreviousStatus], ['已取消本次发布，未发送发布请求', 'queued'])
  assert.deepEqual([b!.message, b!.cancellationResult], ['已取消本地发布任务，平台最终结果仍需核对', 'unconfirmed'])
  publishing.update('b', { status: 'published' })
  assert.equal(b!.status, 'canceled')

  assert.throws(() => reconcile(publishing, 'a', true), { message: '只有待核对的记录可以确认结果' })
  assert.throws(() => reconcile(publishing, 'b', 'false'), { message: '只有待核对的记录可以确认结果' })
  reconcile(publishing, 'b', true)
  assert.deepEqual([b!.status, b!.cancellationResult, b!.verification], ['published', 'published', 'user'])
  assert.deepEqual(changed, ['c', 'a', 'b', 'b'])
})

test('what the user found counts, also when the clock was ahead as the post was sent', t => {
  const douyinApiSubmission = { attemptId: 'a', startedAt: Date.now() + 8 * 3_600_000 }
  const { publishing } = withDeliveries(t, { status: 'unknown', douyinApiSubmission })
  assert.equal(archiveConfirmed(reconcile(publishing, 'delivery', false))?.status, 'queued')
})

test('a batch is planned as a whole and written only as it was planned', t => {
  const { publishing, addWork, folder, accounts } = openRecords(t)
  const file = addWork('one')
  addWork('two')
  const entry = (workId: string, ...accountIds: string[]) => ({ workId, draft: aDraft({ accountIds, tags: ['咖啡'] }) })
  const refused: [unknown, string][] = [
    [[], '请选择 1–100 个作品'],
    [[entry('one', 'douyin'), entry('one', 'kuaishou')], '批量作品不能重复'],
    [[entry('one')], '请选择至少一个发布账号'],
    [[entry('one', 'douyin', 'bilibili')], '春日bilibili：请选择 B站投稿分区'],
    [[entry('none', 'douyin')], '任务不存在'],
  ]
  for (const [entries, message] of refused) assert.throws(() => planBatch(publishing, entries), { message })

  accounts.kuaishou!.publishDefaults = { visibility: 'friends' }
  const plan = planBatch(publishing, [entry('one', 'douyin', 'kuaishou'), entry('two', 'douyin')])
  assert.deepEqual(publishing.list(), { drafts: [], deliveries: [] })
  const billing = { version: 1, mode: 'cloud', unitPrice: 5, priceVersion: 1, contentHash: 'x' } as const
  const jobs = commitBatch(publishing, plan, { billing: new Map([[plan.jobs[1]!.id, billing]]) })
  assert.deepEqual(
    jobs.map(({ workId, accountId, draft, billing }) => [workId, accountId, draft.settings.visibility, !!billing]),
    [
      ['one', 'douyin', 'public', false],
      ['one', 'kuaishou', 'friends', true],
      ['two', 'douyin', 'public', false],
    ],
  )
  assert.throws(() => commitBatch(publishing, plan), { message: '发布计划已变化，请重新检查后发布' })
  const again = planBatch(publishing, [entry('one', 'douyin')])
  assert.deepEqual(again.jobs[0]!.repeatOf, [jobs[0]!.id])

  writeFileSync(file, 'another video')
  assert.throws(() => commitBatch(publishing, again), { message: '作品或发布账号已变化，请重新检查' })
  rmSync(join(folder, 'two.mp4'))
  assert.throws(() => planBatch(publishing, [entry('two', 'douyin')]), { message: '请选择已经导出且仍在本机的作品' })
  assert.equal(publishing.deliveries().length, 3)
})

test('everybody sees and uses only what is theirs', t => {
  const { publishing, person, addWork } = openRecords(t)
  addWork('one')
  const cover = registerCover(publishing, 'c'.repeat(36))
  saveDraft(publishing, 'one', aDraft({ accountIds: [], title: '春'.repeat(40), coverId: cover }))
  assert.equal(publishing.list('of-me').drafts[0]!.title.length, 40)
  assert.deepEqual([publishing.list('').drafts, publishing.list('other').drafts], [[], []])

  person.owner = 'you'
  assert.deepEqual(publishing.list(), { drafts: [], deliveries: [] })
  assert.throws(() => coverFile(publishing, cover), { message: '封面不属于当前账号' })
  assert.throws(() => saveDraft(publishing, 'one', aDraft()), { message: '任务不存在' })
  person.owner = undefined
  assert.deepEqual(publishing.deliveries(), [])
  assert.throws(() => publishing.delivery('a'), { message: '请先登录岚音口播账号' })
})
