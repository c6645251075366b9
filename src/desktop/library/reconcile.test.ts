import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { StoredState } from '../../shared/page-state.ts'
import { reconcile } from './reconcile.ts'

const stored = (page: object) => page as StoredState

test('nothing deleted comes back with a late save of the page', () => {
  const page = reconcile(
    stored({
      projects: [{ id: 'p1' }, { id: 'p2' }],
      works: [{ id: 'w1' }, { id: 'w2' }],
      creations: [
        { id: 'c1', projectId: 'p1' },
        { id: 'c2', projectId: 'p2' },
        { id: 'c3', projectId: 'p1' },
      ],
      creatorDrafts: { c1: { projectId: 'p1' }, c2: { projectId: 'p2' }, c3: { projectId: 'p1' } },
      creation: { p1: { creationId: 'c1' }, p2: { creationId: 'c2' } },
      assets: { p1: [{ id: 'm1' }, { id: 'm2' }], p2: [{ id: 'm3' }] },
      avatarDrafts: { p2: {} },
      deletedCreationIds: ['c0'],
    }),
    {
      deletedWorkIds: ['w1'],
      deletedCreationIds: ['c1'],
      deletedProjectIds: ['p2'],
      deletedMaterialIds: ['m1', 'm2'],
      materials: [{ id: 'm2' }], // imported again after its deletion
    },
  )
  assert.deepEqual(page, {
    projects: [{ id: 'p1' }],
    works: [{ id: 'w2' }],
    creations: [{ id: 'c3', projectId: 'p1' }],
    creatorDrafts: { c3: { projectId: 'p1' } },
    creation: {},
    assets: { p1: [{ id: 'm2' }] },
    avatarDrafts: {},
    removedAppearances: {},
    deletedCreationIds: ['c0', 'c1'],
  })
})

test('a person leaves a project with the last appearance shown there', () => {
  const people = [
    { id: 'one', appearances: [{ id: 'a', sourceCharacterId: 'person-1' }] },
    { id: 'two', appearances: [{ id: 'person-2' }, { id: 'person-3' }] },
  ]
  const page = reconcile(
    stored({ projects: [], works: [], people, projectPeople: { p1: ['one', 'two', 'nobody'], p2: ['one'] } }),
    { removedAppearances: { p1: ['person-1', 'person-2'] }, materials: [] },
  )
  assert.deepEqual(page.projectPeople, { p1: ['two'], p2: ['one'] })
  assert.equal(page.people?.length, 2)
})
