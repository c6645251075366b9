import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { freshState } from '../tasks/state.ts'
import { adoptFirstState, closePageState, readPageState, saveFrontendState } from './page-state.ts'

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
  ] as const)
    await assert.rejects(saveFrontendState(engine, bad), { message })
  assert.equal((await readPageState(engine))?.projects[0]?.name, 'c')
})

test('a save writes what has changed, whatever the rest takes; the end leaves one file', async t => {
  const root = mkdtempSync(join(tmpdir(), 'page-state-'))
  t.after(() => rmSync(root, { recursive: true }))
  const open = () => ({ root, state: freshState(), save: async () => {} })
  const [file, journal] = ['json', 'journal'].map(kind => join(root, `frontend-state.${kind}`)) as [string, string]
  const works = [{ id: 'w', quality: '文'.repeat(4e6) }] // more than earlier versions saved
  const creatorDrafts = { a: { script: '水' }, b: { script: '豆' } }
  const engine = open()
  await saveFrontendState(engine, JSON.stringify({ projects: [], works, creatorDrafts }))
  const { mtimeMs } = statSync(file)
  await saveFrontendState(engine, JSON.stringify([['creatorDrafts', 'a', { script: '水温' }]]))
  assert.deepEqual([statSync(file).mtimeMs, statSync(journal).size < 200], [mtimeMs, true])

  const next = open() // as after a crash
  assert.deepEqual((await readPageState(next))?.creatorDrafts, { a: { script: '水温' }, b: { script: '豆' } })
  await saveFrontendState(next, JSON.stringify([['works', 'w', { id: 'w' }]]))
  await closePageState(next)
  assert.deepEqual([JSON.parse(readFileSync(file, 'utf8')).works, existsSync(journal)], [[{ id: 'w' }], false])
})
