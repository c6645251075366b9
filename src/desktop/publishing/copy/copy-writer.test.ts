import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import test from 'node:test'
import { openWorkshop } from '../../../../dev/stand-ins/account/workshop.ts'
import { faults } from '../../../../dev/stand-ins/models/faults.ts'
import { aDraft, openRecords } from '../../../../test/publishing/records.ts'
import { fileStamp } from '../../base/file-stamp.ts'
import { command, ffmpeg } from '../../base/media.ts'
import { registerCover } from '../records/covers.ts'
import { Publishing } from '../records/publishing.ts'
import { saveDraft } from '../records/save-draft.ts'
import { chat, publishCopyKind } from './chat.ts'
import { CopyWriter } from './copy-writer.ts'
import { applyNameSyncState, captureNameSync, planNameSync } from './name-sync.ts'
import { generationSource } from './source.ts'
import { watch } from './watch.ts'

const TRANSPORT = '/api/vocaret/transport'

async function open(t: test.TestContext) {
  const workshop = await openWorkshop(t, { 'publish-copy': publishCopyKind })
  const records = openRecords(t)
  let coverFails = false
  const writerFor = (publishing: Publishing, engine = workshop.engine) =>
    new CopyWriter(publishing, {
      mode: () => 'cloud',
      chat: question => chat(engine, question),
      watch: question => watch(engine, question),
      bilibiliLists: () => ({}),
      async captureCover() {
        if (coverFails) throw new Error('封面处理失败，请换一张图片或视频画面重试')
        return registerCover(publishing, randomUUID())
      },
    })
  const charges = async () => {
    const { ledger } = await workshop.insight()
    return (
      ledger.filter(({ kind }) => kind === 'TASK_DEBIT').length -
      ledger.filter(one => one.kind === 'TASK_RELEASE').length
    )
  }
  const modelCalls = async () => (await workshop.insight()).calls.filter(call => call.endpoint === TRANSPORT).length
  const breakCovers = (fails: boolean) => {
    coverFails = fails
  }
  return { ...workshop, ...records, writerFor, writer: writerFor(records.publishing), charges, modelCalls, breakCovers }
}

const coffee = {
  ai: { brief: '手冲咖啡总是又苦又涩？多半错在这三点。第一，水太烫。' },
  cues: [{ start: 0, end: 2, text: '手冲咖啡' }],
}
const overwrite = { overwriteManual: true }

test('words for three works while the user types in one: nothing typed is lost, each is paid once', async t => {
  const { publishing, addWork, writer, charges } = await open(t)
  const works = ['one', 'two', 'three']
  for (const id of works) {
    addWork(id, { ...coffee, media: { duration: 20 } })
    saveDraft(publishing, id, aDraft({ title: '成片的名字', description: '', accountIds: ['douyin'] }))
  }
  const writing = works.map(id => writer.generateDraft(id, null, overwrite))
  const joined = writer.generateDraft('one')
  const typed = { title: '成片的名字', description: '我自己写的描述', accountIds: ['douyin', 'kuaishou'] }
  saveDraft(publishing, 'two', aDraft(typed, { visibility: 'friends' }))
  const [one, two, three] = await Promise.all(writing)

  assert.deepEqual([one!.fieldOrigins?.title, one!.copyFieldErrors, one!.titleWarning], ['ai', undefined, undefined])
  assert.deepEqual(await joined, one)
  assert.deepEqual([two!.title, two!.description], [one!.title, '我自己写的描述'])
  assert.deepEqual([two!.accountIds, two!.settings.visibility], [typed.accountIds, 'friends'])
  assert.ok(three!.description && three!.coverIds.portrait)
  assert.equal(await charges(), 3)

  assert.deepEqual((await writer.generateDraft('one', null, overwrite)).description, one!.description)
  assert.equal(await charges(), 3, 'words that nobody has taken over yet')
  saveDraft(publishing, 'one', one)
  await writer.generateDraft('one', null, overwrite)
  assert.equal(await charges(), 4, 'new words after the old ones were taken')
})

