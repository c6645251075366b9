import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createCanvas } from '@napi-rs/canvas'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import type { Operation } from '../../src/shared/tasks/task.ts'
import { removeFolder } from '../remove-folder.ts'
import { until } from '../until.ts'
import { openSignedIn } from './open.ts'

pictures.small = true
const VERSIONS = { priceVersion: 3, configVersion: 1 }

test('a suggested person is drawn, speaks, and becomes a presenter with their own voice', async t => {
  const { host, engine, fault, insight, restart } = await openSignedIn(t)
  await host.resources(JSON.stringify({ projects: [{ id: 'p' }], works: [] }))
  const made = async <O extends Operation>(operation: O, { id }: { id: string }) => {
    await until('the end of the task', () => !engine.inflight.has(id))
    return engine.find(operation, id)!
  }
  const { person, name } = await made('avatar-profile', await host.avatarSuggest({ projectId: 'p', ...VERSIONS }))
  assert.ok(person?.gender && name)

  const wish = { projectId: 'p', name, ratio: '9:16', person, ...VERSIONS }
  await assert.rejects(host.avatarImage({ ...wish, ratio: '2:1' }), { message: '请填写形象名称、人物描述并选择画幅' })
  await fault({ endpoint: '/api/vocaret/avatar/images', how: 'drop', done: true })
  const picture = await made('avatar-image', await host.avatarImage(wish))
  assert.deepEqual([picture.status, picture.submitted], ['unknown', true])
  // What it has become is told some answers late; the first one only says that the service has the order.
  const untold = { status: 200, body: { status: 'succeeded', result: null } }
  for (const how of [untold, untold, untold]) await fault({ endpoint: `/api/vocaret/avatar/tasks/${picture.id}`, how })
  for (let asked = 0; asked < 2; asked++) {
    await host.avatarResume(picture.id)
    await made('avatar-image', picture)
    assert.deepEqual([picture.status, picture.message], ['unknown', '形象结果信息尚未确认，请继续查询原任务'])
  }
  await host.avatarResume(picture.id)
  assert.equal((await made('avatar-image', picture)).status, 'succeeded')

  const look = { imageTaskId: picture.id, duration: 5, resolution: '768P', handMotion: 'LOW', ...VERSIONS } as const
  const video = await made('avatar-video', await host.avatarVideo({ ...look, narration: '大家好，欢迎来到我的频道' }))
  assert.deepEqual([video.status, video.voiceExtraction?.status], ['succeeded', 'succeeded'])
  const voice = engine.state.userVoices.find(({ id }) => id === video.voiceId)
  assert.ok(Math.abs(voice!.duration - 6) < 0.1, 'half a second of silence at each end')

  const detection = { hits: 5, samples: 5, confidence: 0.9, method: '', verifiedAt: 0 }
  const { character } = await host.avatarSave({ taskId: video.id, name: '小林', detection })
  assert.deepEqual([character.name, character.voiceId, voice!.name], ['小林', voice!.id, '小林'])
  const { ledger } = await insight()
  const charges = [video, picture].map(({ id }) => ledger.filter(row => row.reference === id).map(row => row.delta))
  assert.deepEqual(charges, [[-30], [-10]])

  const recording = engine.file(voice!.id)
  const elsewhere = mkdtempSync(join(tmpdir(), 'copy-'))
  const copy = await restart(elsewhere)
  t.after(() => copy.close().then(() => removeFolder(elsewhere)))
  copy.engine.state.referenceVoices = {}
  const said = { projectId: 'p', creationId: 'c', text: '主花一支就够。', voiceId: voice!.id }
  assert.ok((await copy.host.speech(said)).duration)
  await copy.host.removeVoice(voice!.id)
  assert.deepEqual([existsSync(recording), copy.engine.has(voice!.id)], [true, false], 'the original stays whole')
})

test('an unsaved result is deleted with its files; a refused order is none', async t => {
  const { host, engine, folder, fault } = await openSignedIn(t)
  await host.resources(JSON.stringify({ projects: [{ id: 'p' }], works: [] }))
  const file = join(folder, 'face.png')
  writeFileSync(file, createCanvas(600, 800).toBuffer('image/png'))
  const reference = (await host.avatarReference(file as unknown as File)) as { id: string; ratio: string }
  assert.equal(reference.ratio, '3:4')
  const wish = {
    projectId: 'p',
    name: '小周',
    description: '年轻人',
    ratio: '3:4',
    referenceId: reference.id,
    priceVersion: 3,
  }
  const make = async () => {
    const { id } = await host.avatarImage({ ...wish, person: undefined })
    await until('the end of the task', () => !engine.inflight.has(id))
    return engine.state.tasks.find(task => task.id === id)!
  }
  await fault({ endpoint: '/api/vocaret/avatar/images', how: { status: 402, body: { message: '积分不足' } } })
  const refused = await make()
  assert.deepEqual([refused.status, refused.submitted, refused.message], ['failed', false, '积分不足'])

  const picture = await make()
  assert.notEqual(picture.id, refused.id)
  assert.equal(picture.status, 'succeeded', picture.message)
  const output = engine.file(picture.outputId)
  const { frontendState } = await host.resources()
  const request = { kind: 'avatar-task', id: picture.id, projectId: 'p' } as const
  await host.deleteLocal({ ...request, frontendState: JSON.stringify(frontendState) })
  assert.deepEqual([existsSync(output), engine.state.tasks.length], [false, 1])
})
