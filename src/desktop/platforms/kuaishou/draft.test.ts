import assert from 'node:assert/strict'
import { test } from 'node:test'
import shipped from '../../../../config/platforms.json' with { type: 'json' }
import { aDraft } from '../../../../test/platforms/delivery.ts'
import { kuaishouFormText, kuaishouNeedsForm, kuaishouText } from '../../../shared/publishing/post-text.ts'
import { draftIssues } from './draft.ts'
import { staticMirrors } from './mirrors.ts'
import type { KuaishouPageState } from './page-state.ts'
import { settingsIssues } from './settings.ts'

test('one text holds all words, and what 快手 would not take of it is said before anything is opened', () => {
  const draft = aDraft({ title: '咖啡#手冲', description: '先看豆子\n#器具 再看水温', tags: ['豆子', '水温', '豆子'] })
  assert.equal(kuaishouFormText(draft), '咖啡#手冲\n先看豆子\n#器具 再看水温\n#豆子 #水温 #豆子')
  assert.equal(kuaishouText(draft), '咖啡 #手冲\n先看豆子 再看水温\n#豆子 #水温')
  assert.deepEqual(draftIssues(aDraft({ title: 'x'.repeat(250), description: 'y'.repeat(249) })), [])
  assert.match(draftIssues(aDraft({ title: 'x'.repeat(250), description: 'y'.repeat(250) })).join(), /合计最多 500 字/)
  const roads = [{}, { visibility: 'friends' }, { declaration: 'ai' }] as const
  assert.deepEqual(
    roads.map(chosen => kuaishouNeedsForm(aDraft({}, chosen))),
    [false, true, true],
  )
})

test('a setting counts as made only when the page shows just that', () => {
  const scheduleAt = new Date(2030, 0, 31, 8, 0).toISOString()
  const { settings } = aDraft({}, { scheduleAt, declaration: 'ai' })
  const shown = (value: string, more = {}) => ({ available: true, value, ...more })
  const page: KuaishouPageState['settings'] = {
    visibility: shown('public'),
    publishMode: shown('scheduled'),
    allowDownload: shown('true'),
    allowSameFrame: shown('false'),
    showNearby: shown('true'),
    declaration: shown('内容为AI生成'),
    scheduleAt: shown('2030-01-31 08:00:00'),
  }
  assert.deepEqual(settingsIssues(settings, { settings: page }), [])
  const late = {
    ...page,
    scheduleAt: shown('2030-01-31 08:00:01'),
    declaration: shown('内容为AI生成', { expanded: true }),
  }
  assert.equal(settingsIssues(settings, { settings: late }).length, 2)
  const asked = { ...page, publishMode: { available: false, value: null }, declaration: shown('', { required: true }) }
  assert.deepEqual(settingsIssues(aDraft().settings, { settings: asked }), ['快手要求填写作者声明，请选择后继续'])
})

test("only the page's own static files come from another host", () => {
  const mirrors = staticMirrors(shipped)
  const { mirror1, mirror2 } = shipped.kuaishou.hosts
  const script = `https://${mirrors.host}/kos/nlav11104/onvideo-cp/static/js/index-1.js`
  const host = (address: string) => mirrors.addressOf(address) && new URL(mirrors.addressOf(address)!).host
  assert.equal(host(script), mirror1)
  for (const other of [script.replace('/static/', '/api/'), script.replace('.js', '.json'), `https://${mirror2}/a.js`])
    assert.equal(host(other), undefined)
  assert.deepEqual([mirrors.next(), host(script), mirrors.next(), mirrors.next()], [true, mirror2, true, false])
  mirrors.reset()
  assert.equal(host(script), mirror1)
})
