/*
 * Runs imports and a full move against real files in a temporary folder, with the store opened by
 * a shared helper. The first test follows materials from import through archiving to removal. The
 * second lets a move fail, then succeed, and compares records, files and saved settings after
 * each.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorks, PROJECT, temporary, video } from '../../../../test/works/open.ts'
import { archiveItems, canRestoreArchived } from '../../../desktop/works/bin/recycle-bin.ts'
import { parsed, type WorkConfig } from '../../../desktop/works/database/records.ts'
import { visibleWorks } from '../../../desktop/works/visible-works.ts'
import { discardUnanalyzedImports, importAssets, removeProjectFiles } from '../assets/asset-copies.ts'
import { assets } from '../assets/assets.ts'
import { migrate } from './migrate.ts'

test('materials are copied once, and go again while nobody uses them', async t => {
  const folder = temporary(t)
  const { store, storage } = openWorks(folder)
  const file = await video(folder, 'a.MOV')
  writeFileSync(join(folder, 'text.txt'), 'x')
  const { imported, skipped, created } = await importAssets(storage, PROJECT, [file, join(folder, 'text.txt')])
  assert.deepEqual([imported, skipped, assets(store, PROJECT)[0]?.name], [1, 1, 'a.MOV'])
  assert.equal((await importAssets(storage, PROJECT, [file])).skipped, 1)
  archiveItems(store, PROJECT, 'asset', [created[0]!.id])
  // Once its earlier import is archived, the same file is no longer skipped and comes in anew.
  assert.deepEqual([(await importAssets(storage, PROJECT, [file])).imported, assets(store, PROJECT).length], [1, 1])

  const stop = new AbortController()
  const other = await video(folder, 'b.mp4')
  let files = 0
  // The third call aborts the signal. One of the two files is in by then, so the result holds both
  // an import and an error.
  const admit = async () => void (++files > 2 && stop.abort())
  const partly = await importAssets(storage, PROJECT, [other, await video(folder, 'c.mp4')], {
    admit,
    signal: stop.signal,
  })
  assert.deepEqual([partly.imported, partly.admissionError?.message], [1, '存储迁移已取消，原文件保持不变'])
  assert.deepEqual(await discardUnanalyzedImports(storage, PROJECT, partly.created), [partly.created[0]!.id])
  removeProjectFiles(storage, PROJECT)
  // The copy in the project's folder is gone, but the file it was taken from stays.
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

  // Even a tiny plan needs 16 MiB of reserve, so zero space must stop the move.
  Object.assign(storage, { space: () => 0 })
  const target = join(folder, 'target')
  await assert.rejects(migrate(storage, target), { message: '新目录的可用空间不足，请选择更大的存储位置' })
  // The staging folder is made before the space check, so an empty target proves that it was
  // cleared away again.
  assert.deepEqual([store.task(kept), storage.root, readdirSync(target)], [before, old, []])
  Object.assign(storage, { space: () => Number.MAX_SAFE_INTEGER })
  await assert.rejects(migrate(storage, join(old, 'inner')), /上层或下层/)

  const phases = new Set<string>()
  // Not awaited yet: migrate locks the store before its first pause, and the next line relies on
  // that.
  const moving = migrate(storage, target, { onProgress: ({ phase }) => phases.add(phase) })
  assert.throws(() => store.transaction(() => {}), { message: '存储目录正在迁移，请稍候' })
  await moving
  // A set folds the repeated copying reports into one and keeps the order of first appearance.
  assert.deepEqual([...phases], ['copying', 'complete'])
  const [work] = visibleWorks(store, PROJECT, 'me')
  assert.ok(work!.output_path!.startsWith(storage.root) && storage.root.endsWith('target'))
  assert.deepEqual(readFileSync(work!.output_path!), readFileSync(before.output_path!))
  assert.ok(canRestoreArchived(store, PROJECT, 'work', binned))
  assert.equal(assets(store, PROJECT)[0]?.state, '可用')
  assert.equal(parsed<WorkConfig>(work!.config)?.imported?.name, 'a.mp4')
  // The work now carries the stamp of its copy, and the file it came from must still be
  // recognised.
  assert.equal((await works.import(PROJECT, [join(folder, 'a.mp4')])).skipped[0]?.code, 'duplicate')
  store.close()
  // A fresh opening proves that the new root was saved and not merely held in memory.
  assert.equal(openWorks(folder).storage.root, storage.root)
})
