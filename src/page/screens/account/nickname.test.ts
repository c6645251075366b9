/*
 * Checks the faults found in a name before sending, and which failures count as a refusal by the
 * server.
 */
import '../../../../test/page/connect.ts'
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isRefusal, nicknameFault } from './nickname.ts'

test('a name is checked before it is sent, and a refusal is told from a lost answer', () => {
  // Each emoji takes two UTF-16 units, so 24 of them have a `length` of 48 and must still pass.
  const faults = ['😀'.repeat(24), '😀'.repeat(25), '  ', '小<满', '小\n满'].map(nicknameFault)
  const unseen = '请移除昵称中的换行、不可见字符或尖括号。'
  assert.deepEqual(faults, ['', '昵称不能超过24个字符。', '请输入昵称。', unseen, unseen])
  const failures = [
    { status: 400 },
    { message: '昵称每天最多修改 2 次' },
    { status: 502 },
    { message: '暂时无法连接账号服务' },
  ]
  assert.deepEqual(failures.map(isRefusal), [true, true, false, false])
})
