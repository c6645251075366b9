import assert from 'node:assert/strict'
import { test } from 'node:test'
import { persistSavedWork } from './saved-work.ts'

interface Kept {
  id: string
  projectId: string
  title?: string
  url?: string
  saveState?: 'pending' | 'saved'
}

const record: Kept = { id: 'w', projectId: 'p', title: '新' }
const listed = { works: [{ id: 'w', status: 'success', outputBytes: 5 }] }

/** Saves over an older work; `disk` gets what every write held. */
function saving(answer: object, failAt = 0) {
  const state = {
    works: [
      { id: 'other', projectId: 'p' },
      { id: 'w', projectId: 'p', title: '旧', url: 'u' },
    ] as Kept[],
  }
  const disk: (string | undefined)[] = []
  const persist = async () => {
    if (disk.length + 1 === failAt) throw new Error('磁盘已满')
    disk.push(state.works.find(({ id }) => id === 'w')?.saveState)
  }
  const result = persistSavedWork({ state, record, persist, project: async () => answer as typeof listed })
  return { state, disk, result }
}

test('a work is saved only when the list shows it with its file, and replaces the one before it', async () => {
  const { state, disk, result } = saving(listed)
  await result
  assert.deepEqual(disk, ['pending', 'saved'])
  assert.deepEqual(state.works[1], { ...record, url: 'u', saveState: 'saved' })

  for (const works of [[], [{ ...listed.works[0], outputBytes: 0 }], [{ ...listed.works[0], status: 'failed' }]]) {
    const { state, result } = saving({ works })
    await assert.rejects(result, /作品列表尚未确认保存成功/)
    assert.equal(state.works[1]!.saveState, 'pending')
  }
})

test('a save that does not reach the disk leaves what was there', async () => {
  const first = saving(listed, 1)
  await assert.rejects(first.result, /磁盘已满/)
  assert.deepEqual(first.state.works[1], { id: 'w', projectId: 'p', title: '旧', url: 'u' })
  const second = saving(listed, 2)
  await assert.rejects(second.result, /磁盘已满/)
  assert.equal(second.state.works[1]!.saveState, 'pending')
})
