import assert from 'node:assert/strict'
import fs, { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { StoredState } from '../../shared/page-state.ts'
import type { Operation, Task } from '../../shared/tasks/task.ts'
import { pageStateJournal, readPageState, saveFrontendState } from '../library/page-state.ts'
import { characters } from '../library/presenters/presenter-import.ts'
import { Engine } from '../tasks/engine.ts'
import { resumeCleanup } from './cleanup-journal.ts'
import { clean } from './local-cleanup.ts'

const MUSIC = { name: '晨光', prompt: '轻快的钢琴', duration: 30 }

function library(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'cleanup-'))
  t.after(() => rmSync(root, { recursive: true }))
  const engine = new Engine(root)
  const { state } = engine
  const path = (file: string) => join(root, file)
  const file = (name: string, content = name) => {
    mkdirSync(dirname(path(name)), { recursive: true })
    writeFileSync(path(name), content)
    return path(name)
  }
  const task = (id: string, operation: Operation, payload: object, fields: Partial<Task> = {}) => {
    const outputId = `output-${id}`
    state.files[outputId] = file(`outputs/${id}.mp4`)
    const base = { id, operation, status: 'succeeded', createdAt: 1, fingerprint: '', outputId }
    state.tasks.unshift({ ...base, payload: { projectId: 'p', ...payload }, ...fields } as Task)
  }
  const left = (...files: string[]) => files.filter(name => existsSync(path(name)))
  return { root, engine, state, file, task, left }
}

const page = (fields: object = {}) => ({ projects: [{ id: 'p' }], works: [], ...fields }) as unknown as StoredState
const ids = (list: { id: string }[]) => list.map(({ id }) => id).toSorted()

test('a creation goes with what only it used; open work and saved videos outlive it', async t => {
  const { engine, state, file, task, left } = library(t)
  task('speech', 'speech', { creationId: 'c1' })
  task('talk', 'talk', { creationId: 'c1', speechId: 'speech' })
  task('part', 'speech', { creationId: 'x', segmentOf: 'talk' })
  task('render', 'render', { creationId: 'c1', mainId: 'talk' }, { quality: { ok: true } as never })
  task('draft', 'render', { creationId: 'c1' }, { billing: { pending: true } })
  task('open', 'talk', { creationId: 'c1' }, { status: 'unknown', remoteId: 'r' })
  task('other', 'talk', { creationId: 'c2', speechId: 'speech' })
  const made = ['renders/talk/scenes/1.html', 'talk-inputs/talk-upload.mp4', 'character-analysis/talk.part']
  const others = ['renders/other/page.html', 'talk-inputs/talks.mp4', 'talk-inputs/open-upload.mp4']
  for (const name of [...made, ...others]) file(name)
  const frontendState = page({
    creations: [
      { id: 'c1', projectId: 'p' },
      { id: 'c2', projectId: 'p' },
    ],
    creatorDrafts: { c1: { title: '未命名创作', script: '咖啡怎么冲？先烧水。' }, c2: {} },
    works: [{ id: 'render', outputId: 'output-render' }],
  })
  const request = { kind: 'creation', id: 'c1', frontendState } as const
  await assert.rejects(clean(engine, request), { code: 'RESOURCE_IN_USE', message: /^“咖啡怎么冲”仍在处理/ })
  assert.equal(state.tasks.length, 7)

  const result = await clean(engine, { ...request, archivePending: true })
  assert.deepEqual(ids(state.tasks), ['draft', 'open', 'other', 'render', 'speech'])
  const found = Object.fromEntries(state.tasks.map(one => [one.id, one]))
  assert.deepEqual([found.render?.artifactOnly, (found.render as Task<'render'>).quality], [true, { ok: true }])
  assert.deepEqual([found.open?.detached, found.draft?.detached, found.speech?.detached], [true, true, undefined])
  assert.deepEqual(
    left('outputs/talk.mp4', 'outputs/part.mp4', 'outputs/render.mp4', 'outputs/speech.mp4', 'renders/talk', ...made),
    ['outputs/render.mp4', 'outputs/speech.mp4'],
  )
  assert.deepEqual([result.removedFiles, left(...others)], [5, others])
  assert.deepEqual([ids(result.frontendState.creations!), state.files['output-talk']], [['c2'], undefined])
  await assert.rejects(engine.task('music', { ...MUSIC, creationId: 'c1' }), { message: /已删除/ })

  // What came of the open work is known: a background deletion leaves its receipt only.
  found.open!.detachedOutcome = 'succeeded'
  found.draft!.billing = { settled: true }
  const again = JSON.stringify(await readPageState(engine))
  await clean(engine, { ...request, frontendState: again, archivePending: true }, { background: true })
  assert.deepEqual(ids(state.tasks), ['other', 'render', 'speech'])
  assert.equal(state.detachedReceipts?.open?.remoteId, 'r')
})

