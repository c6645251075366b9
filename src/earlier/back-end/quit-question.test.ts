import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDelivery } from '../../../test/platforms/delivery.ts'
import { quitGuard, quitQuestion } from './quit-question.ts'

test('who quits while work is open is asked once, and told what becomes of it', async () => {
  const unknown = Array.from({ length: 6 }, () => aDelivery({ status: 'unknown' }))
  const history = quitQuestion({ deliveries: unknown, isRunning: false })
  assert.equal(history.message, '有 6 条历史投稿结果尚未确认，是否退出？')
  assert.equal(history.detail.match(/咖啡 · 抖音 · 手冲咖啡的三个误区（投稿结果未确认）/g)?.length, 5)
  assert.equal(quitQuestion({ deliveries: unknown, isRunning: true }).title, '任务正在执行')

  const answers = [false, true]
  let asked = 0
  let deliveries = [aDelivery({ status: 'published' })]
  const mayQuit = quitGuard(
    () => ({ deliveries, isRunning: false }),
    async () => answers[asked++]!,
  )
  assert.equal(await mayQuit(), true)
  deliveries = [aDelivery({ status: 'uploading' })]
  assert.deepEqual(await Promise.all([mayQuit(), mayQuit()]), [false, false])
  assert.deepEqual([await mayQuit(), await mayQuit(), asked], [true, true, 2])
})
