import assert from 'node:assert/strict'
import { test } from 'node:test'
import { persistSavedWork } from './saved-work.ts'

interface Kept {
  id: string
  projectId: string
  title?: string
  saveState?: 'pending' | 'saved'
}

const record: Kept = { id: 'w', projectId: 'p' }
const listed = { works: [{ id: 'w', status: 'success', outputBytes: 9 }] }

/** Saves with a disk that fails at one of its writes, and answers what stood in the state at each of them. */
function saving(works: Kept[], { snapshot = listed as { works?: object[] }, failsAt = 0 } = {}) {
  const written: (string | undefined)[] = []
  const persist = async () => {
    written.push(works.find(({ id }) => id === 'w')?.saveState)
    if (written.length === failsAt) throw new Error('磁盘已满')
  }
  const project = async () => snapshot as typeof listed
  return { written, done: persistSavedWork({ state: { works }, record, persist, project }) }
}

test('a work counts as saved when the list of works shows its file', async () => {
  const works: Kept[] = [
    { id: 'x', projectId: 'p' },
    { ...record, title: '花店' },
  ]
  const { written, done } = saving(works)
  assert.deepEqual((await done).record, { ...record, title: '花店', saveState: 'saved' })
  assert.deepEqual(written, ['pending', 'saved'])
  assert.deepEqual(
    works.map(({ id, saveState }) => `${id} ${saveState}`),
    ['x undefined', 'w saved'],
  )

  for (const wrong of [{ outputBytes: 0 }, { status: 'failed' }, { id: 'x' }]) {
    const works: Kept[] = []
    const { done } = saving(works, { snapshot: { works: [{ ...listed.works[0], ...wrong }] } })
    await assert.rejects(done, { message: '成片文件已保留，作品列表尚未确认保存成功，请重试保存' })
    assert.equal(works[0]?.saveState, 'pending')
  }
})

test('a failed write leaves what is on disk', async () => {
  const works: Kept[] = []
  await assert.rejects(saving(works, { failsAt: 1 }).done, { message: '磁盘已满' })
  assert.deepEqual(works, [])
  await assert.rejects(saving(works, { failsAt: 2 }).done, { message: '磁盘已满' })
  assert.deepEqual(works, [{ ...record, saveState: 'pending' }])
})
