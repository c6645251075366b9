import { randomUUID } from 'node:crypto'
import type { Delivery, DeliveryBilling } from '../../../shared/publishing/delivery.ts'
import type { PublishDraft } from '../../../shared/publishing/draft.ts'
import { checkedDraft } from '../../../shared/publishing/draft-fields.ts'
import { accountDrafts } from '../../../shared/publishing/issues.ts'
import { isRecord } from '../../../shared/publishing/platform-settings.ts'
import { checkedPublishOptions } from '../../platforms/engine/review.ts'
import { hasCovers } from './covers.ts'
import type { Publishing } from './publishing.ts'
import { putDrafts, validated } from './save-draft.ts'
import { projectOf } from './works.ts'

// Works on their way to accounts: planned as a whole, so that credits can be held for exactly these deliveries, and
// then written in one go, if everything is still as it was.

const LIMIT = 100

export interface PublishBatchPlan {
  owner: string
  rows: PublishDraft[]
  jobs: Delivery[]
}

/** Plans that can be committed, once, as they were made. */
const plans = new WeakMap<PublishBatchPlan, string>()

/** Checks everything and writes nothing. */
export function planBatch(publishing: Publishing, entries: unknown, options?: unknown): PublishBatchPlan {
  const { reviewBeforePublish } = checkedPublishOptions(options)
  if (!Array.isArray(entries) || !entries.length || entries.length > LIMIT) throw new Error('请选择 1–100 个作品')
  const ids = entries.map(entry => (isRecord(entry) && typeof entry.workId === 'string' ? entry.workId : undefined))
  if (ids.includes(undefined) || new Set(ids).size < ids.length) throw new Error('批量作品不能重复')
  const batch = { batchId: randomUUID(), reviewBeforePublish }
  const rows = entries.map(({ workId, draft }) => validated(publishing, workId, draft))
  const jobs = rows.flatMap(draft => planWork(publishing, draft, batch))
  if (jobs.length > LIMIT) throw new Error('单次最多创建 100 条账号发布任务')
  const plan = { owner: publishing.owner(), rows, jobs }
  plans.set(plan, JSON.stringify(plan))
  return plan
}

function planWork(
  publishing: Publishing,
  draft: PublishDraft,
  batch: Pick<Delivery, 'batchId' | 'reviewBeforePublish'>,
): Delivery[] {
  const { workId, owner, accountIds } = draft
  if (!accountIds.length) throw new Error('请选择至少一个发布账号')
  const accounts = accountIds.map(id => publishing.sources.account(id))
  const drafts = accountDrafts(draft, accounts)
  const { size, mtime } = publishing.work(workId).stamp
  if (!hasCovers(publishing, draft)) throw new Error('封面图片已移动或删除，请重新选择')
  const project = projectOf(publishing.sources.works, workId)
  const earlier = publishing.deliveries().filter(one => one.workId === workId)
  const now = Date.now()
  return accounts.map((account, at) => ({
    id: randomUUID(),
    batchId: batch.batchId,
    owner,
    repeatOf: earlier.filter(({ accountId }) => accountId === account.id).map(({ id }) => id),
    workId,
    ...project,
    accountId: account.id,
    accountName: account.name,
    ...(account.platformUserId && { platformUserId: account.platformUserId }),
    ...(account.platformName && { platformName: account.platformName }),
    platform: account.platform,
    reviewBeforePublish: batch.reviewBeforePublish,
    draft: { ...checkedDraft(drafts[at]), accountIds: [account.id] },
    source: { size, mtime },
    status: 'queued',
    message: batch.reviewBeforePublish ? '等待上传，检查后发布' : '等待发布',
    createdAt: now,
    updatedAt: now,
  }))
}

/** Writes a plan's drafts and deliveries, each with the credits that are held for it. */
export function commitBatch(
  publishing: Publishing,
  plan: PublishBatchPlan,
  { billing }: { billing?: ReadonlyMap<string, DeliveryBilling> } = {},
): Delivery[] {
  if (plans.get(plan) !== JSON.stringify(plan) || plan.owner !== publishing.owner())
    throw new Error('发布计划已变化，请重新检查后发布')
  for (const { workId, accountId, platform, source, draft } of plan.jobs) {
    const { size, mtime } = publishing.work(workId).stamp
    if (size !== source.size || mtime !== source.mtime || publishing.sources.account(accountId).platform !== platform)
      throw new Error('作品或发布账号已变化，请重新检查')
    if (!hasCovers(publishing, draft)) throw new Error('封面图片已变化，请重新检查')
  }
  const jobs = plan.jobs.map(job => {
    const held = billing?.get(job.id)
    return held ? { ...job, billing: held } : job
  })
  publishing.change([], state => {
    putDrafts(state, plan.rows)
    state.deliveries = [...state.deliveries, ...jobs]
  })
  plans.delete(plan)
  return jobs
}
