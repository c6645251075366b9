/*
 * Checks the registration rules with tables of inputs and expected results: which message a value
 * gets, which field a server's refusal belongs to, and how long the pause between two codes lasts.
 * The functions take plain values, so no page or host is needed.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type FieldName, faultOf, fieldOf, pauseOf } from './registration-rules.ts'

test('a new account is checked before anything is sent', () => {
  const table: [FieldName, string, string | undefined][] = [
    ['nickname', '  ', '请输入昵称。'],
    ['nickname', '<小满>', '昵称不能包含尖括号。'],
    ['nickname', '小\u200b满', '请移除昵称中的换行或不可见字符。'],
    ['nickname', '花'.repeat(25), '昵称不能超过24个字符。'],
    ['nickname', '😀'.repeat(24), undefined],
    ['email', 'a@b', '请填写有效邮箱。'],
    ['email', `${'a'.repeat(195)}@b.cde`, '请填写有效邮箱。'],
    ['email', ' a@mail.example.com ', undefined],
    ['email_code', ' 123456', '请填写6位邮箱验证码。'],
    ['email_code', '123456', undefined],
    ['password', '123456789', '密码需至少10位，且不超过72个UTF-8字节。'],
    ['password', '花'.repeat(25), '密码需至少10位，且不超过72个UTF-8字节。'],
    ['password', '1234567890', undefined],
  ]
  for (const [name, value, fault] of table) assert.equal(faultOf(name, value), fault, `${name} ${value}`)
})

test('a refusal goes to the field that it speaks of', () => {
  const table: [string, FieldName | undefined][] = [
    ['该邮箱已注册，请直接登录', 'email'],
    ['邮箱验证码错误', 'email_code'],
    ['昵称包含敏感词', 'nickname'],
    ['账号服务暂不可用，请稍后重试', undefined],
  ]
  for (const [message, name] of table) assert.equal(fieldOf(message), name, message)
  // Only whole seconds from 1 to 3600 are taken over; the rest, a missing value included, falls
  // back to 60.
  for (const [value, pause] of [
    [90, 90],
    [0, 60],
    [3601, 60],
    [1.5, 60],
    [undefined, 60],
  ])
    assert.equal(pauseOf({ retry_after: value }), pause)
})
