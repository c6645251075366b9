import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { removeFolder } from '../../../test/remove-folder.ts'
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

test('on Linux an error is shown by whatever a desktop brings along', {
  skip: process.platform !== 'linux',
}, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-'))
  t.after(() => removeFolder(folder))
  const shown = join(folder, 'shown')
  const [, ...args] = dialogCommand('linux', { kind: 'error', title: '岚音启动失败', message: `没有找到 "$(exit)"` })
  writeFileSync(join(folder, 'mktemp'), '#!/bin/sh\nexec /usr/bin/mktemp "$@"\n', { mode: 0o755 })
  // The last resort comes first: each of the others takes the place of those before it.
  for (const [name, content] of Object.entries({
    'xdg-open': `/bin/cat "$1"`,
    kdialog: `echo kdialog "$@"`,
    zenity: `echo zenity "$@"`,
  })) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${content} >'${shown}'\n`, { mode: 0o755 })
    execFileSync('/bin/sh', args, { env: { PATH: folder, TMPDIR: folder } })
    const text = readFileSync(shown, 'utf8')
    assert.ok(text.includes('没有找到 "$(exit)"') && text.startsWith(name === 'xdg-open' ? '岚音启动失败' : name), text)
  }
})
