import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { test } from 'node:test'
import type { DeletionRequest } from '../../src/shared/contract.ts'
import type { StoredState } from '../../src/shared/page-state.ts'
import type { PublishingOperation, PublishingOperations } from '../../src/shared/publishing/operations.ts'
import { openWithTalk } from '../finished-video/talk.ts'

test('a creation, its work, its project and its presenter go one by one, and nothing that others use goes along', async t => {
  const { host, engine, own, mainId } = await openWithTalk(t)
  const { id: person, videoId } = engine.state.characters[0]!
  const [film, face] = [engine.file(`output-${mainId}`), engine.file(videoId)]
  const { frontendState } = await host.resources()
  const work = {
    id: mainId,
    ...own,
    title: '手冲咖啡',
    status: 'success',
    type: 'vocaret',
    outputId: `output-${mainId}`,
  }
  let page = {
    ...frontendState!,
    projects: ['p', 'q'].map(id => ({ id, name: id, created_at: 1 })),
    creations: [{ id: own.creationId, projectId: 'p', createdAt: 1, updatedAt: 1 }],
    works: [{ ...work, sourceKind: 'talk', artifacts: { cover: 'lost' } }],
    people: [{ id: person, appearances: [{ id: person }] }],
    projectPeople: { p: [person], q: [person] },
  } as unknown as StoredState
  await host.saveState(JSON.stringify(page))
  const remove = async (request: DeletionRequest) => {
    page = (await host.deleteLocal({ ...request, frontendState: JSON.stringify(page) })).frontendState
  }
  const call = <Name extends PublishingOperation>(name: Name, ...args: Parameters<PublishingOperations[Name]>) =>
    host.publishingCall(name, args)
  const works = async () => (await host.publishingSnapshot('p')).works.map(({ id }) => id)
  const toBin = async () => {
    const { token } = await call('previewArchiveLibrary', 'p', 'work', [mainId])
    await call('archiveLibrary', 'p', 'work', [mainId], token)
  }

  assert.deepEqual(await works(), [mainId])
  const [{ poster = '' } = {}] = (await host.publishingSnapshot('p')).works
  assert.match(poster, /output-thumbnail/, 'a work that has lost its cover shows itself')
  await remove({ kind: 'creation', id: own.creationId })
  await toBin()
  assert.deepEqual(await works(), [])
  await call('restoreLibrary', 'p', 'work', mainId)
  assert.deepEqual([await works(), existsSync(film)], [[mainId], true], 'a saved work outlives its creation')
  await toBin()
  assert.equal((await call('purgeLibrary', 'p', 'work', mainId)).deleted, true)
  assert.deepEqual([await works(), existsSync(film), existsSync(face)], [[], false, true])

  await remove({ kind: 'project', id: 'p' })
  assert.ok(existsSync(face), 'the other project still shows the presenter')
  await remove({ kind: 'appearance', id: person, projectId: 'q' })
  assert.equal(existsSync(face), false)
})
