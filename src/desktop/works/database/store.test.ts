import assert from 'node:assert/strict'
import { copyFileSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { DatabaseSync } from '@photostructure/sqlite'
import { bindOwner, openStore } from './open-store.ts'
import type { Job } from './records.ts'

function folder(t: TestContext): string {
  const root = mkdtempSync(join(tmpdir(), 'works-store-'))
  t.after(() => rmSync(root, { recursive: true }))
  return root
}

const time = '2026-01-01T00:00:00.000Z'
const project = (id: string) => ({ id, name: id, created_at: time, updated_at: time })

test('a failed transaction leaves no trace, and neither does a failed part of one', t => {
  const root = folder(t)
  const store = openStore(root)
  const names = () => store.projects().map(({ id }) => id)
  assert.throws(() => {
    store.transaction(() => {
      store.put('projects', project('a'))
      store.put('assets', {
        id: 'x',
        project_id: 'nowhere',
        path: '',
        name: '',
        size: 0,
        mtime: 0,
        kind: '',
        created_at: '',
      })
    })
  }, /FOREIGN KEY/)
  assert.deepEqual(names(), [])
  store.transaction(() => {
    store.put('projects', project('b'))
    assert.throws(() => {
      store.transaction(() => {
        store.put('projects', project('c'))
        throw new Error('no')
      })
    })
  })
  assert.deepEqual(names(), ['b'])

  store.db.exec('PRAGMA max_page_count = 1') // no room for anything more
  const large = { ...project('large'), name: 'x'.repeat(1 << 20) }
  const full = { message: '作品记录未能保存，请检查磁盘空间后重试' }
  assert.throws(() => store.transaction(() => store.put('projects', large)), full)
  assert.deepEqual(names(), ['b'])
  store.db.exec('PRAGMA max_page_count = 1000000')

  const copy = join(root, 'copy.sqlite')
  store.copyTo(copy)
  store.transaction(() => store.run('DELETE FROM projects'))
  store.restore(copy)
  assert.deepEqual(names(), ['b'])
  store.close()
  assert.equal(openStore(root).projects().length, 1)
})

test('nothing is lost when a cloud drive puts another file in the place of the open one', t => {
  const root = folder(t)
  const store = openStore(root)
  const [copy, kept]: [string, string[]] = [join(root, 'copy.sqlite'), []]
  store.onReplaced = file => kept.push(file)
  const add = (id: string) => store.transaction(() => store.put('projects', project(id)))
  const names = () => store.projects().map(({ id }) => id)
  add('a')
  copyFileSync(store.file, copy)
  renameSync(copy, store.file)
  add('b')
  assert.deepEqual([names().sort(), kept], [['a', 'b'], []], 'the same again')

  copyFileSync(store.file, copy)
  add('c')
  renameSync(copy, store.file)
  add('d')
  rmSync(store.file)
  add('e')
  store.close()
  assert.equal(openStore(root).projects().length, 5)
  const other = new DatabaseSync(kept[0]!)
  assert.deepEqual([kept.length, other.prepare('SELECT count(*) AS n FROM projects').get()!.n], [1, 2])
  other.close()
})

test('a file of an earlier version opens with all its rows, and what it left running says so', t => {
  const root = folder(t)
  const old = new DatabaseSync(join(root, 'kesto.sqlite'))
  old.exec(`
    CREATE TABLE projects (id TEXT PRIMARY KEY, name TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
    CREATE TABLE tasks (id TEXT PRIMARY KEY, project_id TEXT NOT NULL, type TEXT NOT NULL, status TEXT NOT NULL,
      config TEXT NOT NULL, created_at TEXT NOT NULL, progress REAL DEFAULT 0);
    CREATE TABLE personas (id TEXT PRIMARY KEY, project_id TEXT NOT NULL, name TEXT NOT NULL, config TEXT NOT NULL,
      updated_at TEXT NOT NULL);
    CREATE UNIQUE INDEX one_project_persona ON personas(project_id);
    CREATE TABLE persona_archive (id TEXT PRIMARY KEY, project_id TEXT NOT NULL, name TEXT NOT NULL,
      config TEXT NOT NULL, updated_at TEXT NOT NULL);
    INSERT INTO projects VALUES ('p', 'p', '', ''), ('q', 'q', '', ''), ('shared', 's', '', '');
    INSERT INTO personas VALUES ('now', 'p', '', '{}', '2026-01-01');
    INSERT INTO persona_archive VALUES ('then', 'p', '', '{}', '2026-02-01');
    INSERT INTO tasks VALUES
      ('done', 'p', 'ai', 'success', '{"owner":"me"}', '', 1),
      ('cloud', 'p', 'ai', 'running', '{"owner":"me"}', '', 0.5),
      ('local', 'p', 'ai', 'queued', '{"owner":"me","ai":{"mode":"local"}}', '', 0),
      ('broken', 'p', 'ai', 'canceling', '{', '', 0),
      ('paying', 'shared', 'ai', 'waiting_balance', '{"owner":"me"}', '', 0),
      ('theirs', 'shared', 'ai', 'success', '{"owner":"you"}', '', 0);
  `)
  old.close()

  const store = openStore(root)
  const jobs = store.rawRows<Job>('SELECT * FROM tasks').map(({ id, status, error }) => [id, status, error])
  assert.deepEqual(jobs, [
    ['done', 'success', null],
    ['cloud', 'interrupted', '客户端上次退出时任务未完成，请重试'],
    ['local', 'interrupted', '本地创作任务已中断。已保存完成的步骤，点击重试可继续处理'],
    ['broken', 'interrupted', '客户端上次退出时任务未完成，请重试'],
    ['paying', 'waiting_balance', null],
    ['theirs', 'success', null],
  ])
  assert.deepEqual(store.rawRows('SELECT * FROM project_persona_selection'), [{ project_id: 'p', persona_id: 'now' }])
  assert.equal(store.rawRows('SELECT * FROM personas').length, 2)
  const [{ count } = { count: 0 }] = store.rawRows<{ count: number }>(
    "SELECT count(*) AS count FROM sqlite_master WHERE type = 'table'",
  )
  assert.equal(count, 22)

  let owner: string | null = 'me'
  bindOwner(store, () => owner)
  assert.deepEqual(
    ['p', 'q', 'shared'].map(id => store.projectOwner(id)),
    ['me', '', ''],
    "a project that two accounts worked in is nobody's",
  )
  assert.equal(store.task('done').id, 'done')
  assert.throws(() => store.task('theirs'), /任务不存在/)
  store.assertProject('p')
  owner = null
  assert.deepEqual(store.projects(), [])
  assert.throws(() => store.assertProject('p'), /项目不存在/)
})

test('what is no database, or damaged somewhere inside, is refused and left alone', t => {
  const root = folder(t)
  const file = join(root, 'kesto.sqlite')
  const damaged = { message: '作品记录损坏，请保留文件并联系支持' }
  writeFileSync(file, 'x'.repeat(5000))
  assert.throws(() => openStore(root), damaged)

  rmSync(file)
  const whole = openStore(root)
  const project = { name: '花'.repeat(500), created_at: '', updated_at: '' }
  whole.transaction(() => {
    for (let id = 0; id < 50; id++) whole.put('projects', { ...project, id: `${id}` })
  })
  whole.close()
  const bytes = readFileSync(file)
  writeFileSync(file, bytes.fill(255, bytes.length - 8192)) // the newest projects
  assert.throws(() => openStore(root).projects(), damaged)
})
