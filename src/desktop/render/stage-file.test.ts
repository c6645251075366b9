import assert from 'node:assert/strict'
import { linkSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { stageFile } from './stage-file.ts'

test('a staged file never writes through to another, and a failure leaves nothing behind', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lanyin-stage-'))
  const [shipped, picture, staged] = ['shipped', 'picture', 'staged'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ]
  writeFileSync(shipped, 'shipped')
  writeFileSync(picture, 'picture')
  linkSync(shipped, staged)
  await stageFile(picture, staged)
  assert.equal(readFileSync(staged, 'utf8'), 'picture')
  assert.equal(readFileSync(shipped, 'utf8'), 'shipped')
  await assert.rejects(stageFile(join(folder, 'gone'), staged), { code: 'ENOENT' })
  assert.equal(readdirSync(folder).length, 3)
  rmSync(folder, { recursive: true })
})
