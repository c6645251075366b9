import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, rmSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { Engine } from '../../tasks/engine.ts'
import { importPresenters } from './built-in-presenters.ts'

test('a shipped presenter that has lost its video gets it again, and one that was deleted stays away', async t => {
  const root = mkdtempSync(join(tmpdir(), 'built-in-'))
  t.after(() => rmSync(root, { recursive: true }))
  await importPresenters(new Engine(root))
  const engine = new Engine(root)
  const { state } = engine
  const [lost, deleted, ...others] = state.characters
  const folders = readdirSync(join(root, 'characters')).length
  state.characters = [lost!, ...others]
  lost!.name = '阿花'
  truncateSync(engine.file(lost!.videoId))
  truncateSync(engine.file(lost!.posterId))
  await importPresenters(engine)
  assert.ok(engine.file(lost!.videoId) && engine.file(lost!.posterId))
  assert.deepEqual([state.characters.includes(deleted!), lost!.name], [false, '阿花'])
  assert.equal(readdirSync(join(root, 'characters')).length, folders)
})
