import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { StoredState } from '../../shared/page-state.ts'
import { migrate } from './example-project.ts'

const stored = (page: object) => page as StoredState
const nothing = { tasks: [], materials: [] }
const names = ({ projects }: StoredState) => projects.map(({ name }) => name)

test('samples of earlier versions stay as projects where the user worked in them, else they go', () => {
  const page = stored({
    projects: [
      { id: 'vocaret-intro', name: '花间日常' },
      { id: 'vocaret-knowledge', name: '知识分享' },
      { id: 'own', name: '历史创作' },
    ],
    works: [{ id: 'w', projectId: 'vocaret-intro' }],
    assets: { 'vocaret-knowledge': [{ id: 'bgm-1' }] },
  })
  assert.equal(migrate(page, nothing, ['person']), true)
  assert.deepEqual(names(page), ['示例工程', '历史创作 2', '历史创作'])
  assert.deepEqual([page.projects[1]?.origin, page.assets], ['legacy', {}])
  assert.deepEqual([page.exampleProjectId, page.projectPeople], ['vocaret-example', { 'vocaret-example': ['person'] }])
  assert.equal(migrate(page, nothing, []), false)
})

test('a project that is the example already stays it; one that only shares a name is the user’s own', () => {
  const page = stored({
    projects: [
      { id: 'vocaret-intro', name: '示例工程' },
      { id: 'own', name: '花间日常' },
    ],
    works: [],
  })
  migrate(page, nothing, [])
  assert.deepEqual([page.exampleProjectId, names(page)], ['vocaret-intro', ['示例工程', '花间日常']])
})
