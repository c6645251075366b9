/*
 * Checks how publishing defaults are started, saved and offered for choosing, using the real
 * platform metadata, so a change of the metadata can break these expectations too. The helpers
 * `choices` and `shown` turn settings into the names a user reads, and the tests compare those.
 * Catalogs are made up in place to play accounts with known, unknown and refused permissions.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import '../../../../test/page/connect.ts'
import type { AccountPublishDefaults, BilibiliCatalog } from '../../../shared/publishing/account.ts'
import { checkedAccountPublishDefaults } from '../../../shared/publishing/platform-settings.ts'
import { type PlatformId, platformIds, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { isGranted, savedValues, settingChoices, startingValues } from './default-settings.ts'

/** The names of what can be chosen; in brackets what can't. */
const choices = (
  platform: PlatformId,
  key: string,
  values: AccountPublishDefaults = {},
  catalogs: BilibiliCatalog[] = [],
) =>
  settingChoices(platform, key, startingValues(platform, values), catalogs)!.map(({ name, disabled }) =>
    disabled ? `(${name})` : name,
  )
/**
 * For each field of the platform, the name of the choice in force; a setting written as free text
 * has no choices and gives `undefined`.
 */
const shown = (platform: PlatformId, values?: AccountPublishDefaults) => {
  const all = startingValues(platform, values)
  return platformMetadata[platform].accountFields.map(
    key => settingChoices(platform, key, all, [])?.find(({ value }) => value === all[key])?.name,
  )
}

test('an account begins with what its platform usually does, and every such beginning can be saved', () => {
  assert.deepEqual(shown('xiaohongshu'), ['公开', 'AI 生成', '不声明', '所有人可评论'])
  // Only `audienceMode` was saved here; `startingValues` takes it over as the visibility.
  assert.deepEqual(shown('xiaohongshu', { audienceMode: 'friends' })[0], '互关好友可见')
  assert.deepEqual(shown('douyin'), ['公开', '允许', '不添加声明'])
  // There is nothing to compare: the test fails if the check throws for any platform's starting
  // values.
  for (const platform of platformIds)
    checkedAccountPublishDefaults(platform, savedValues(platform, startingValues(platform)))
})

test('what was chosen earlier stays when something else is changed', () => {
  const earlier = { collection: '茶', declaration: 'original' }
  const values = { ...startingValues('douyin', earlier), visibility: 'private' }
  // Laying the earlier choices over the result changes nothing, which proves that they are still
  // in it beside the new visibility.
  assert.deepEqual(
    { ...savedValues('douyin', values), ...earlier, visibility: 'private' },
    savedValues('douyin', values),
  )
  // `original` can't be chosen anew, so it is put in front as a disabled entry instead of
  // vanishing.
  assert.deepEqual(choices('douyin', 'declaration', earlier), ['(原设置（暂不支持）)', '不添加声明', 'AI 生成'])
  assert.ok(!('watermark' in savedValues('bilibili', startingValues('bilibili'))), 'the platform decides')
})

test('only what every account is known to be allowed can be chosen anew', () => {
  const lists = { partitions: [{ id: 21, name: '日常', parentName: '生活' }], statements: [{ id: '-1', name: '无' }] }
  const may: BilibiliCatalog = { ...lists, permissions: { dolby: true, privateVisibility: true } }
  const unknown: BilibiliCatalog = { ...lists }
  const mayNot: BilibiliCatalog = { ...lists, permissions: { dolby: false } }
  // No catalog or one silent account leaves the answer open; a single refusal settles it, whatever
  // the others say.
  assert.deepEqual(
    [[], [may], [may, unknown], [may, unknown, mayNot]].map(catalogs => isGranted('dolby', catalogs)),
    [undefined, true, undefined, false],
  )
  assert.deepEqual(choices('bilibili', 'visibility'), ['公开', '(仅自己)'])
  assert.deepEqual(choices('bilibili', 'visibility', {}, [may]), ['公开', '仅自己'])
  // Two accounts offering the same partition give one entry, as entries are merged by id.
  assert.deepEqual(choices('bilibili', 'partitionId', {}, [may, may]), ['请选择', '生活 / 日常'])
  // The catalog's own entry for no statement (`-1`) gives way to the fixed one.
  assert.deepEqual(choices('bilibili', 'creationStatementId', {}, [may]), ['不添加声明'])
  assert.deepEqual(choices('bilibili', 'watermark', { copyright: 'repost' }), ['跟随平台', '(添加水印)', '不添加水印'])
})
