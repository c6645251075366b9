import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { test } from 'node:test'
import { addProject, openWorks, PROJECT, temporary, video } from '../../../../test/works/open.ts'
import { assets } from '../assets/assets.ts'
import { archiveItems, canRestoreArchived } from '../bin/recycle-bin.ts'
import { parsed, type WorkConfig } from '../database/records.ts'
import { visibleWorks } from '../visible-works.ts'
import { discardUnanalyzedImports, importAssets, removeProjectFiles } from './asset-copies.ts'
import { migrate } from './migrate.ts'
import { accountSegment } from './paths.ts'

test("a project's folder is named once, inside its account's, and never leads elsewhere", t => {
  const folder = temporary(t)
  const { store, storage, session } = openWorks(folder)
  const place = (id: string, name: string, owner = 'me') => {
    addProject(store, id, owner, name)
    session.owner = owner
    return storage.projectDirectory(id).slice(storage.root.length + 1)
  }
  assert.equal(place('a', 'a/b:c?'), join(accountSegment('me'), 'abc--a'))
  assert.equal(place('b', '???'), join(accountSegment('me'), '工程--b'))
  assert.equal(place('c', '长'.repeat(60), 'you'), join(accountSegment('you'), `${'长'.repeat(42)}--c`))
  store.transaction(() => store.run("UPDATE projects SET name = 'new' WHERE id = 'c'"))
  assert.equal(basename(storage.projectDirectory('c')), `${'长'.repeat(42)}--c`)
  assert.throws(() => storage.projectDirectory('a'), { message: '项目不存在' })

  writeFileSync(join(folder, 'outside.mp4'), 'x')
  assert.throws(() => storage.register('c', join(folder, 'outside.mp4')), { message: '只能登记星鹿工程内的文件' })
  addProject(store, 'd', 'you', 'd')
  symlinkSync(folder, join(storage.accountRoot(), 'd--d'))
  assert.throws(() => storage.projectDirectory('d'), { message: '工程存储位置发生变化，请恢复原目录' })
})

test('a folder that is in the way keeps one project where it is, and nobody else', t => {
  const folder = temporary(t)
  const first = openWorks(folder)
  for (const id of ['early', 'other']) addProject(first.store, id, '')
  first.store.ownerProvider = undefined
  for (const id of ['early', 'other']) first.storage.projectDirectory(id)
  first.store.transaction(() => {
    for (const id of ['early', 'other']) first.store.put('project_owners', { project_id: id, owner: 'me' })
  })
  const taken = join(first.storage.root, accountSegment('me'), '工程--early')
  mkdirSync(taken, { recursive: true })
  first.store.close()

  const { storage } = openWorks(folder)
  assert.deepEqual(storage.problems, [{ projectId: 'early', message: '账号工程迁移目标已存在，请保留目录并检查' }])
  assert.equal(dirname(storage.projectDirectory('early')), storage.root)
  assert.equal(dirname(storage.projectDirectory('other')), dirname(taken))
})

test('materials are copied once, and go again while nobody uses them', async t => {
  const folder = temporary(t)
  const { store, storage } = openWorks(folder)
  const file = await video(folder, 'a.MOV')
  writeFileSync(join(folder, 'text.txt'), 'x')
  const { imported, skipped, created } = await importAssets(storage, PROJECT, [file, join(folder, 'text.txt')])
  assert.deepEqual([imported, skipped, assets(store, PROJECT)[0]?.name], [1, 1, 'a.MOV'])
  assert.equal((await importAssets(storage, PROJECT, [file])).skipped, 1)
  archiveItems(store, PROJECT, 'asset', [created[0]!.id])
  assert.deepEqual([(await importAssets(storage, PROJECT, [file])).imported, assets(store, PROJECT).length], [1, 1])

  const stop = new AbortController()
  const other = await video(folder, 'b.mp4')
  let files = 0
  const admit = async () => void (++files > 2 && stop.abort())
  const partly = await importAssets(storage, PROJECT, [other, await video(folder, 'c.mp4')], {
    admit,
    signal: stop.signal,
  })
  assert.deepEqual([partly.imported, partly.admissionError?.message], [1, '存储迁移已取消，原文件保持不变'])
  assert.deepEqual(await discardUnanalyzedImports(storage, PROJECT, partly.created), [partly.created[0]!.id])
  removeProjectFiles(storage, PROJECT)
  assert.deepEqual([existsSync(created[0]!.path), existsSync(file)], [false, true])
})

test('all files move to another place, or none', async t => {
  const folder = temporary(t)
  const { store, storage, works } = openWorks(folder)
  const { imported } = await works.import(PROJECT, [await video(folder, 'a.mp4'), await video(folder, 'b.mov')])
  const [kept, binned] = imported.map(({ id }) => id) as [string, string]
  await importAssets(storage, PROJECT, [await video(folder, 'c.mp4')])
  archiveItems(store, PROJECT, 'work', [binned])
  const old = storage.root
  const before = store.task(kept)

  Object.assign(storage, { space: () => 0 })
  const target = join(folder, 'target')
  await assert.rejects(migrate(storage, target), { message: '新目录的可用空间不足，请选择更大的存储位置' })
  assert.deepEqual([store.task(kept), storage.root, readdirSync(target)], [before, old, []])
  Object.assign(storage, { space: () => Number.MAX_SAFE_INTEGER })
  await assert.rejects(migrate(storage, join(old, 'inner')), /上层或下层/)

  const phases = new Set<string>()
  const moving = migrate(storage, target, { onProgress: ({ phase }) => phases.add(phase) })
  assert.throws(() => store.transaction(() => {}), { message: '存储目录正在迁移，请稍候' })
  await moving
  assert.deepEqual([...phases], ['copying', 'complete'])
  const [work] = visibleWorks(store, PROJECT, 'me')
  assert.ok(work!.output_path!.startsWith(storage.root) && storage.root.endsWith('target'))
  assert.deepEqual(readFileSync(work!.output_path!), readFileSync(before.output_path!))
  assert.ok(canRestoreArchived(store, PROJECT, 'work', binned))
  assert.equal(assets(store, PROJECT)[0]?.state, '可用')
  assert.equal(parsed<WorkConfig>(work!.config)?.imported?.name, 'a.mp4')
  assert.equal((await works.import(PROJECT, [join(folder, 'a.mp4')])).skipped[0]?.code, 'duplicate')
  store.close()
  assert.equal(openWorks(folder).storage.root, storage.root)
})