test('a creation from when its project was one leaves what belongs to the project', async t => {
  const { engine, state, task } = library(t)
  task('speech', 'speech', {})
  task('music', 'music', {})
  task('face', 'avatar-image', {}, { billingOwner: 'me' })
  task('left', 'music', {}, { detached: true })
  const frontendState = page({ creations: [{ id: 'p', projectId: 'p' }] })
  await clean(engine, { kind: 'creation', id: 'p', frontendState })
  assert.deepEqual(ids(state.tasks), ['face', 'music'])
})

test('a project takes along its people and materials, less what others show', async t => {
  const { engine, state, file, left } = library(t)
  for (const id of ['person-1', 'person-2']) {
    state.files[id] = file(`characters/${id}/video.mp4`)
    state.characters.push({ id, videoId: id, posterId: '' } as never)
  }
  for (const [id, projectId] of [
    ['material-1', 'p'],
    ['material-2', 'q'],
  ] as const) {
    state.files[id] = file(`materials/${id}.png`)
    state.materials.push({ id, projectId, kind: '图片', videoId: id })
  }
  const people = [
    { id: 'a', appearances: [{ id: 'person-1' }] },
    { id: 'b', appearances: [{ id: 'x', sourceCharacterId: 'person-2' }] },
  ]
  const projects = [{ id: 'p' }, { id: 'q' }]
  state.characters.push({ id: 'shipped' } as never)
  people.push({ id: 'shipped', appearances: [{ id: 'shipped' }] })
  const projectPeople = { p: ['a', 'b', 'shipped'], q: ['b'] }
  const frontendState = page({ projects, people, projectPeople, exampleSampleCharacterIds: ['shipped'] })
  const { frontendState: after } = await clean(engine, { kind: 'project', id: 'p', frontendState })
  const kept = { people: ids(after.people!), characters: ids(state.characters), materials: ids(state.materials) }
  assert.deepEqual([ids(after.projects), after.projectPeople], [['q'], { q: ['b'] }])
  assert.deepEqual(kept, { people: ['b', 'shipped'], characters: ['person-2', 'shipped'], materials: ['material-2'] })
  assert.deepEqual(left('characters/person-1', 'characters/person-2', 'materials/material-1.png'), [
    'characters/person-2',
  ])
})

test('an appearance leaves one project; the person stays whole in the others', async t => {
  const { engine, state } = library(t)
  const appearances = [{ id: 'person-1' }, { id: 'person-2' }]
  state.characters.push(...(appearances as never[]))
  const frontendState = page({ people: [{ id: 'a', appearances }], projectPeople: { p: ['z', 'a'], q: ['a'] } })
  const remove = async (projectId: string, before: StoredState) =>
    (await clean(engine, { kind: 'appearance', id: 'person-1', projectId, frontendState: before })).frontendState
  const once = await remove('p', frontendState)
  const copy = once.projectPeople!.p!.at(-1)!
  assert.match(copy, /^person-[\w-]{36}$/)
  assert.deepEqual(
    once.people?.map(person => [person.id, ids(person.appearances!)]),
    [
      ['a', ['person-1', 'person-2']],
      [copy, ['person-2']],
    ],
  )
  const twice = await remove('q', once)
  assert.deepEqual([twice.projectPeople?.q, ids(state.characters)], [['a'], ['person-2']])
})

