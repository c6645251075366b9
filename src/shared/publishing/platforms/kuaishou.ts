/*
 * Describes 快手 as plain data, which `complete` in platforms.ts turns into the lists that the other
 * modules read.
 */
import type { PlatformRecord } from './spec.ts'

/**
 * `complete` adds 'scheduleAt' to `fields`, and both `automated` settings to the supported and
 * account fields. `satisfies` keeps those two names literal for `OwnSetting`; a type annotation
 * would widen them to every extra setting.
 */
export const kuaishou = {
  name: '快手',
  fullName: '快手',
  limits: { title: 30, description: 500, tags: 4, tagLength: 30, combined: 500 },
  words: {
    shows: 'everything',
    topics: '话题',
    leastTopics: 0,
    separator: /[#\s]/,
    description: '作品简介',
    countsAll: true,
  },
  fields: ['visibility', 'allowDownload', 'declaration'],
  accountFields: ['visibility', 'allowDownload', 'declaration'],
  visibility: ['public', 'friends', 'private'],
  declaration: ['', 'ai'],
  cover: 'video-ratio',
  defaults: {},
  offers: ['authorDeclaration', 'location', 'allowSameFrame', 'showNearby', 'pkCover', 'authorService', 'activity'],
  automated: ['allowSameFrame', 'showNearby'],
  statements: ['', 'ai', 'fiction', 'opinion', 'repost'],
  takes: {},
  schedule: { minHours: 1, maxDays: 14 },
  records: { prefix: 'kuaishou', coverCheck: 'kuaishouCoverCheck' },
  looksAt: 'form',
} satisfies PlatformRecord
