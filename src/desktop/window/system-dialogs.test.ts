import assert from 'node:assert/strict'
import { test } from 'node:test'
import { dialogCommand } from './system-dialogs.ts'

test('what a dialog says never becomes part of a script', () => {
  const message = `春日'; "$(exit)" end tell`
  const told = { kind: 'error', title: '岚音启动失败', message } as const

  const mac = dialogCommand('darwin', told)
  const scripts = mac.filter((_, index) => mac[index - 1] === '-e')
  assert.ok(!scripts.join().includes('春日') && mac.includes(message))

  const windows = dialogCommand('win32', told)
  const script = Buffer.from(windows.at(-1)!, 'base64').toString('utf16le')
  assert.ok(!script.includes('春日') && script.includes(Buffer.from(message).toString('base64')))
})
