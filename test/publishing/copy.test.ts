import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorkshop } from '../../dev/stand-ins/account/workshop.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { writePageState } from '../../src/desktop/library/page-state.ts'
import { publishCopyKind } from '../../src/desktop/publishing/copy/chat.ts'
import { openPublishing } from '../../src/desktop/publishing/runtime.ts'
import type { GeneratedDraft, PublishDraft } from '../../src/shared/publishing/draft.ts'
import { fakePlatforms } from './fake-platforms.ts'

test('the model writes for three finished videos while the user types: nothing is lost, each is paid once', async t => {
  const { engine, folder, account, fault, insight } = await openWorkshop(t, { 'publish-copy': publishCopyKind })
  const scripts = {
    one: '手冲咖啡总是又苦又涩？第一，水太烫。',
    two: '手机拍照的三个技巧。',
    three: '番茄炒蛋怎么做？',
  }
  const ids = Object.keys(scripts) as (keyof typeof scripts)[]
  for (const id of ids) {
    const file = join(engine.root, `${id}.mp4`)
    await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=180x320:d=6', '-pix_fmt', 'yuv420p', file])
    engine.state.files[id] = file
    const plan = { cues: [{ start: 0, end: 6, text: scripts[id] }] }
    const media = { duration: 6, width: 180, height: 320 }
    engine.state.tasks.push({
      id,
      outputId: id,
      operation: 'render',
      status: 'succeeded',
      payload: {},
      plan,
      media,
    } as never)
  }
  const works = ids.map(id => ({
    id,
    outputId: id,
    projectId: 'p',
    title: `成片 ${id}`,
    snapshot: { script: scripts[id] },
  }))
  await writePageState(engine, { projects: [{ id: 'p', name: '咖啡', created_at: 0 }], works: works as never })
  const runtime = await openPublishing({
    folder: join(folder, 'Publishing'),
    engine,
    account,
    accounts: fakePlatforms(account, ['douyin']),
    dialogs: {} as never,
    publishers: {} as never,
  })
  t.after(() => runtime.stop())
  const drafts = async () => (await runtime.snapshot('p')).publishing.drafts as PublishDraft[]
  const draftOf = async (id: string) => (await drafts()).find(({ workId }) => workId === id)!
  assert.deepEqual((await draftOf('two')).title, '成片 two')

  for (const _ of ids) await fault({ endpoint: '/api/vocaret/transport', how: { delay: 2000 } }) // time to type
  const writing = ids.map(id => runtime.call('generatePublishDraft', [id, null, { overwriteManual: true }]))
  const done = Promise.all(writing) as Promise<GeneratedDraft[]>
  let finished = false
  const finish = () => {
    finished = true
  }
  done.then(finish, finish)
  let typed = ''
  while (!finished) {
    typed += '这句描述是我自己一个字一个字写的'[typed.length % 16]
    await runtime.call('savePublishDraft', ['two', { ...(await draftOf('two')), description: typed }])
  }
  const [one, two, three] = await done
  assert.equal((await draftOf('two')).description, typed)
  assert.ok(two!.description && typed.startsWith(two!.description), two!.description)
  for (const { title, fieldOrigins } of [one!, two!, three!])
    assert.ok(title && !title.startsWith('成片') && fieldOrigins?.title === 'ai', title)
  for (const { coverIds } of [one!, two!, three!])
    for (const id of Object.values(coverIds))
      assert.ok(existsSync(join(folder, 'Publishing', 'publishing', 'covers', `${id}.jpg`)))

  const { ledger } = await insight()
  const paid = ledger.filter(({ kind }) => kind === 'TASK_DEBIT').map(({ reference }) => reference)
  assert.deepEqual([paid.length, new Set(paid).size], [3, 3])
})
