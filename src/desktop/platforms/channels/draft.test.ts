/*
 * Checks the rules that decide whether a draft may go through the page's services or through its
 * form. Each case overrides parts of a valid draft, and both checkers then run on that same draft.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDraft } from '../../../../test/platforms/delivery.ts'
import type { DraftContent, PublishSettings } from '../../../shared/publishing/draft.ts'
import { apiDraftIssues, formIssues } from './draft.ts'

test('what 视频号 takes of a draft, through its services and through its form', () => {
  const title = '手冲咖啡误区'
  const byHand = /需要在发布窗口核对/
  // The title has 6 characters: doubled with four more it makes exactly 16, tripled it makes 18. A
  // description of 996 passes and 997 fails, as the tag takes up the other 4 of the 1000.
  const cases: [Partial<DraftContent>, Partial<PublishSettings>, services?: RegExp, form?: RegExp][] = [
    [{ title: `${title.repeat(2)}四个字！` }, {}],
    [{ title: title.repeat(3) }, {}, /最多 16 字/, /最多 16 字/],
    [{ title: '！！' }, {}, /^请填写包含中文/, /^请填写包含中文/],
    [{ description: '水'.repeat(996), tags: ['咖啡'] }, {}],
    [{ description: '水'.repeat(997), tags: ['咖啡'] }, {}, /合计最多 1000 字/, /合计最多 1000 字/],
    [{}, { declaration: 'ai', originalStatement: true }, undefined, byHand],
    [{}, { scheduleAt: '2099-01-01T00:00:00.000Z' }, undefined, /^请在视频号页面核对定时设置$/],
    [{}, { visibility: 'private' }, byHand, byHand],
    [{ chapters: [{ start: 0, title: '开始' }] }, {}, byHand, byHand],
  ]
  for (const [values, settings, ...expected] of cases) {
    const draft = aDraft({ title, ...values }, settings)
    // Index 0 is the services and 1 the form, in the order of the expected patterns; a missing
    // pattern demands an empty list.
    for (const [way, issues] of [apiDraftIssues(draft), formIssues(draft)].entries())
      if (expected[way]) assert.match(issues.join(), expected[way])
      else assert.deepEqual(issues, [], JSON.stringify(values))
  }
})
