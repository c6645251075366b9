import assert from 'node:assert/strict'
import { test } from 'node:test'
import { transientPublicationReadError } from './transient-failure.ts'

const failure = (message: string, more: object = {}) => Object.assign(new Error(message), more)

test('only what can pass by itself is asked again, however deep it lies', () => {
  const timeout = failure('', { code: 'ETIMEDOUT' })
  const cases: [unknown, boolean][] = [
    [timeout, true],
    [failure('平台页面资料检查超时，请检查网络后继续', { code: 'PLATFORM_ACCOUNT_PROBE_TIMEOUT' }), true],
    [failure('fetch failed', { cause: failure('', { cause: timeout }) }), true],
    [failure('timeout of 5000ms exceeded'), true],
    [failure('net::ERR_CONNECTION_RESET at https://…'), true],
    [failure('发布按钮已变化'), false],
    [failure('平台页面已重新加载', { code: 'PAGE_WENT_ON' }), true],
    [failure('fetch failed: see log'), false],
    // One of these anywhere means that the next answer would be no other.
    [failure('fetch failed', { cause: failure('', { code: 'CERT_HAS_EXPIRED' }) }), false],
    [failure('', { code: 'ETIMEDOUT', response: { status: 403 } }), false],
    [failure('HTTP 401', { cause: timeout }), false],
    [failure('抖音登录账号已变化', { cause: timeout }), false],
    [failure('本条发布窗口或内容已变化，请重新核对任务', { cause: timeout }), false],
    [undefined, false],
  ]
  for (const [error, expected] of cases) assert.equal(transientPublicationReadError(error), expected, String(error))
})
