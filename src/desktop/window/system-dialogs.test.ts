import assert from 'node:assert/strict'
import { test } from 'node:test'
import { dialogCommand } from './system-dialogs.ts'

test('what a dialog says never becomes part of a script', () => {
  const message = `春日'; "$(exit)" end tell`
  const question = { kind: 'question', title: '导入并理解素材', message, confirm: '导入', cancel: '取消' } as const

  const mac = dialogCommand('darwin', question)
  const scripts = mac.filter((_, index) => mac[index - 1] === '-e')
  assert.ok(!scripts.join().includes('春日') && mac.includes(message))

  const windows = dialogCommand('win32', question)
  const script = Buffer.from(windows.at(-1)!, 'base64').toString('utf16le')
  assert.ok(!script.includes('春日') && script.includes(Buffer.from(message).toString('base64')))
})
