import assert from 'node:assert/strict'
import test from 'node:test'
import { unsupportedSettings } from './extra-settings.ts'
import { checkedAccountPublishDefaults, checkedPlatformSettings } from './platform-settings.ts'
import { type PlatformId, platformMetadata } from './platforms.ts'

test('each platform takes its own settings, and what it gave up only in its neutral value', () => {
  const refused: [PlatformId, object, string][] = [
    ['douyin', { title: '春'.repeat(81) }, '抖音标题最多 80 字'],
    ['douyin', { originalStatement: true }, '抖音包含已停用的发布设置，请明确清除旧值'],
    ['channels', { visibility: 'private' }, '视频号包含已停用的发布设置，请明确清除旧值'],
    ['kuaishou', { declaration: 'original' }, '快手声明无效'],
    ['kuaishou', { accountIds: [] }, '快手包含尚未支持的发布设置'],
    ['bilibili', { partitionId: '012' }, 'B站投稿选项无效'],
    ['bilibili', { creationStatementId: '-0' }, 'B站投稿选项无效'],
    ['bilibili', { watermark: 'true' }, '添加水印无效'],
    ['xiaohongshu', { tags: [1] }, '小红书话题无效'],
    ['douyin', { scheduleAt: 'soon' }, '定时发布时间无效'],
  ]
  for (const [platform, row, message] of refused)
    assert.throws(() => checkedPlatformSettings({ [platform]: row }), { message }, message)
  assert.throws(() => checkedPlatformSettings({ weibo: {} }), { message: '发布平台设置无效' })

  const rows = {
    channels: { visibility: 'public', charge: false },
    xiaohongshu: { originalStatement: true, tags: ['#旅行', '旅行', ' '] },
    bilibili: { partitionId: '', creationStatementId: '-1', source: ' 书 ' },
  }
  assert.deepEqual(checkedPlatformSettings(rows), {
    ...rows,
    xiaohongshu: { tags: ['旅行'], originalStatement: true },
    bilibili: { ...rows.bilibili, source: '书' },
  })
  const douyin = checkedPlatformSettings(
    { douyin: { tags: ['甲'], description: '今天 #旅行 出发 # ' } },
    { tags: ['乙'] },
  )
  assert.deepEqual(douyin, { douyin: { tags: ['乙'], description: '今天 出发 #' } })
})

test('an account keeps settings, never words or times', () => {
  assert.deepEqual(checkedAccountPublishDefaults('xiaohongshu', { audienceMode: 'friends' }), {
    visibility: 'friends',
    declaration: 'ai',
    audienceMode: 'friends',
  })
  assert.deepEqual(checkedAccountPublishDefaults('bilibili', { copyright: '', defaultPublishTime: '08:30' }), {
    visibility: 'public',
    copyright: 'original',
    partitionId: '',
    creationStatementId: '-1',
  })
  const refused: [PlatformId, object, string][] = [
    ['douyin', { title: '标题' }, '账号默认设置不能包含视频内容或发布时间'],
    ['kuaishou', { defaultPublishTime: '25:00' }, '默认发布时刻无效'],
    ['kuaishou', { authorDeclaration: 'marketing' }, '内容声明无效'],
    ['douyin', { allowDownload: 'yes' }, '抖音下载权限无效'],
  ]
  for (const [platform, input, message] of refused)
    assert.throws(() => checkedAccountPublishDefaults(platform, input), { message })
})

test('a stored setting that nothing can carry out is named with the value that clears it', () => {
  const cases: [PlatformId, object, [string, unknown][]][] = [
    ['douyin', { location: '西湖', hotspot: '' }, [['位置', '']]],
    ['douyin', { declaration: 'original' }, [['作品声明', '']]],
    ['kuaishou', { allowSameFrame: false, pkCover: true, declaration: 'original' }, [['PK 封面', false]]],
    ['channels', { visibility: 'friends', declaration: 'ai' }, [['可见范围', 'public']]],
    ['xiaohongshu', { visibility: 'friends', audienceMode: 'friends' }, []],
    [
      'xiaohongshu',
      { audienceMode: 'exclude', allowDownload: false },
      [
        ['可见范围', 'public'],
        ['下载权限', true],
      ],
    ],
    ['bilibili', { collection: '合集一', watermark: true, dolby: true }, [['合集', '']]],
  ]
  for (const [platform, settings, rows] of cases)
    assert.deepEqual(
      unsupportedSettings(platform, settings as Record<string, unknown>).map(row => [row.label, row.default]),
      rows,
      JSON.stringify(settings),
    )
})

test('what can be chosen follows from what the publishers do', () => {
  const { xiaohongshu, douyin } = platformMetadata
  const chosen = ['visibility', 'declaration', 'originalStatement', 'allowComment']
  assert.deepEqual(xiaohongshu.accountFields, chosen)
  assert.deepEqual(xiaohongshu.editableFields, ['visibility', 'declaration', 'scheduleAt', ...chosen.slice(2)])
  assert.deepEqual(douyin.unsupportedAccountFields, [
    'collection',
    'authorDeclaration',
    'location',
    'hotspot',
    'crossPost',
  ])
  assert.ok(douyin.legacyFields.includes('charge') && !douyin.legacyFields.includes('location'))
})