test('a face that every project has removed is offered to none, and goes with the last video made with it', async t => {
  const { engine, state, file, task, left } = library(t)
  const [face, voice] = ['characters/person-1/video.mp4', 'voices/user-1.wav']
  for (const [id, name] of Object.entries({ 'person-1': face, 'user-1': voice })) state.files[id] = file(name)
  task('made', 'avatar-video', {}, { savedCharacterId: 'person-1' } as object)
  task('speech', 'speech', { creationId: 'c1', voiceId: 'user-1' })
  task('talk', 'talk', { creationId: 'c1', speechId: 'speech', characterId: 'person-1' })
  const media = { videoId: 'person-1', posterId: 'person-1-poster', voiceId: 'user-1', avatarTaskId: 'made' }
  state.characters.push({ id: 'person-1', ...media } as never)
  state.userVoices.push({ id: 'user-1', name: '小林', duration: 6, avatarTaskId: 'made', avatarSaved: true })
  const draft = { appearance: 'person-1' }
  const frontendState = page({
    people: [{ id: 'a', appearances: [{ id: 'person-1' }] }],
    projectPeople: { p: ['a'] },
    creations: [{ id: 'c1', projectId: 'p' }],
    creatorDrafts: { c1: draft, 'only begun': draft },
    creation: { p: { ...draft, voice: 'user-1' } },
  })
  const once = await clean(engine, { kind: 'appearance', id: 'person-1', projectId: 'p', frontendState })
  assert.deepEqual([characters(engine), ids(state.tasks)], [[], ['speech', 'talk']])
  assert.deepEqual(left(face, voice, 'outputs/made.mp4'), [face, voice], 'the video can be made again')

  await clean(engine, { kind: 'creation', id: 'c1', frontendState: once.frontendState as StoredState })
  assert.deepEqual([left(face, voice), state.characters, state.userVoices], [[], [], []])
})

test('what is in use, shipped or unknown is not deleted', async t => {
  const { engine, state, task } = library(t)
  state.materials.push({ id: 'material-1', projectId: 'p', kind: '音频', videoId: 'material-1' })
  task('render', 'render', { creationId: 'c', musicId: 'material-1' }, { status: 'queued' })
  state.characters.push({ id: 'person-1' } as never)
  task('batch', 'autopilot-batch', { common: { characterId: 'person-1' } }, { status: 'running' })
  const people = [{ id: 'a', appearances: [{ id: 'person-1' }] }]
  const shown = page({ people, projectPeople: { p: ['a'] } })
  const before = structuredClone(state)
  const remove = clean(engine, { kind: 'appearance', id: 'person-1', projectId: 'p', frontendState: shown })
  await assert.rejects(remove, { code: 'RESOURCE_IN_USE' }, 'the rest of the batch is still to be made')
  const refused: [kind: string, id: string, message: RegExp, state?: unknown][] = [
    ['material', 'material-1', /^“相关创作”仍在处理/],
    ['material', 'bgm-1', /内置素材不可删除/],
    ['folder', 'x', /删除对象无效/],
    ['work', 'x'.repeat(161), /删除对象无效/],
    ['work', 'x', /工程状态未准备好/, { projects: [] }],
    ['appearance', 'x', /请选择形象所属工程/],
    ['example-reset', 'p', /示例工程身份不匹配/],
    ['avatar-task', 'render', /不属于当前账号或工程/],
  ]
  for (const [kind, id, message, frontendState = page()] of refused)
    await assert.rejects(clean(engine, { kind, id, frontendState } as never), { message })
  assert.deepEqual(state, before)
})

test('what the page saves while a deletion in the background waits for it stays', async t => {
  const { engine, task } = library(t)
  task('talk', 'talk', { creationId: 'c1' }, { detached: true, detachedOutcome: 'succeeded' })
  const write = (script: string) => {
    const creations = ['c1', 'c2'].map(id => ({ id, projectId: 'p' }))
    return saveFrontendState(engine, JSON.stringify(page({ creations, creatorDrafts: { c2: { script } } })))
  }
  await write('第一稿')
  const saving = write('第二稿')
  await clean(engine, { kind: 'creation', id: 'c1', archivePending: true }, { background: true })
  await saving
  const { creations, creatorDrafts } = (await readPageState(engine))!
  assert.deepEqual([ids(creations!), creatorDrafts], [['c2'], { c2: { script: '第二稿' } }])
})

test('only files of the library go, and only those that nothing names', async t => {
  const { engine, state, file, left } = library(t)
  const outside = mkdtempSync(join(tmpdir(), 'outside-'))
  t.after(() => rmSync(outside, { recursive: true }))
  writeFileSync(join(outside, 'own.mp4'), '')
  const add = (id: string, path: string) => {
    state.files[id] = path
    state.materials.push({ id, projectId: 'p', kind: '视频', videoId: id })
  }
  add('material-1', join(outside, 'own.mp4'))
  add('material-2', file('materials/shared.mp4'))
  state.files['material-3'] = state.files['material-2']!
  const frontendState = page({ assets: { p: [{ id: 'material-1' }] }, drafts: { p: 'http://h/media/material-3?t=1' } })
  for (const id of ['material-1', 'material-2']) await clean(engine, { kind: 'material', id, frontendState })
  assert.ok(existsSync(join(outside, 'own.mp4')))
  assert.equal(left('materials/shared.mp4').length, 1)
  await clean(engine, { kind: 'material', id: 'material-3', frontendState: page() })
  assert.deepEqual([left('materials').length, state.files['material-2']], [1, state.files['material-3']])
})

