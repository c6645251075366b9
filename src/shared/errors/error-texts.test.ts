/*
 * Pins the wordings that users read and the masking that logs get, mostly by tables of input and
 * expected text. The first test runs message over strings, errors and plain records; the others
 * cover the page's form, the depth of the cause chain, diagnostics, copied records and the reply
 * of a failed call. The Chinese texts are compared literally, so a wording changed in the code has
 * to change here too.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { diagnostic, failure, kestoErrors, type MessageOptions, message, networkKind, result } from './error-texts.ts'

const GENERIC = '操作暂未完成，请稍后重试'
const UNCERTAIN = '网络连接中断，任务结果尚未确认。请稍后查询原任务状态，请勿重复提交'

test('every failure becomes a sentence that neither frightens, misleads nor tells secrets', () => {
  // The third entry holds the options. 'fetch failed' shows what they do: alone it is a plain
  // connection failure, with publishWork its outcome is unconfirmed, and with status 'published'
  // as well it counts as posted.
  const cases: [unknown, string, MessageOptions?][] = [
    [{ code: 'INSUFFICIENT_BALANCE' }, '积分不足，请充值后继续'],
    [{}, ''],
    [undefined, ''],
    [new Error('素材不可用'), '素材不可用'],
    ["Error invoking remote method 'vocaret:write': Error: 请重新选择音色（HTTP 400）", '请重新选择音色'],
    [{ message: '请稍后', status: 503 }, '服务暂时不可用，请稍后重试'],
    ['请求失败 HTTP 429', '请求过于频繁，请稍后重试'],
    [{ message: '作品不存在', status: 404 }, '作品不存在'],
    ['读取工作区超时，请重新加载重试。', '连接服务超时，请稍后重试'],
    ['fetch failed', '无法连接服务，请检查网络后重试'],
    ['fetch failed', '无法连接登录服务，请检查网络后重试', { operation: 'accountLogin' }],
    ['fetch failed', UNCERTAIN, { operation: 'publishWork' }],
    [
      'fetch failed',
      '发布已成功，后续状态同步暂未完成，请勿重复发布',
      { operation: 'publishWork', status: 'published' },
    ],
    ['fetch failed', '网络连接中断，本次调用未扣费。请稍后查看任务状态', { billing: 'NOT_CHARGED' }],
    ['查询超时，不会自动重新生成', UNCERTAIN],
    ['发布请求已送出\n没有收到回执：socket hang up', UNCERTAIN],
    [{ name: 'AbortError', message: 'stopped' }, '操作已取消'],
    ['操作已取消，请查询原任务', '已停止等待，任务可能仍在处理。请稍后查询原任务状态，请勿重复提交'],
    ['TypeError: 素材无效', GENERIC],
    ['读取失败 at async load (app.js:1)', GENERIC],
    ['{"error":"无效"}', GENERIC],
    ['access denied', GENERIC],
    ['ENOSPC: no space left on device, write', '磁盘空间不足，请清理存储空间后重试'],
    ['字'.repeat(501), GENERIC],
    ['登录失败 password=hunter2', GENERIC],
    ['无法读取 /Users/lin/片段.mp4', GENERIC],
    ['请打开 https://a.example/b?c=1，再试一次', '请打开 服务连接，再试一次'],
    ['调用 0f8fad5b-d9cb-469f-a165-70867728950e 待核对', '该任务 待核对'],
    ['模型任务未完成：failed', '模型任务未完成，请重新生成'],
  ]
  for (const [error, text, options] of cases) assert.equal(message(error, options), text, JSON.stringify(error))
})

test('only the page reads its own names in a message as a missing feature', () => {
  const text = '请先登录星鹿账号'
  assert.equal(kestoErrors.message(text), '此功能暂不可用，请更新岚音口播后重试')
  assert.equal(message(text), text)
  assert.equal(kestoErrors.message({ code: 'INSUFFICIENT_BALANCE', message: 'kesto' }), '积分不足，请充值后继续')
})

test('a network failure is found behind three causes, not four', () => {
  // behind(3) wraps the object with the code three times, which puts the code on the fourth level,
  // the last that networkKind reads. behind(4) puts it one level too deep.
  const behind = (depth: number): object => (depth ? { cause: behind(depth - 1) } : { code: 'ETIMEDOUT' })
  assert.equal(networkKind(behind(3)), 'timeout')
  assert.equal(networkKind(behind(4)), '')
  // Both the timeout and the network pattern fit this text; timeout is tried first.
  assert.equal(networkKind('请求超时: fetch failed'), 'timeout')
})

test('diagnostics hold no address, credential or path', () => {
  const cases = {
    'Set-Cookie: a=1; b=2\nnext': 'Set-Cookie: [已隐藏] next',
    'Authorization: Bearer abc.def, x=1': 'Authorization: [已隐藏]',
    '{"access_token":"a\\"b","n":1}': '{"access_token":[已隐藏],"n":1}',
    'used basic dXNlcg==; ok': 'used basic [已隐藏]; ok',
    'key sk-abc_1 at /home/lin/a.mp4) end': 'key [已隐藏] at [本地路径]) end',
    'GET https://a.example/x?y=1 C:\\Users\\lin\\a': 'GET [服务地址] [本地路径]',
  }
  for (const [text, safe] of Object.entries(cases)) assert.equal(diagnostic(text), safe)
  assert.equal(diagnostic('x'.repeat(3000)).length, 1000)
})

test('a record is copied with its failures put into words', () => {
  const record = {
    status: 'unknown',
    message: 'fetch failed',
    reason: 'login_required',
    error: { message: 'fetch failed', code: 'ECONNRESET', stack: 'at x (y)' },
    title: 'fetch failed',
    parts: [] as unknown[],
  }
  // The record holds itself, so a walk that did not remember its copies would never end.
  record.parts.push(record)
  const copy = result(record)
  // The title stays raw because its key is not one for failures, and the reason because it is a
  // machine word. Status 'unknown' makes the outer message uncertain; the inner error has no
  // status, so it gets the ordinary network sentence and loses its stack.
  assert.deepEqual(
    { ...copy, parts: 0 },
    {
      ...record,
      message: UNCERTAIN,
      error: { message: '无法连接服务，请检查网络后重试', code: 'ECONNRESET' },
      parts: 0,
    },
  )
  assert.equal(copy.parts[0], copy)
})

test('a failed call tells the page only what it answers to', () => {
  const base = { __kestoIPCErrorV1: true }
  // A balance of -1 is below the allowed range and token is no field that gets passed on, so
  // neither is in the reply.
  assert.deepEqual(
    failure({ code: 'INSUFFICIENT_BALANCE', balance: -1, required: 5, status: 402, token: 't' }, 'talk'),
    {
      ...base,
      message: '积分不足，请充值后继续',
      status: 402,
      code: 'INSUFFICIENT_BALANCE',
      action: 'recharge',
      required: 5,
    },
  )
  const refused = { code: 'CONFIRM_SWITCH', message: '账号已在其他设备登录' }
  assert.equal(failure(refused, 'accountLogin').code, 'CONFIRM_SWITCH')
  assert.equal(failure(refused, 'write').code, undefined)
})
