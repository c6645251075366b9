import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { dropForeignLock } from './foreign-lock.ts'

const [EXT4, NFS, APFS] = [0xef53, 0x6969, 0x1a]

test('a lock that names another computer goes where only this one writes', {
  skip: process.platform !== 'linux',
}, t => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  t.after(() => rmSync(profile, { recursive: true }))
  const lock = join(profile, 'SingletonLock')
  const left = () => readdirSync(profile).length
  dropForeignLock(profile)

  symlinkSync('my-old-name-4711', lock)
  assert.throws(() => dropForeignLock(profile, () => NFS), /另一台电脑（my-old-name）/)
  dropForeignLock(profile, () => APFS, 'darwin')
  assert.equal(left(), 1)
  dropForeignLock(profile, () => EXT4)
  assert.equal(left(), 0)

  symlinkSync(`${hostname()}-4711`, lock)
  dropForeignLock(profile, () => EXT4)
  assert.equal(left(), 1, 'the browser looks itself whether that one still runs')
})
