/*
 * Checks how a work's time is normalized, found among older per-platform times and written back,
 * then the limits within which a platform takes it.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import * as schedule from './schedule.ts'

const ten = '2026-03-01T10:00:00.000Z'
const eleven = '2026-03-01T11:00:00.000Z'

test('a work has one time, to the minute', () => {
  assert.equal(schedule.normalize('2026-03-01T18:05:59.999+08:00'), '2026-03-01T10:05:00.000Z')
  assert.equal(schedule.normalize(''), '')
  assert.throws(() => schedule.normalize('tomorrow'), { message: '定时发布时间无效' })

  const rows = (douyin: string, kuaishou: string) => ({
    douyin: { scheduleAt: douyin },
    kuaishou: { scheduleAt: kuaishou, title: '标题' },
  })
  // Seconds are cut before comparing, so 10:00:30 and 10:00:00 are one time and no conflict.
  assert.deepEqual(schedule.resolve({ platforms: rows(ten, '2026-03-01T10:00:30Z') }), {
    scheduleAt: ten,
    conflict: false,
  })
  assert.deepEqual(schedule.resolve({ platforms: rows(ten, eleven) }), { scheduleAt: '', conflict: true })
  // The work's own time wins before any row is read.
  assert.deepEqual(schedule.resolve({ scheduleAt: ten, platforms: rows(eleven, eleven) }).scheduleAt, ten)
  // With the scope 'work', an empty time means at once, so differing rows no longer conflict.
  assert.deepEqual(schedule.resolve({ scheduleScope: 'work', scheduleAt: '', platforms: rows(ten, eleven) }), {
    scheduleAt: '',
    conflict: false,
  })
  // Each row loses only its time; its other fields, like the title, survive.
  assert.deepEqual(schedule.apply({ platforms: rows(ten, eleven) }, eleven), {
    scheduleAt: eleven,
    scheduleScope: 'work',
    platforms: { douyin: {}, kuaishou: { title: '标题' } },
  })
})

test('a time is refused that its platform would refuse', () => {
  // A fixed whole minute, since `normalize` cuts seconds and would otherwise shift the exact edges
  // below.
  const now = Date.parse(ten)
  const after = (minutes: number) => new Date(now + minutes * 60_000).toISOString()
  const window = '抖音定时发布需提前 2 小时，最多提前 14 天；请调整发布时间'
  // Both edges of a window belong to it: 120 minutes fit 抖音's 2 hours and 119 don't; 14 days fit,
  // one minute more doesn't.
  const cases: [Parameters<typeof schedule.issues>[0], string, string[]][] = [
    ['douyin', '', []],
    ['douyin', after(120), []],
    ['douyin', after(119), [window]],
    ['douyin', after(14 * 1440), []],
    ['douyin', after(14 * 1440 + 1), [window]],
    ['kuaishou', after(60), []],
    ['bilibili', after(1), []],
    ['bilibili', after(0), ['定时发布请选择未来时间']],
    ['channels', 'tomorrow', ['定时发布时间无效']],
  ]
  for (const [platform, time, issues] of cases) assert.deepEqual(schedule.issues(platform, time, now), issues, time)
})
