import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { removeFolder } from '../../../test/remove-folder.ts'
import { Browser } from './browser.ts'
import { findHeadlessBrowser } from './find-browser.ts'

const skip = process.platform === 'win32' && 'needs a program that takes the place of the browser'

test('a browser that ends at once, as after an update, is started once more', { skip }, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'updated-'))
  const program = join(folder, 'browser')
  const script = `#!/bin/sh
    if mkdir "${folder}/updated" 2>/dev/null; then exit 0; fi
    exec "${findHeadlessBrowser()}" "$@"`
  writeFileSync(program, script, { mode: 0o755 })
  const browser = await Browser.start({ profile: join(folder, 'profile'), program, headless: true })
  t.after(async () => {
    await browser.end()
    await removeFolder(folder)
  })
  assert.equal(await (await browser.create()).run(() => 6 * 7), 42)
})

test('a browser that never starts is told to the user', { skip }, async () => {
  const start = Browser.start({ profile: tmpdir(), program: '/bin/false', headless: true })
  await assert.rejects(start, /浏览器未能启动/)
})
