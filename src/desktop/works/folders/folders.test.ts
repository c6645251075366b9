/*
 * Checks in temporary directories how project folders are named and kept under the storage root,
 * and how they and the stored paths follow a change of owner or place. Moving folders and
 * rewriting paths happens while the storage opens, so the later tests prepare a state, close the
 * store and call `openWorks` again to see the outcome.
 */
import assert from 'node:assert/strict'
import { cpSync, existsSync, mkdirSync, realpathSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import { addProject, openWorks, PROJECT, temporary, video } from '../../../../test/works/open.ts'
import { openPreferences } from '../../library/preferences.ts'
import { archiveItems, canRestoreArchived } from '../bin/recycle-bin.ts'
import { accountSegment } from './paths.ts'

test("a project's folder is named once, inside its account's, and never leads elsewhere", t => {
  const folder = temporary(t)
  const { store, storage, session } = openWorks(folder)
  // Signs the project's owner in first and leaves them signed in for the lines that follow. The
  // root and its separator are cut off, so what comes back is the place relative to the root.
  const place = (id: string, name: string, owner = 'me') => {
    addProject(store, id, owner, name)
    session.owner = owner
    return storage.projectDirectory(id).slice(storage.root.length + 1)
  }
  assert.equal(place('a', 'a/b:c?'), join(accountSegment('me'), 'abc--a'))
  // None of the three characters may stand in a folder name, so the label ends up empty and falls
  // back to 工程.
  assert.equal(place('b', '???'), join(accountSegment('me'), '工程--b'))
  assert.equal(place('c', '长'.repeat(60), 'you'), join(accountSegment('you'), `${'长'.repeat(42)}--c`))
  store.transaction(() => store.run("UPDATE projects SET name = 'new' WHERE id = 'c'"))
  // The place was recorded at the first call, so the new name no longer counts.
  assert.equal(basename(storage.projectDirectory('c')), `${'长'.repeat(42)}--c`)
  // The session still belongs to `you` since project c, while a is owned by `me`.
  assert.throws(() => storage.projectDirectory('a'), { message: '项目不存在' })

  writeFileSync(join(folder, 'outside.mp4'), 'x')
  assert.throws(() => storage.register('c', join(folder, 'outside.mp4')), { message: '只能登记星鹿工程内的文件' })
  addProject(store, 'd', 'you', 'd')
  // The link sits exactly where d's folder would be made. Making the folder accepts it, and only
  // its real path shows that it leads out of the root.
  symlinkSync(folder, join(storage.accountRoot(), 'd--d'), 'junction')
  assert.throws(() => storage.projectDirectory('d'), { message: '工程存储位置发生变化，请恢复原目录' })
})

test('a storage folder whose disk is away is told of', t => {
  const folder = temporary(t)
  // A plain file stands where a folder is needed, so making 存储 below it fails with a system error
  // code, which `writableFolder` turns into the message about the disk.
  writeFileSync(join(folder, 'disk'), '')
  openPreferences(folder).saveStorage({ root: join(folder, 'disk', '存储') })
  assert.throws(() => openWorks(folder), /作品的存储目录无法写入，请连接它所在的磁盘/)
})

test('a folder that is in the way keeps one project where it is, and nobody else', t => {
  const folder = temporary(t)
  const first = openWorks(folder)
  for (const id of ['early', 'other']) addProject(first.store, id, '')
  first.store.ownerProvider = undefined
  // Without an owner the place has no account segment, so both folders are recorded directly under
  // the root.
  for (const id of ['early', 'other']) first.storage.projectDirectory(id)
  first.store.transaction(() => {
    for (const id of ['early', 'other']) first.store.put('project_owners', { project_id: id, owner: 'me' })
  })
  // Occupies the target of early's move. `moveProject` then throws before it writes its journal or
  // renames anything, and the loop goes on to other.
  const taken = join(first.storage.root, accountSegment('me'), '工程--early')
  mkdirSync(taken, { recursive: true })
  first.store.close()

  const { storage } = openWorks(folder)
  assert.deepEqual(storage.problems, [{ projectId: 'early', message: '账号工程迁移目标已存在，请保留目录并检查' }])
  assert.equal(dirname(storage.projectDirectory('early')), storage.root)
  assert.equal(dirname(storage.projectDirectory('other')), dirname(taken))
})

const ways = {
  moved: renameSync,
  // Unlike a rename, a copy leaves the old files there, so a path that was not rewritten would
  // still exist; the check for the new prefix catches that.
  copied: (from: string, to: string) => cpSync(from, to, { recursive: true, preserveTimestamps: true }),
}

for (const [way, take] of Object.entries(ways))
  test(`works are found again when the data were ${way} to another place`, async t => {
    const [before, after] = ['岚/Publishing', '音/Publishing'].map(name => join(temporary(t), name)) as [string, string]
    mkdirSync(before, { recursive: true })
    const { store, storage, works } = openWorks(before)
    const { imported } = await works.import(PROJECT, [await video(before, 'first.mp4')])
    const bin = await works.import(PROJECT, [await video(before, 'second.mp4', ['-t', '0.5'])])
    archiveItems(store, PROJECT, 'work', [bin.imported[0]!.id])
    storage.register(PROJECT, store.task(imported[0]!.id).output_path!, 'work')
    store.close()
    mkdirSync(dirname(after), { recursive: true })
    take(before, after)

    // The first start rewrites the paths and saves the new root; the second finds nothing to
    // follow and must leave everything as it is.
    for (const start of ['first', 'second']) {
      const opened = openWorks(after)
      const file = opened.store.task(imported[0]!.id).output_path!
      assert.ok(existsSync(file) && file.startsWith(realpathSync(after)), start)
      // The task's row and the ownership record are rewritten in separate steps, so both have to
      // name the same file.
      assert.deepEqual(
        opened.storage.records.value.owned.map(({ path }) => path),
        [file],
      )
      assert.ok(canRestoreArchived(opened.store, PROJECT, 'work', bin.imported[0]!.id), start)
      opened.store.close()
    }
  })