test('a deletion that was cut off is finished at the next start, and takes nothing newer along', async t => {
  const { root, engine, state, file, task, left } = library(t)
  task('talk', 'talk', { creationId: 'c1' })
  file('outputs/talk.srt')
  const frontendState = page({ creations: [{ id: 'c1', projectId: 'p' }] })
  await saveFrontendState(engine, JSON.stringify(frontendState))

  const { save } = engine
  const full = { save: () => Promise.reject(new Error('磁盘已满')) }
  Object.assign(engine, full)
  const { frontendState: after, removedFiles } = await clean(engine, { kind: 'creation', id: 'c1', frontendState })
  assert.deepEqual(await readPageState(engine), after, 'nobody goes on working in it')
  assert.equal(removedFiles, 2, 'there is more room now')
  const restarted = new Engine(root)
  assert.equal(restarted.state.tasks.length, 0, 'no store was written before')

  const copy = mkdtempSync(join(tmpdir(), 'copy-'))
  t.after(() => rmSync(copy, { recursive: true }))
  cpSync(root, copy, { recursive: true })
  const stillFull = Object.assign(new Engine(copy), full)
  await resumeCleanup(stillFull)
  assert.deepEqual((await readPageState(stillFull))!.creations, [], 'the application opens all the same')
  const cutOff = new Engine(copy)
  writeFileSync(pageStateJournal(cutOff), '"') // so was the save of the page's state
  await resumeCleanup(cutOff)
  assert.deepEqual((await readPageState(cutOff))!.creations, [])

  // The same process goes on instead, and changes both states.
  Object.assign(engine, { save })
  await engine.task('music', { ...MUSIC, projectId: 'p' })
  await saveFrontendState(engine, JSON.stringify([['projects', 'p', { id: 'p', name: '新名' }]]))
  await assert.rejects(clean(engine, { kind: 'work', id: 'w', frontendState }), { message: /请重启客户端后重试/ })
  writeFileSync(join(root, 'outputs/talk.srt'), 'written by somebody else')
  const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-')) // renders have moved to another disk
  t.after(() => rmSync(elsewhere, { recursive: true }))
  mkdirSync(join(elsewhere, 'talk'))
  symlinkSync(elsewhere, join(root, 'renders'), 'junction')

  const next = new Engine(root)
  await resumeCleanup(next)
  assert.deepEqual([next.state.tasks.map(one => one.operation), next.state.deletedCreationIds], [['music'], ['c1']])
  const { projects, creations } = (await readPageState(next))!
  assert.deepEqual([projects, creations], [[{ id: 'p', name: '新名' }], []])
  const files = left('outputs/talk.mp4', 'outputs/talk.srt', 'renders/talk', 'cleanup-pending.json')
  assert.deepEqual(files, ['outputs/talk.srt', 'renders/talk'])
  assert.equal(state.tasks.length, 1)
})

test('what is in use fails no deletion; a file goes with the next one', async t => {
  const { engine, task, left } = library(t)
  for (const id of ['c1', 'c2']) task(`talk-${id}`, 'talk', { creationId: id })
  const creations = [
    { id: 'c1', projectId: 'p' },
    { id: 'c2', projectId: 'p' },
  ]
  const { rmSync: remove, rmdirSync: removeFolder } = fs
  const free = () => {
    Object.assign(fs, { rmSync: remove, rmdirSync: removeFolder })
    syncBuiltinESMExports()
  }
  t.after(free)
  fs.rmSync = (path, options) => {
    if (String(path).endsWith('.mp4')) throw Object.assign(new Error('busy'), { code: 'EBUSY' })
    remove(path, options)
  }
  fs.rmdirSync = () => {
    throw Object.assign(new Error('busy'), { code: 'EBUSY' })
  }
  syncBuiltinESMExports()
  const first = await clean(engine, { kind: 'creation', id: 'c1', frontendState: page({ creations }) })
  assert.deepEqual([first.removedFiles, engine.state.tasks.length], [0, 1])
  free()
  const { frontendState } = first
  const second = await clean(engine, { kind: 'creation', id: 'c2', frontendState: frontendState as StoredState })
  assert.equal(second.removedFiles, 1)
  assert.deepEqual(left('outputs/talk-c1.mp4', 'outputs/talk-c2.mp4', 'cleanup-pending.json'), [])
})
