import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { renderKind } from '../render/kind.ts'
import { Engine } from '../tasks/engine.ts'
import { firstList } from './first-list.ts'
import { writePageState } from './page-state.ts'

test('the first list holds the newest creations of one project, with their own tasks and works', async t => {
  const root = mkdtempSync(join(tmpdir(), 'first-list-'))
  t.after(() => rmSync(root, { recursive: true, force: true }))
  const engine = new Engine(root, { kinds: { render: renderKind } })
  assert.equal(await firstList(engine), null, 'a new library has no page state')

  const creations = Array.from({ length: 300 }, (_, number) => {
    const projectId = number % 3 ? 'tea' : 'spring'
    return { id: `c${number}`, projectId, createdAt: number, updatedAt: number }
  })
  for (const { id } of creations.slice(0, 3))
    await engine.add({ id: `of-${id}`, operation: 'render', status: 'succeeded', payload: { creationId: id } } as never)
  creations[0]!.updatedAt = 1000 // somebody has worked on an old one
  await writePageState(engine, {
    projects: [{ id: 'spring' }, { id: 'tea' }],
    creations,
    creatorDrafts: Object.fromEntries(creations.map(({ id }) => [id, { script: id }])),
    works: creations.map(({ id }) => ({ id: `w-${id}`, creationId: id })),
  } as never)

  const { projectId, frontendState, tasks } = (await firstList(engine))!
  const shown = frontendState.creations!.map(({ id }) => id)
  assert.deepEqual([projectId, shown[0], shown[1]], ['spring', 'c0', 'c297'])
  assert.ok(shown.length < 100)
  assert.deepEqual(Object.keys(frontendState.creatorDrafts!).sort(), shown.toSorted())
  assert.equal(frontendState.works.length, shown.length)
  assert.deepEqual(
    tasks.map(({ id }) => id),
    ['of-c0'],
  )
  assert.equal((await firstList(engine, 'tea'))!.frontendState.creations![0]!.id, 'c299')
})
