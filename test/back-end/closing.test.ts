import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openBackEnd } from '../../src/desktop/application.ts'
import type { Dialogs } from '../../src/desktop/window/dialogs.ts'

test('a first start that is ended at once leaves a whole library', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'closing-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const open = () => openBackEnd({ folder, server: '', dialogs: {} as Dialogs, url: id => id })
  await (await open()).close()
  const { engine, close } = await open()
  assert.equal(engine.state.characters.length, 4)
  await close()
})
