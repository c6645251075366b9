/*
 * Renames works after an adopted title through `names.sync` and `names.retry`, and checks the
 * file, the store row and the generation request together. The first test follows renamings that
 * succeed; the second puts one obstacle after another in the way of a single operation and retries
 * it by its `operationId`. A refusal for the state of the work resolves as `deferred` with a
 * reason, while a wrong request rejects.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { test } from 'node:test'
import { openNamed } from '../../../../test/works/named.ts'
import { PROJECT, temporary } from '../../../../test/works/open.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { generationSource, matchesGenerationSource } from '../../publishing/copy/source.ts'
import { parsed, type WorkConfig } from '../database/records.ts'

test('a work takes the title over, and what was written for it stays its own', async t => {
  const { store, storage, publishing, names, addWork, adopt } = openNamed(temporary(t))
  const files = () => readdirSync(storage.workDirectory(PROJECT)).sort()
  const id = addWork('a.mp4')
  // Already has the file name that the title would give, so the first work has to take the "(1)"
  // form.
  const other = addWork('咖啡_茶_.mp4')
  const adopted = adopt(id, '咖啡/茶?')
  const { status, fileName, message } = await names.sync(id, adopted)
  assert.deepEqual([status, fileName, message], ['applied', '咖啡_茶_(1).mp4', '作品名称已同步'])
  assert.deepEqual(files(), ['咖啡_茶_(1).mp4', '咖啡_茶_.mp4'])
  const { config, output_path } = store.task(id)
  // The record keeps the title as written, with the characters that the file name had to replace,
  // and the content is still that of a.mp4.
  assert.deepEqual([parsed<WorkConfig>(config)?.workName, readFileSync(output_path!, 'utf8')], ['咖啡/茶?', 'a.mp4'])
  assert.ok(storage.records.value.owned.some(({ path }) => path === output_path))
  const [request] = publishing.state.generationRequests
  assert.ok(matchesGenerationSource(publishing, request!, generationSource(publishing, id)), 'nothing is paid twice')
  assert.equal((await names.sync(id, adopted)).alreadyApplied, true)
  assert.deepEqual(names.public(), [])

  await names.sync(id, adopt(id, '新名字'))
  // The other work still holds the plain name, so the search for a free one ends at "(1)" again,
  // which the second renaming had freed.
  await names.sync(id, adopt(id, '咖啡/茶?'))
  assert.equal(basename(store.task(id).output_path!), '咖啡_茶_(1).mp4', 'a name can come back')
  assert.ok(existsSync(store.task(other).output_path!))
})

test('a work keeps its name while it is published, shared or changed, and says why', async t => {
  const { store, publishing, names, addWork, adopt, session } = openNamed(temporary(t))
  const id = addWork('a.mp4')
  const adopted = adopt(id, '标题')
  await assert.rejects(names.sync(id, { ...adopted, title: '别的' }), { message: '请先采用并保存这份AI主标题' })
  await assert.rejects(names.sync(id, { ...adopted, generationRequestId: 'x' }), /AI生成记录尚未完成/)

  const delivery = { id: 'd', owner: 'me', workId: id, status: 'uploading' } as Delivery
  publishing.change([], state => void state.deliveries.push(delivery))
  const { operationId, reason } = await names.sync(id, adopted)
  assert.equal(reason, 'PUBLISH_PENDING')
  assert.deepEqual(
    names.public().map(({ status }) => status),
    ['deferred'],
  )
  // With the delivery finished, the retry gets past this obstacle and meets the next one.
  publishing.change([delivery], () => void (delivery.status = 'published'))

  const row = store.rawRows<Record<string, string>>('SELECT * FROM tasks WHERE id = ?', id)[0]!
  // A second row that points to the same file: renaming it for one work would take it from the
  // other.
  store.transaction(() => store.put('tasks', { ...row, id: 'twin' }))
  assert.equal((await names.retry(operationId!)).reason, 'SHARED_REFERENCE')
  store.transaction(() => store.run("DELETE FROM tasks WHERE id = 'twin'"))

  // Left running so that the second call meets it, and so that the account changes in the middle
  // of it.
  const running = names.sync(id, adopted)
  await assert.rejects(names.sync(id, adopted), { message: '作品名称正在同步，请稍候' })
  session.owner = 'you'
  const stopped = await running
  session.owner = 'me'
  assert.equal(stopped.status, 'deferred')
  // The interrupted renaming left the file under its old name, and the same operation can still be
  // applied.
  assert.equal(basename(store.task(id).output_path!), 'a.mp4')
  assert.equal((await names.retry(operationId!)).status, 'applied')
  session.owner = 'you'
  await assert.rejects(names.retry(operationId!), { message: '名称同步记录不属于当前账号' })
})
