import assert from 'node:assert/strict'
import { existsSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorkshop } from '../../../dev/stand-ins/account/workshop.ts'
import { openWorks } from '../../../test/works/open.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { writePageState } from '../library/page-state.ts'
import { purgeLibrary } from '../works/bin/purge.ts'
import { archiveItems } from '../works/bin/recycle-bin.ts'
import type { Job } from '../works/database/records.ts'
import { visibleWorks } from '../works/visible-works.ts'
import { Publishing } from './records/publishing.ts'
import { saveDraft } from './records/save-draft.ts'
import { projectKey, WorkSync } from './work-sync.ts'

test('finished videos of the page can be published, each by who made it, and nothing is written twice', async t => {
  const { engine, folder, account } = await openWorkshop(t)
  const session = { owner: 'me' as string | null }
  const { store, storage } = openWorks(folder, session)
  const sources = { works: store, owner: () => session.owner, account: () => assert.fail() }
  const publishing = new Publishing(join(folder, 'publishing'), sources)
  const cleared: string[] = []
  const sync = new WorkSync({
    folder,
    engine,
    store,
    storage,
    publishing,
    owner: () => session.owner ?? undefined,
    isBusy: () => false,
    clearSource: async id => cleared.push(id),
  })

  const file = (name: string) => join(folder, `${name}.mp4`)
  const finish = (id: string, outputId = id, values: Partial<Task> = {}) => {
    writeFileSync(file(outputId), outputId)
    engine.state.files[outputId] = file(outputId)
    const known = engine.state.tasks.findIndex(task => task.id === id)
    const task = { id, outputId, operation: 'render', status: 'succeeded', payload: {}, ...values } as Task
    engine.state.tasks.splice(Math.max(known, 0), known < 0 ? 0 : 1, task)
  }
  for (const id of ['a', 'b', 'lost', 'bin']) finish(id)
  finish('silent', 'silent', { operation: 'talk', media: { video: true } as Task['media'] })
  finish('foreign', 'foreign', { billingOwner: 'somebody' })
  const ids = ['a', 'lost', 'b', 'bin', 'silent', 'foreign', 'unknown']
  const page = {
    projects: [{ id: 'p', name: '咖啡', created_at: 0 }],
    works: ids.map((id, at) => ({
      id,
      outputId: id,
      projectId: 'p',
      title: id === 'b' ? 'x'.repeat(300) : `作品:${id}?`,
      status: 'success',
      type: 'video',
      created_at: (at + 1) * 1000,
    })),
  }
  await writePageState(engine, page)
  const key = projectKey('me', 'p')
  const visible = (owner = 'me') => visibleWorks(store, projectKey(owner, 'p'), owner).map(({ id }) => id)

  renameSync(file('lost'), file('away'))
  await Promise.all([sync.sync(), sync.sync(), sync.sync()])
  assert.deepEqual(visible(), ['bin', 'b', 'a'], 'one missing video stops no other')
  renameSync(file('away'), file('lost'))
  await sync.sync()
  assert.deepEqual(visible(), ['bin', 'b', 'lost', 'a'])
  const { output_path: copy } = store.task('a') as Job & { output_path: string }
  assert.match(copy, /咖啡--.*a-作品_a_\.mp4$/)
  assert.equal(store.task('b').output_path!.length, 259)
  assert.equal(readFileSync(copy, 'utf8'), 'a')
  assert.deepEqual(publishing.draft('a')?.title, '作品:a?')

  const stamps = () =>
    ['kesto.sqlite', 'source-map.json', 'publishing/publishing.json'].map(name => statSync(join(folder, name)).mtimeMs)
  const before = stamps()
  await sync.sync()
  assert.deepEqual(stamps(), before)

  rmSync(copy)
  await sync.sync()
  assert.deepEqual(visible(), ['bin', 'b', 'lost', 'a'], 'a copy that was deleted by hand is there again')

  saveDraft(publishing, 'a', { ...publishing.draft('a'), title: '我的标题' })
  finish('a', 'a2')
  page.works[0]!.outputId = 'a2'
  archiveItems(store, key, 'work', ['bin'])
  await writePageState(engine, page)
  await sync.sync()
  assert.equal(readFileSync(copy, 'utf8'), 'a2', 'a video that was made anew takes the place of the old one')
  assert.deepEqual([publishing.draft('a')?.title, visible()], ['我的标题', ['b', 'lost', 'a']])
  purgeLibrary({ store, project: key, kind: 'work', id: 'bin' })
  await writePageState(engine, page)
  await sync.sync()
  assert.deepEqual([cleared, visible()], [['bin'], ['b', 'lost', 'a']])

  const { output_path: lost } = store.task('lost')
  page.works = page.works.filter(({ id }) => id !== 'lost')
  engine.state.deletedWorkIds = ['lost']
  await writePageState(engine, page)
  await sync.sync()
  assert.deepEqual([visible(), existsSync(lost!)], [['b', 'a'], false], 'deleted from the page, it is gone from here')

  session.owner = 'you'
  rmSync(file('b'))
  await sync.sync()
  assert.deepEqual([visible('you'), store.projects().length], [[], 1])
  assert.ok(account.user)
})
