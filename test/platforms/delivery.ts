import type { Delivery } from '../../src/shared/publishing/delivery.ts'
import type { DraftContent, PublishSettings } from '../../src/shared/publishing/draft.ts'

const settings: PublishSettings = {
  visibility: 'public',
  allowDownload: true,
  scheduleAt: '',
  declaration: '',
  bilibili: { copyright: 'original', partitionId: '', source: '', creationStatementId: '' },
  location: '',
  collection: '',
  hotspot: '',
}

export const aDraft = (values: Partial<DraftContent> = {}, chosen: Partial<PublishSettings> = {}): DraftContent => ({
  title: '手冲咖啡的三个误区',
  description: '水温不是越高越好',
  tags: [],
  accountIds: ['account'],
  coverId: '',
  coverIds: { portrait: '', landscape: '' },
  coverTime: 0,
  settings: { ...settings, ...chosen },
  chapters: [],
  ...values,
})

/** One work on its way to one account. */
export const aDelivery = (values: Partial<Delivery> = {}): Delivery => ({
  id: 'delivery',
  batchId: 'batch',
  owner: 'owner',
  repeatOf: [],
  workId: 'work',
  projectId: 'project',
  projectName: '咖啡',
  accountId: 'account',
  accountName: '春日咖啡',
  platform: 'douyin',
  reviewBeforePublish: false,
  draft: aDraft(),
  source: { size: 1, mtime: 1 },
  status: 'queued',
  message: '',
  createdAt: 1,
  updatedAt: 1,
  ...values,
})
