import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { fakeStorage } from '../../../test/page/fake-storage.ts'
import { until } from '../../../test/until.ts'
import { kestoProjectMemory } from './project-memory.ts'
import { nobody } from './shell-state.ts'
import { PageStore } from './store.ts'

const KEY = 'vocaret.product060'
let storage: ReturnType<typeof fakeStorage>
beforeEach(() => {
  storage = fakeStorage()
})

test('a state that can not be read is kept aside before the next save takes its place', async () => {
  for (const damaged of ['{"projects":[', 'null', '{"projects":{}}']) {
    storage.entries.set(KEY, damaged)
    const store = new PageStore()
    store.load()
    assert.equal(store.state.projects[0]?.name, '示例工程')
    await store.persist()
    assert.equal(storage.entries.get(`${KEY}.unreadable`), damaged)
  }
})

test('a saved state comes back without the addresses of picked files', async () => {
  const store = new PageStore()
  store.state.projects[0]!.name = '春季上新'
  store.state.voices.push({ id: 'v', name: '说 "blob:" 的人', url: 'blob:http://x/1' })
  await store.persist()
  const next = new PageStore()
  next.load()
  assert.equal(next.state.projects[0]!.name, '春季上新')
  assert.deepEqual(next.state.voices, [{ id: 'v', name: '说 "blob:" 的人', url: '' }])
})

test('changes made while a save runs are in the next one, and only the newest save tells how it ended', async () => {
  const store = new PageStore()
  const outcomes: unknown[] = []
  const written: string[] = []
  const answers: ((error?: Error) => void)[] = []
  store.onSaved.push(failure => outcomes.push(failure))
  store.backing = {
    save: text => {
      written.push(/"name":"(.)"/.exec(text)![1]!)
      return new Promise<void>((resolve, reject) => answers.push(error => (error ? reject(error) : resolve())))
    },
    saveLast: () => {},
  }
  const rename = (name: string) => {
    store.state.projects[0]!.name = name
    return store.persist()
  }
  const asked = (times: number) => until(`save ${times}`, () => answers.length === times)
  const first = rename('一')
  await asked(1)
  const rest = [rename('二'), rename('三')]
  answers[0]!(new Error('磁盘已满'))
  await assert.rejects(first, /磁盘已满/)
  await asked(2)
  answers[1]!()
  await Promise.all(rest)
  assert.deepEqual(written, ['一', '三'])
  assert.deepEqual(outcomes, [undefined])

  const late = rename('四')
  await asked(3)
  store.saveLast()
  answers[2]!()
  await late
  assert.deepEqual(outcomes, [undefined], 'the window has been told how its last save ended')
})

test('a full local storage is a failure only where it is the only copy', async () => {
  storage.full = true
  const store = new PageStore()
  await assert.rejects(store.persist())
  store.backing = { save: async () => {}, saveLast: () => {} }
  await store.persist()
  store.saveLast()
})

test('the project open last is remembered for each account, as long as it exists', () => {
  const account = (id: string) => ({ ...nobody, server: 's', loggedIn: true, user: { id } })
  const projects = ['a', 'b', 'c'].map(id => ({ id, name: id, created_at: 0 }))
  kestoProjectMemory.save(account('lin'), 'b')
  assert.equal(kestoProjectMemory.choose(projects, '', account('lin')), 'b')
  assert.equal(kestoProjectMemory.choose(projects, 'c', account('lin')), 'c')
  assert.equal(kestoProjectMemory.choose(projects, '', account('other')), 'a')
  assert.equal(kestoProjectMemory.choose([], 'gone', account('lin')), '')
})
