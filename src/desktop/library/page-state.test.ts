import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { freshState } from '../tasks/state.ts'
import { adoptFirstState, readPageState, saveFrontendState } from './page-state.ts'

test("the page's state is checked, reconciled and kept", async t => {
  const root = mkdtempSync(join(tmpdir(), 'page-state-'))
  t.after(() => rmSync(root, { recursive: true }))
  const engine = { root, state: { ...freshState(), deletedWorkIds: ['w1'] }, save: async () => {} }
  const text = (name: string) => JSON.stringify({ projects: [{ id: 'p', name }], works: [{ id: 'w1' }] })

  await adoptFirstState(engine, text('first'))
  await adoptFirstState(engine, text('second'))
  assert.equal((await readPageState(engine))?.projects[0]?.name, 'first')

  await Promise.all(['a', 'b', 'c'].map(name => saveFrontendState(engine, text(name))))
  assert.deepEqual((await readPageState(engine))?.projects, [{ id: 'p', name: 'c' }])
  assert.deepEqual((await readPageState(engine))?.works, [])

  const again = { id: 'w1', saveState: 'pending' }
  await saveFrontendState(engine, JSON.stringify({ projects: [{ id: 'p', name: 'c' }], works: [again] }))
  assert.deepEqual((await readPageState(engine))?.works, [again], 'a deleted work can be saved again')

  for (const [bad, message] of [
    ['null', '工程状态无效'],
    ['{"projects":[]}', '工程状态无效'],
    [' '.repeat((64 << 20) + 1), '工程草稿超出大小限制'],
    [undefined, '工程草稿超出大小限制'],
  ] as const)
    await assert.rejects(saveFrontendState(engine, bad), { message })
  assert.equal((await readPageState(engine))?.projects[0]?.name, 'c')
})
