import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Task } from '../../shared/tasks/task.ts'
import { saveFrontendState } from '../library/page-state.ts'
import { freshState } from '../tasks/state.ts'
import { worksSnapshot } from './works-snapshot.ts'

test("a project's works are the user's own whose video is there, newest first", async t => {
  const root = mkdtempSync(join(tmpdir(), 'works-'))
  t.after(() => rmSync(root, { recursive: true }))
  const names = ['old', 'new', 'empty', 'lost', 'foreign', 'elsewhere']
  const state = freshState()
  for (const name of names) {
    state.files[name] = join(root, `${name}.mp4`)
    if (name !== 'lost') writeFileSync(state.files[name], name === 'empty' ? '' : name)
  }
  state.tasks = [{ id: 'foreign', billingOwner: 'somebody' } as Task]
  const works = names.map((id, at) => {
    const projectId = id === 'elsewhere' ? 'other' : 'p'
    return { id, projectId, outputId: id, artifacts: { cover: `cover-${id}` }, created_at: at, saveState: 'pending' }
  })
  const account = { token: 't', user: { id: 'me', username: 'me' } }
  const library = { root, state, account, url: (id: string) => `/media/${id}`, save: async () => {} }
  assert.deepEqual((await worksSnapshot(library, 'p')).works, [], 'nothing was ever saved')

  await saveFrontendState(library, JSON.stringify({ projects: [{ id: 'p' }, { id: 'other' }], works }))
  const shown = (await worksSnapshot(library, 'p')).works.map(({ id, status, outputBytes, url, poster }) => {
    return [id, status, outputBytes, url, poster]
  })
  assert.deepEqual(shown, [
    ['new', 'success', 3, '/media/new', '/media/cover-new'],
    ['old', 'success', 3, '/media/old', '/media/cover-old'],
  ])
  assert.deepEqual((await worksSnapshot({ ...library, account: { token: '', user: null } }, 'p')).works, [])
})
