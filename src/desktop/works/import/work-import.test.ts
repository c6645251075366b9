/*
 * Runs `works.import` on small videos in a temporary folder and compares three things: the answer,
 * what `visibleWorks` lists and how many entries the work folder holds. The first test covers new,
 * unusable, repeated and binned files, the second the ways an import ends early. Within a test
 * each step builds on the works that earlier steps left, so their order matters.
 */
import assert from 'node:assert/strict'
import { readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorks, PROJECT, temporary, video } from '../../../../test/works/open.ts'
import { archiveItems } from '../bin/recycle-bin.ts'
import { visibleWorks } from '../visible-works.ts'

test("the user's own videos become works, each once, and come back from the bin", async t => {
  const folder = temporary(t)
  const { store, storage, works } = openWorks(folder)
  const visible = () => visibleWorks(store, PROJECT, 'me').map(({ id }) => id)
  const copies = () => readdirSync(storage.workDirectory(PROJECT)).length
  const first = await video(folder, 'first.MP4')
  const other = await video(folder, 'other.mov')
  writeFileSync(join(folder, 'text.mp4'), 'no video')
  writeFileSync(join(folder, 'notes.txt'), 'notes')

  // The skipped reasons are read by position below: text.mp4 is 0, notes.txt is 1 and gone.mp4 is
  // 2. notes.txt fails on its extension before the disk is read; gone.mp4 fails with a system
  // error code, which becomes the general sentence.
  const files = [first, join(folder, 'text.mp4'), join(folder, 'notes.txt'), join(folder, 'gone.mp4'), other]
  const { imported, skipped } = await works.import(PROJECT, files)
  assert.deepEqual(
    imported.map(({ name, ratio, resolution }) => [name, ratio, resolution]),
    [
      ['first.MP4', '9:16', '320p'],
      ['other.mov', '9:16', '320p'],
    ],
  )
  const reasons = skipped.map(({ reason }) => reason.split('\n')[0])
  assert.ok(
    reasons.every(reason => !reason!.includes(folder)),
    reasons.join(),
  )
  assert.equal(reasons[1], '请选择 MP4、MOV、M4V、MKV、WebM 或 AVI 视频')
  assert.equal(reasons[2], '视频无法读取或保存，请检查文件和存储空间')
  assert.deepEqual(visible().sort(), imported.map(({ id }) => id).sort())
  assert.equal(copies(), 2, 'what was skipped left no copy')

  const again = await works.import(PROJECT, [first])
  assert.deepEqual([again.imported, again.skipped[0]?.code, copies()], [[], 'duplicate', 2])

  const { id } = imported[0]!
  archiveItems(store, PROJECT, 'work', [id])
  assert.equal(visible().includes(id), false)
  // The work comes back from the bin under its old id, described just as it was at the first
  // import.
  assert.deepEqual((await works.import(PROJECT, [first])).imported, [imported[0]])
  assert.equal(visible().includes(id), true)

  utimesSync(store.task(id).output_path!, 1, 1) // no longer the file that was imported
  assert.notEqual((await works.import(PROJECT, [first])).imported[0]?.id, id)
})

test('an import stops with the account, the credits or the user, and keeps what it has', async t => {
  const folder = temporary(t)
  const { store, works, session } = openWorks(folder)
  const [a, b, c] = [await video(folder, 'a.mp4'), await video(folder, 'b.mkv'), await video(folder, 'c.mov')]
  let left = 5 // it is asked three times for each new work
  // Calls one to five pass and the sixth throws. a.mp4 uses three; b.mkv uses two and fails at its
  // third, after it was copied and probed, so one work stays.
  const admit = async () => {
    if (!left--) throw Object.assign(new Error('积分不足'), { code: 'INSUFFICIENT_BALANCE', balance: 0, required: 1 })
  }
  const { imported, admissionError } = await works.import(PROJECT, [a, b], { admit })
  assert.deepEqual([imported.length, admissionError?.code], [1, 'INSUFFICIENT_BALANCE'])

  // Not awaited on purpose: the call has entered its key in `active` by the time it returns a
  // promise, so the next import is refused.
  const running = works.import(PROJECT, [b, c])
  await assert.rejects(works.import(PROJECT, [a]), { message: '当前项目正在导入作品，请等待完成' })
  session.owner = 'you'
  await assert.rejects(running, { code: 'WORK_IMPORT_OWNER_CHANGED' })
  await assert.rejects(works.import(PROJECT, [a]), { message: '项目不存在' })
  session.owner = 'me'
  await assert.rejects(works.import(PROJECT, [b], { signal: AbortSignal.abort() }), { code: 'WORK_IMPORT_CANCELED' })
  await assert.rejects(works.import(PROJECT, Array(101).fill(a)), { message: '请选择 1–100 个本地视频' })
  // Only a.mp4 from the first call remains.
  assert.equal(visibleWorks(store, PROJECT, 'me').length, 1)
})
