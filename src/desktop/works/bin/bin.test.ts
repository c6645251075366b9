import assert from 'node:assert/strict'
import { copyFileSync, existsSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { addProject, openWorks, PROJECT, temporary } from '../../../../test/works/open.ts'
import { hash } from '../../base/digest.ts'
import { journal } from '../../base/journal.ts'
import { openStore } from '../database/open-store.ts'
import { registerImportedWork } from '../import/imported-work.ts'
import { visibleWorks } from '../visible-works.ts'
import { libraryItemBusy } from './busy.ts'
import { previewPurge, purgeLibrary } from './purge.ts'
import { archiveItems, canRestoreArchived, listBin, previewArchive, restoreItem } from './recycle-bin.ts'
import { nameOf } from './references.ts'

function open(t: TestContext) {
  const folder = temporary(t)
  const { store, session } = openWorks(folder)
  const file = (name: string) => join(folder, name)
  const work = (name: string, owner = 'me') => {
    if (!existsSync(file(name))) writeFileSync(file(name), name)
    return registerImportedWork(store, PROJECT, { owner }, file(name))
  }
  const template = (id: string, config: object) =>
    store.transaction(() => {
      const time = '2026-01-01T00:00:00.000Z'
      store.put('templates', { id, project_id: PROJECT, name: id, config: JSON.stringify(config), updated_at: time })
    })
  const config = (id: string) =>
    JSON.parse(store.rawRows<{ config: string }>('SELECT config FROM templates WHERE id = ?', id)[0]!.config)
  const bin = (...ids: string[]) => archiveItems(store, PROJECT, 'work', ids)
  const purge = (id: string, confirmReferenceOnly = false) =>
    purgeLibrary({ store, project: PROJECT, kind: 'work', id, confirmReferenceOnly })
  return { folder, store, session, file, work, template, config, bin, purge }
}

test('what names an item is confirmed, rewritten and put back, unless somebody changed it since', t => {
  const { store, work, template, config, bin, file } = open(t)
  const [a, b] = [work('a.mp4'), work('b.mp4')]
  const before = { slots: [{ candidates: [a, 'other'] }, { workId: a, length: 3 }], cover: file('a.mp4') }
  template('one', before)
  template('two', { use: a })

  assert.equal(bin(b), 1)
  assert.throws(() => bin(a), { message: '该项目仍有引用，请确认移除引用后移入回收站' })
  const { token, references } = previewArchive(store, PROJECT, 'work', [a])
  assert.deepEqual(references[0], { name: '工程 · 模板 · one', projectId: PROJECT })
  const archive = () => archiveItems(store, PROJECT, 'work', [a], token)
  store.transaction(() => store.run("UPDATE templates SET name = 'new' WHERE id = 'two'"))
  assert.throws(archive, { message: '引用已变化，请重新确认移入回收站' })
  store.transaction(() => store.run("UPDATE templates SET name = 'two' WHERE id = 'two'"))
  assert.equal(archive(), 1)
  assert.deepEqual(config('one'), { slots: [{ candidates: ['other'] }], cover: '' })
  assert.deepEqual(
    listBin(store, PROJECT)
      .map(({ name }) => name)
      .sort(),
    ['a.mp4', 'b.mp4'],
  )
  assert.equal(nameOf({ ...store.task(a), output_path: file(`${a}-咖啡.mp4`) }), '咖啡.mp4', 'without a code')

  template('two', { use: 'something else' })
  assert.deepEqual(restoreItem(store, PROJECT, 'work', a), { restoredReferences: 1, skippedReferences: 1 })
  assert.deepEqual([config('one'), config('two')], [before, { use: 'something else' }])
})

test('the bin takes finished works of the project, and gives back the very file', t => {
  const { store, session, work, bin, file } = open(t)
  const id = work('a.mp4')
  const canRestore = () => canRestoreArchived(store, PROJECT, 'work', id)
  for (const ids of [[], Array(1001).fill(id), [1 as never]])
    assert.throws(() => bin(...ids), { message: '请选择需要删除的项目' })
  bin(id)
  assert.deepEqual([canRestore(), visibleWorks(store, PROJECT, 'me')], [true, []])
  copyFileSync(file('a.mp4'), file('copy'))
  renameSync(file('copy'), file('a.mp4'))
  assert.equal(canRestore(), false, 'a copy is another file')
  restoreItem(store, PROJECT, 'work', id)
  assert.equal(visibleWorks(store, PROJECT, 'me').length, 1)

  rmSync(file('a.mp4'))
  symlinkSync(file('elsewhere'), file('a.mp4'), 'junction')
  assert.throws(() => bin(id), { message: '仅可移入普通媒体文件' })
  assert.deepEqual(listBin(store, PROJECT), [])
  session.owner = 'you'
  assert.throws(() => bin(id), { message: '项目不存在' })
})

test('a work is deleted for good only as the file that went into the bin, and only when nobody else needs it', t => {
  const { store, work, bin, purge, file } = open(t)
  const [id, changed] = [work('a.mp4'), work('b.mp4')]
  assert.throws(() => purge(id), { message: '仅可永久删除回收站中的项目' })
  bin(id, changed)
  utimesSync(file('b.mp4'), 5, 5)
  assert.throws(() => purge(changed), { message: '文件已发生变化，未删除。请先恢复并核对文件。' })
  const busy = () => true
  assert.throws(() => previewPurge({ store, project: PROJECT, kind: 'work', id, busy }), /文件正在使用/)
  assert.deepEqual(purge(id), { deleted: true, fileRemoved: true, referenceOnly: false })
  assert.equal(existsSync(file('a.mp4')), false)
  assert.throws(() => restoreItem(store, PROJECT, 'work', id), { message: '此项目已永久删除，不能恢复' })

  const [one, twin] = [work('c.mp4'), work('c.mp4', 'old owner')]
  bin(one)
  assert.throws(() => purge(one), { message: '该文件还被其他素材或作品引用，请先处理这些引用：工程 · c.mp4' })
  bin(twin)
  assert.throws(() => purge(one), /请确认仅永久移除此回收站记录/)
  assert.deepEqual(purge(one, true), { deleted: true, fileRemoved: false, referenceOnly: true })
  assert.throws(() => purge(twin, true), /引用状态已变化/)
  assert.equal(purge(twin).fileRemoved, true)

  const theirs = work('d.mp4')
  bin(theirs)
  addProject(store, 'foreign', 'you')
  store.transaction(() => {
    const row = store.rawRows<Record<string, string>>('SELECT * FROM tasks WHERE id = ?', theirs)[0]!
    store.put('tasks', { ...row, id: 'x', project_id: 'foreign' })
  })
  assert.throws(() => purge(theirs), { message: '该文件还被其他账号的数据引用，未删除' })
})

test('a purge that failed buries nothing, and a disk that is away has lost nothing', t => {
  const { folder, store: first, work, bin, file } = open(t)
  let store = first
  const id = work('a.mp4')
  bin(id)
  const entry = journal(join(folder, 'library-delete-journal', `${hash(`work:${id}`)}.json`))
  const left = { project: PROJECT, kind: 'work', id, file: file('a.mp4') }
  const reopened = () => {
    store = openStore(folder)
    return [store.rawRows('SELECT * FROM library_purged').length, !!entry.read()]
  }

  // Killed before the file was deleted; then the user restores the work, and later its file goes.
  entry.write(left)
  assert.deepEqual(reopened(), [0, false])
  restoreItem(store, PROJECT, 'work', id)
  entry.write(left)
  renameSync(file('a.mp4'), file('kept'))
  assert.deepEqual(reopened(), [0, false], 'a restored work is wanted')
  renameSync(file('kept'), file('a.mp4'))

  const away = join(folder, 'disk', 'inner', 'b.mp4')
  archiveItems(store, PROJECT, 'work', [id])
  store.transaction(() => store.run('UPDATE tasks SET output_path = ? WHERE id = ?', away, id))
  const purge = () => purgeLibrary({ store, project: PROJECT, kind: 'work', id })
  assert.throws(purge, { message: '文件所在的磁盘未连接，请连接后再删除' })
  entry.write({ ...left, file: away })
  assert.deepEqual(reopened(), [0, true])
  store.transaction(() => store.run('UPDATE tasks SET output_path = ? WHERE id = ?', file('a.mp4'), id))
  entry.write(left)
  rmSync(file('a.mp4'))
  assert.deepEqual(reopened(), [1, false], 'what was deleted is finished')
})

test('publications under way keep a work from going', t => {
  const { store, work } = open(t)
  const id = work('a.mp4')
  const busy = (status: string, running: string[] = []) => {
    const deliveries = () => [{ id: 'd', workId: id, status }]
    return libraryItemBusy(store, 'work', id, { deliveries, publishing: new Set(running) })
  }
  const states = ['published', 'canceled', 'review', 'unknown', 'interrupted'].map(status => busy(status))
  assert.deepEqual(states, [false, false, true, true, true])
  assert.equal(busy('published', ['d']), true)
  const none = { deliveries: () => [], publishing: new Set<string>() }
  const operations = [{ name: 'aiTask', projectId: PROJECT, resourceInputs: { clips: [store.task(id).output_path] } }]
  assert.equal(libraryItemBusy(store, 'work', id, { ...none, operations }), true)
})
