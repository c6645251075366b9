import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as pass } from 'node:timers/promises'
import { withinWork } from './within-work.ts'

test('a page is waited for while others have the machine, not while it works on and on', async () => {
  let clock = 0
  const works = (seconds: number) => async () => (clock += seconds)
  assert.equal(await withinWork(1, pass(2500, 'painted'), works(0.1)), 'painted')
  await assert.rejects(withinWork(1, pass(5000, 'painted'), works(1)), { message: '专属画面执行超时' })
  await assert.rejects(withinWork(1, Promise.reject(new Error('时间轴为空')), works(0)), { message: '时间轴为空' })
})
