import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Waiting } from './waiting.ts'

test('a wait ends by itself, at its deadline, or when it is called off', async () => {
  const late = '等得太久'
  await new Waiting({ limit: 60_000, late }).pause(1)
  const short = new Waiting({ limit: 20, late })
  await assert.rejects(short.pause(60_000), { message: late })
  await assert.rejects(short.pause(1), { message: late })
  assert.ok(short.signal.aborted)

  const caller = new AbortController()
  const waiting = new Waiting({ limit: 60_000, late, signal: caller.signal }).pause(60_000)
  caller.abort(new Error('不用了'))
  await assert.rejects(waiting, { message: '不用了' })
})
