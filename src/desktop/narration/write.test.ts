import assert from 'node:assert/strict'
import { rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import test from 'node:test'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { resume } from '../tasks/execution.ts'
import { write, writeKind } from './write.ts'

const request = { direction: '周末早晨去公园散步', projectId: 'p', templateId: 'daily', duration: 30 }
const TRANSPORT = '/api/vocaret/transport'
const incomplete = '文案没有返回完整正文，请重新创作'

async function open(t: test.TestContext) {
  const workshop = await openWorkshop(t, { write: writeKind })
  const modelCalls = async () =>
    (await workshop.insight()).calls.filter(({ endpoint }) => endpoint === TRANSPORT).length
  /** Lets the model answer with this text. */
  const answer = (content: unknown, finish_reason = 'stop') =>
    workshop.fault({
      endpoint: TRANSPORT,
      how: { status: 200, body: { choices: [{ message: { content }, finish_reason }] } },
    })
  return { ...workshop, modelCalls, answer }
}

test('a request has one script, until a fresh one is asked for', async t => {
  const { engine, answer, modelCalls } = await open(t)
  const [one, same] = await Promise.all([write(engine, request), write(engine, request)])
  assert.ok(one.text.length >= 100 && one.text.length <= 120, one.text)
  assert.deepEqual([same, await write(engine, request)], [one, one])
  assert.equal(await modelCalls(), 1)
  const other = await write(engine, { ...request, fresh: true })
  assert.notEqual(other.taskId, one.taskId)
  assert.equal(await modelCalls(), 2)
  await assert.rejects(resume(engine, 'unknown'), { message: '任务记录不存在' })
  const ofCode = '建一个空对象，写两个大括号 {} 就行。'
  await answer(ofCode)
  assert.equal((await write(engine, { ...request, direction: '教编程' })).text, ofCode)
})

test('an answer that is no whole script leaves an open question, never a second call', async t => {
  const { engine, answer, modelCalls } = await open(t)
  const attempts: [unknown, string?][] = [
    ['一二三四五六七八九十一二三四'],
    ['字'.repeat(2001)],
    [null],
    ['{"error":"抱歉，我无法处理这个请求"}'],
    ['字'.repeat(100), 'length'],
  ]
  for (const [content, reason] of attempts) {
    await answer(content, reason)
    const asked = { ...request, direction: `散步 ${attempts.findIndex(([text]) => text === content)}` }
    await assert.rejects(write(engine, asked), { message: incomplete })
    const [task] = engine.state.tasks
    assert.deepEqual([task?.status, task?.message], ['unknown', `${incomplete}；未自动重复调用`])
    await assert.rejects(write(engine, asked), { message: /^上次文案调用结果未知/ })
    assert.equal((task as Task<'write'>).needsNewCall, true)
    await assert.rejects(resume(engine, task!.id), { message: '该操作需要在原页面重试' })
  }
  assert.equal(await modelCalls(), attempts.length)

  const control = {
    version: 1 as const,
    attempt: 1,
    parentId: 'a'.repeat(32),
    minChars: 15,
    maxChars: 20,
    previousText: '',
  }
  await answer('短')
  assert.equal((await write(engine, { ...request, durationControl: control })).text, '短')
})

test('the user may repeat an open request, once, as a task of its own', async t => {
  const { engine, fault, insight } = await open(t)
  await fault({ endpoint: TRANSPORT, how: 'drop', done: true })
  await assert.rejects(write(engine, request))
  const source = engine.state.tasks[0] as Task
  const again = { ...request, retryOf: source.id, fresh: true }
  const refused = { message: '原文案任务不可重新调用' }
  await assert.rejects(write(engine, { ...again, fresh: false }), refused)
  await assert.rejects(write(engine, { ...again, tone: 'lively' }), refused)
  const repeated = await write(engine, again)
  assert.equal(source.retryTaskId, repeated.taskId)
  assert.deepEqual(await write(engine, again), repeated)
  assert.deepEqual(await write(engine, request), repeated)
  const another = await write(engine, { ...request, fresh: true })
  const charges = (await insight()).ledger.filter(({ kind }) => kind === 'TASK_DEBIT').map(({ reference }) => reference)
  assert.deepEqual(charges, [another.taskId, repeated.taskId, source.id])
})

test('a script that came while the disk was full is there when it has room again', async t => {
  const { engine, modelCalls } = await open(t)
  const full = join(engine.root, 'full')
  const { call } = engine.gateway
  engine.gateway.call = async (...question) => {
    const answer = await call(...question)
    symlinkSync(full, full)
    engine.keep(full) // what leads to itself can't be flushed
    return answer
  }
  await assert.rejects(write(engine, request))
  rmSync(full)
  assert.ok((await write(engine, request)).text)
  assert.equal(await modelCalls(), 1)
})

test('refused for credits, then recharged: the same task goes on and the model is called once', async t => {
  const { engine, setBalance, modelCalls } = await open(t)
  await setBalance(0)
  await assert.rejects(write(engine, request), { code: 'INSUFFICIENT_BALANCE' })
  const [task] = engine.state.tasks
  await setBalance(100)
  const { taskId } = await write(engine, request)
  assert.deepEqual([taskId, engine.state.tasks.length, await modelCalls()], [task?.id, 1, 1])
})