test('whatever stops a request, it goes on from what is paid', async t => {
  const { publishing, folder, sources, addWork, writer, writerFor, fault, reopen, charges, modelCalls, breakCovers } =
    await open(t)
  addWork('one', coffee)
  await fault({ endpoint: TRANSPORT, how: 'drop', done: true })
  await assert.rejects(writer.generateDraft('one'), { message: '暂时无法连接账号服务，请检查网络后重试' })
  breakCovers(true)
  await assert.rejects(writer.generateDraft('one'), { message: '封面处理失败，请换一张图片或视频画面重试' })
  assert.deepEqual([await modelCalls(), await charges()], [2, 1])
  assert.equal(publishing.state.generationRequests.length, 1)

  breakCovers(false)
  const [request] = publishing.state.generationRequests
  publishing.change([request!], () => {
    request!.fingerprint = generationSource(publishing, 'one').earlierFingerprint // as an earlier version kept it
  })
  const restarted = writerFor(new Publishing(join(folder, 'publishing'), sources), reopen())
  assert.equal((await restarted.generateDraft('one')).fieldOrigins?.title, 'ai')
  assert.deepEqual([await modelCalls(), await charges()], [2, 1])
})

test('an answer is read in every form in which models write; one of no use ends its request', async t => {
  const { addWork, writer, publishing, charges, fault } = await open(t)
  addWork('one', coffee)
  await fault({ endpoint: TRANSPORT, how: { status: 422 } }) // the same question would be refused again
  await assert.rejects(writer.generateDraft('one'))
  const unusable = {
    cutShort: '发布文案返回不完整，请查看原任务',
    prose: '模型未返回有效 JSON',
    apology: 'AI 没有写出发布信息，请重新生成',
  } as const
  for (const [fault, message] of Object.entries(unusable)) {
    faults[fault as keyof typeof unusable] = true
    await assert.rejects(writer.generateDraft('one'), { message })
  }
  faults.thinking = faults.fenced = faults.longTitle = true
  const copy = await writer.generateDraft('one')
  assert.match(copy.title, /记得收藏起来慢慢看$/)
  assert.deepEqual(copy.copyFieldErrors, { title: '主标题最多 20 字' })
  assert.deepEqual([copy.titleWarning, publishing.state.generationRequests.length], ['主标题最多 20 字', 5])
  assert.equal(await charges(), 4)
})

test('a video of which nothing is known is watched once, and known again under its new name', async t => {
  const { publishing, addWork, works, writer, charges, modelCalls } = await open(t)
  const file = addWork('own', { media: { duration: 3 } }, { type: 'imported' })
  await command(ffmpeg, ['-y', '-v', 'error', '-f', 'lavfi', '-i', 'color=teal:s=64x64:d=3', file])
  faults.prose = true
  await assert.rejects(writer.generateDraft('own'), { message: '作品分析未返回有效内容' })
  const copy = await writer.generateDraft('own')
  assert.match(copy.description, /共看了 3 帧/)
  assert.deepEqual([await modelCalls(), await charges()], [3, 3])

  const capture = captureNameSync(publishing, 'own')
  const path = join(file, '..', '踏青.mp4')
  renameSync(file, path)
  works.transaction(() => works.run("UPDATE tasks SET output_path = ? WHERE id = 'own'", path))
  const { ctime: _, ...stamp } = fileStamp(path)!
  const plan = planNameSync(publishing, capture, { path, ...stamp, device: 1 }, 'a'.repeat(64)) // before a Mac's restart
  assert.throws(() => applyNameSyncState(publishing, 'own', [], [{ ...plan[0]!, sourceKey: '' }]), {
    message: '作品来源关联无效',
  })
  applyNameSyncState(publishing, 'own', [], plan)
  assert.equal((await writer.generateDraft('own')).description, copy.description)
  assert.equal(await modelCalls(), 3)
})
