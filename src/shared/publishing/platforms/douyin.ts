/*
 * Holds what is particular to 抖音 as plain data checked against the shared record shape; `complete`
 * in platforms.ts derives the supported, editable and stored field lists from it.
 */
import type { PlatformRecord } from './spec.ts'

/**
 * `takes` narrows `declaration`: 'original' stays a known value but drops out of
 * `editableDeclaration`, leaving '' and 'ai'. The retired 'location', 'collection' and 'hotspot'
 * stay supported, yet can't be edited.
 */
export const douyin = {
  name: '抖音',
  fullName: '抖音',
  limits: { title: 30, description: 1000, tags: 5, tagLength: 30, combined: 1000 },
  words: {
    shows: 'everything',
    topics: '话题',
    leastTopics: 0,
    separator: /[#\s]/,
    description: '作品简介',
    topicsOfWork: true,
  },
  fields: ['visibility', 'allowDownload', 'scheduleAt', 'declaration', 'location', 'collection', 'hotspot'],
  accountFields: ['visibility', 'allowDownload', 'declaration', 'collection'],
  visibility: ['public', 'friends', 'private'],
  declaration: ['', 'original', 'ai'],
  cover: 'portrait+landscape',
  defaults: {},
  offers: ['collection', 'authorDeclaration', 'location', 'hotspot', 'crossPost'],
  automated: [],
  statements: ['', 'ai', 'fiction', 'opinion', 'marketing', 'repost'],
  takes: { declaration: ['', 'ai'] },
  schedule: { minHours: 2, maxDays: 14 },
  records: { prefix: 'douyin', attempt: 'douyinApiCreationId' },
  looksAt: 'form',
} satisfies PlatformRecord
