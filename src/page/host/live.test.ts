import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { fake } from '../../../test/page/connect.ts'
import type { ProgressEvent } from '../../shared/contract.ts'
import { nobody, shell } from '../state/shell-state.ts'
import { vocaretLocal } from '../state/store.ts'
import { keepAccount } from './account.ts'
import { kesto } from './adapter.ts'
import { deleteLocal } from './deletion.ts'
import { liveListeners, vocaretLive } from './live.ts'

const { state } = vocaretLocal
const { resources } = fake
const saved = () => resources.frontendState!
const [first] = resources.characters.map(({ id }) => id)
const isFilmed = (id: string) =>
  resources.tasks.some(({ operation, payload }) => operation === 'talk' && payload.creationId === id)
const drafts = Object.keys(saved().creatorDrafts!)
const planned = drafts.find(id => !isFilmed(id))!
const filmed = drafts.find(isFilmed)!

before(async () => {
  Object.assign(saved(), {
    jobs: [{ id: 'old' }],
    removedAppearances: { spring: [first] },
    exampleProjectSelectPending: true,
  })
  for (const id of [planned, filmed]) saved().creatorDrafts![id]!.appearance = 'gone'
  saved().creatorDrafts!['creation-demo-1']!.voice = 'user-of-another-session'
  const snapshot = { script: '早', title: '早', voiceId: 'v', packaging: { style: 'title' } }
  const asBefore = { url: 'http://127.0.0.1:1/old', quality: { pass: true }, snapshot }
  Object.assign(saved().works![0]!, asBefore)
  vocaretLocal.load()
  await vocaretLive.initialize()
  await vocaretLocal.persist()
})

test('the start joins what both sides know, and from then on saves reach the back end', () => {
  assert.deepEqual(
    state.projects.map(({ name }) => name),
    ['春季上新', '茶室日常'],
  )
  assert.ok(!state.projectPeople.spring!.includes(first!), 'a presenter that was taken out stays out')
  assert.ok(state.projectPeople.tea!.includes(first!))
  assert.equal(state.creatorDrafts[planned]!.appearance, first, 'a lost choice is replaced')
  assert.equal(state.creatorDrafts[filmed]!.appearance, 'gone', 'whoever is in a video stays in it')
  assert.equal(state.creatorDrafts['creation-demo-1']!.voice, 'user-of-another-session')
  assert.equal(state.works[0]!.url, '/media/finished.mp4', 'addresses are those of this run')
  const music = state.assets.tea!.filter(({ id }) => id.startsWith('bgm-'))
  assert.equal(music.length, resources.music.length)
  assert.equal(shell.projectId, state.exampleProjectId)
  assert.equal('exampleProjectSelectPending' in saved(), false)
})

test('a new project has presenters and music at once', () => {
  const id = kesto.createProject('夏天')
  assert.deepEqual(
    state.projectPeople[id],
    resources.characters.map(({ id }) => id),
  )
  assert.ok(state.assets[id]!.length)
})

test('a burst of task events is told once, and a late one undoes nothing', async () => {
  let told = 0
  liveListeners.tasks.push(() => told++)
  const talk = resources.tasks.find(({ operation }) => operation === 'talk')!
  for (const progress of [70, 80, 75]) fake.tell({ ...talk, eventSequence: 9, progress } as ProgressEvent)
  assert.equal(vocaretLive.resources.tasks.find(({ id }) => id === talk.id)!.progress, 80)
  await pause(300)
  assert.equal(told, 1)
})

test('the queue shows each video that is made; nothing is saved that the tasks know', async () => {
  await vocaretLive.refreshTasks()
  const rows = (await kesto.snapshot('spring')).creationQueue
  const row = (stage: string) => rows.find(job => job.stage === stage)
  assert.equal(row('正在处理')?.resolution, '1080 × 1920')
  assert.equal(row('操作未完成')?.error, '连接服务超时，请稍后重试')
  assert.equal(row('成片已生成')?.progress, 100)
  await vocaretLocal.persist()
  fake.calls.length = 0
  await vocaretLive.refreshTasks()
  await vocaretLocal.persist()
  assert.equal(fake.calls.filter(({ name }) => name === 'saveState').length, 0)
  assert.deepEqual(['jobs' in saved(), 'quality' in saved().works[0]!], [false, false])
  assert.deepEqual(saved().works[0]!.snapshot, { script: '早', title: '早' }, 'its task knows how it was made')
})

test('a deletion keeps what the page did meanwhile, and touches nothing when the account changed', async () => {
  fake.next('deleteLocal', { hold: true })
  const deletion = deleteLocal('creation', 'creation-demo-0', { archivePending: true })
  await pause(5)
  state.creatorDrafts['creation-demo-1']!.title = '改了标题'
  fake.release('deleteLocal')
  await deletion
  assert.equal(state.creatorDrafts['creation-demo-0'], undefined)
  assert.equal(state.creatorDrafts['creation-demo-1']!.title, '改了标题')
  assert.ok(!vocaretLive.resources.tasks.some(({ creationId }) => creationId === 'creation-demo-0'))
  const [clip] = state.assets.spring!
  await deleteLocal('material', clip!.id)
  assert.ok(!state.assets.spring!.includes(clip!))

  await kesto.accountRefresh()
  fake.next('deleteLocal', { hold: true })
  const late = deleteLocal('creation', 'creation-demo-1')
  await pause(5)
  keepAccount({ ...nobody, sessionRevision: 2, loggedIn: true, user: { id: 'someone else' } })
  fake.release('deleteLocal')
  await late
  assert.ok(state.creatorDrafts['creation-demo-1'])
})

test('a project keeps its name when the new one is no name or can not be saved', async () => {
  const tea = state.projects.find(({ id }) => id === 'tea')!
  for (const name of ['   ', '<b>', 'a\u200bb', '字'.repeat(81)])
    await assert.rejects(kesto.renameProject('tea', name), /1–80个可见字符/)
  fake.next('saveState', { refuse: { message: '磁盘空间不足' } })
  await assert.rejects(kesto.renameProject('tea', '山野'), /磁盘空间不足/)
  assert.equal(tea.name, '茶室日常')
  await kesto.renameProject('tea', '👩🏽‍🏫 茶')
  await kesto.renameProject('tea', ` ${'𠮷'.repeat(80)} `)
  assert.equal(tea.name, '𠮷'.repeat(80))
})
