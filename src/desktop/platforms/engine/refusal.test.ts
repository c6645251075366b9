import assert from 'node:assert/strict'
import { test } from 'node:test'
import { platformIds } from '../../../shared/publishing/platforms.ts'
import { platforms } from '../platforms.ts'
import { isRefusal, wordsIn } from './refusal.ts'

test('only a platform that says so has refused a post; whatever may be one holds the next back', () => {
  const taken = {
    douyin: { status_code: 0, aweme: { aweme_id: '7' } },
    kuaishou: { result: 1, data: { photoId: '7' } },
    channels: { errCode: 0, data: { baseResp: { errcode: 0 }, objectId: '7' } },
    xiaohongshu: { code: 'N/A', result: 0, success: true, data: { id: '7' } },
    bilibili: { code: 0, data: { aid: 7 } },
  }
  const refused = {
    douyin: { status_code: 2046, status_msg: '需要安全验证' },
    kuaishou: { result: 109 },
    channels: { errCode: 0, data: { baseResp: { errcode: 300001 } } },
    xiaohongshu: { code: -1, success: false },
    bilibili: { code: 21125 },
  }
  for (const id of platformIds) {
    const says = (status: number, body: string) => isRefusal(platforms[id].failureCode, { status, body })
    assert.equal(says(200, JSON.stringify(refused[id])), true, id)
    for (const body of [JSON.stringify(taken[id]), '{}', 'null', '']) assert.equal(says(200, body), false, id + body)
    assert.deepEqual([says(412, ''), says(502, '<html>'), says(0, '')], [true, false, false], id)
  }
})

test('a refusal gives its reason, and nothing that it repeats of the post', () => {
  const answer = { status_code: 21, aweme: { desc: '手冲咖啡的三个误区' }, status_msg: '今日发布已达上限' }
  assert.equal(wordsIn(JSON.stringify(answer)), '今日发布已达上限')
})
