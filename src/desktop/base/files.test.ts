import assert from 'node:assert/strict'
import fs, { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { renameSync, rmSync } from './files.ts'

/** On Windows somebody else has a file open: so many times it can't be removed or renamed. */
function hold(t: TestContext, times: number): void {
  const [{ rmSync: remove, renameSync: rename }, platform] = [{ ...fs }, process.platform]
  const held =
    <A extends unknown[]>(work: (...args: A) => void) =>
    (...args: A) => {
      if (times-- > 0) throw Object.assign(new Error('busy'), { code: 'EBUSY' })
      work(...args)
    }
  const set = (changes: object, value: string) => {
    Object.assign(fs, changes)
    syncBuiltinESMExports()
    Object.defineProperty(process, 'platform', { value })
  }
  set({ rmSync: held(remove), renameSync: held(rename) }, 'win32')
  t.after(() => set({ rmSync: remove, renameSync: rename }, platform))
}

test('what somebody holds for a moment on Windows is tried again, and only what is temporary may stay', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'files-'))
  t.after(() => fs.rmSync(folder, { recursive: true }))
  const [one, other] = ['one', 'other'].map(name => join(folder, name)) as [string, string]
  writeFileSync(one, '')
  await t.test('for a moment', t => {
    hold(t, 2)
    renameSync(one, other)
    rmSync(other)
    assert.ok(!existsSync(other))
  })
  writeFileSync(one, '')
  await t.test('for long', t => {
    hold(t, Number.POSITIVE_INFINITY)
    assert.throws(() => rmSync(one), { code: 'EBUSY' })
    rmSync(one, { force: true })
    assert.ok(existsSync(one))
  })
})
