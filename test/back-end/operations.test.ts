import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createCanvas } from '@napi-rs/canvas'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { shipped } from '../../src/desktop/base/resources.ts'
import { closePageState } from '../../src/desktop/library/page-state.ts'
import { until } from '../until.ts'
import { openSignedIn } from './open.ts'

const FIRST = { projects: [{ id: 'p', name: '工程', created_at: 1 }], works: [] }

test('a new library opens with its example project and is there again after a restart', async t => {
  const opened = await openSignedIn(t)
  const { host, folder } = opened
  const resources = await host.resources(JSON.stringify(FIRST))
  const { frontendState, characters, voices, executionMode } = resources
  assert.deepEqual(
    frontendState?.projects?.map(({ name }) => name),
    ['示例工程', '工程'],
  )
  assert.deepEqual(
    frontendState?.projectPeople?.['vocaret-example'],
    characters.map(({ id }) => id),
  )
  assert.ok(characters.length >= 4 && voices.length >= 8 && voices.every(({ url }) => url))
  assert.equal(executionMode, 'cloud')

  const again = await opened.restart()
  const later = await again.host.resources(JSON.stringify({ ...FIRST, projects: [] }))
  assert.deepEqual(later.frontendState, frontendState)
  assert.equal((await again.host.account()).loggedIn, true)
  assert.match(readFileSync(join(folder, 'Library/frontend-state.json.before-example-upgrade'), 'utf8'), /工程/)
})

test('a library with damaged records opens all the same, and the user is told where they are', async t => {
  const told: string[] = []
  const opened = await openSignedIn(t, { showError: async (_, message) => void told.push(message) })
  await opened.host.resources(JSON.stringify(FIRST))
  await closePageState(opened.engine) // the end would write it anew
  for (const name of ['frontend-state.json', 'cleanup-pending.json'])
    writeFileSync(join(opened.folder, 'Library', name), '{"projects":[{"id":')
  const again = await opened.restart()
  const { frontendState } = await again.host.resources(JSON.stringify(FIRST))
  assert.ok(frontendState?.projects.some(({ id }) => id === 'p'))
  assert.deepEqual(
    told.map(text => /原文件保留在 .*[\\/](.*)-\d+$/.exec(text)?.[1]),
    ['frontend-state.json.damaged', 'cleanup-pending.json.damaged'],
  )
})

test('a script is spoken, and materials are described, each for its price', async t => {
  const asked: string[] = []
  const { host, folder, engine, events, insight } = await openSignedIn(t, {
    async ask({ message }) {
      asked.push(message)
      return true
    },
  })
  const { characters } = await host.resources(JSON.stringify(FIRST))
  const owner = { projectId: 'p', creationId: 'c' }
  const { text } = await host.write({ ...owner, direction: '手冲咖啡的三个误区', templateId: 'tips' })
  const speech = await host.speech({ ...owner, text: text.slice(0, 20), voiceId: characters[0]!.voiceId })
  assert.ok(speech.duration! > 1)

  const clip = engine.file(characters[0]!.id)
  const picture = join(folder, '花.png')
  writeFileSync(picture, createCanvas(300, 200).toBuffer('image/png'))
  const brought = await host.importMaterials('p', 'image', [
    clip,
    picture,
    join(folder, 'account.json'),
  ] as unknown as File[])
  assert.deepEqual([brought.imported, brought.skipped], [2, 1])
  assert.match(asked[0]!, /^预计消耗 \d+ 积分\n1张图片/)
  const described = () => engine.state.materials.filter(({ analysisStatus }) => analysisStatus === 'success')
  await until('both are described', () => !engine.inflight.size && described().length === 2)
  assert.ok(described().every(({ description, tags }) => description && tags?.length))

  const { operations } = await insight()
  const charged = Object.values(operations).map(({ admission, settlement }) => [admission.capability, !!settlement])
  assert.deepEqual(charged.sort(), [
    ['IMAGE_UNDERSTAND', true],
    ['SCRIPT', true],
    ['SPEECH', true],
    ['VIDEO_UNDERSTAND', true],
  ])
  assert.ok(events.some(({ operation, status }) => operation === 'speech' && status === 'succeeded'))
})

test('materials that nobody could pay for are described after the next login', async t => {
  const { host, folder, engine, account } = await openSignedIn(t)
  await host.resources(JSON.stringify(FIRST))
  await host.activateRecovery()
  await account.logout()
  const picture = join(folder, '花.png')
  writeFileSync(picture, createCanvas(300, 200).toBuffer('image/png'))
  await host.importMaterials('p', 'image', [picture] as unknown as File[])
  await until('nothing is done', () => !engine.inflight.size)
  const status = () => engine.state.materials[0]!.analysisStatus
  assert.equal(status(), 'pending')
  await host.accountLogin({ username: DEMO_USER.email, password: DEMO_USER.password })
  await until('a description', () => status() === 'success')
})

test('an account is left only when its work is done', async t => {
  const { host, fault, engine } = await openSignedIn(t)
  await assert.rejects(host.accountHistory({ limit: 101 }), { message: '分页参数无效' })
  await assert.rejects(host.accountHistory({ cursor: 'x'.repeat(501) }), { message: '分页参数无效' })
  assert.ok((await host.accountHistory({ limit: 1 })).items.length)

  await fault({ endpoint: '/api/vocaret/transport', how: { delay: 300 } })
  const writing = host.write({ projectId: 'p', direction: '手冲咖啡', templateId: 'tips' })
  await until('the script is being written', () => engine.inflight.size)
  await assert.rejects(host.accountLogout(), { message: '请等待当前生成或发布任务完成后退出账号' })
  await writing

  await fault({ endpoint: '/api/vocaret/transport', how: { delay: 300 } })
  const underWay = host.write({ projectId: 'p', direction: '养花', templateId: 'tips' }).catch(() => {})
  await until('another script is being written', () => engine.inflight.size)
  const { email: username, password } = DEMO_USER
  await assert.rejects(host.accountLogin({ username: `not.${username}`, password }), {
    message: '请等待当前生成或发布任务完成后切换账号',
  })
  assert.ok(
    (await host.accountLogin({ username, password })).loggedIn,
    'whose session has ended comes back to their work',
  )
  await underWay
  assert.equal((await host.accountLogout()).loggedIn, false)
  await assert.rejects(host.publishingCall('cancelPublish', ['d']))
})

test('own voices, music and exports go through the dialogs or come as dropped files', async t => {
  const chosen: string[][] = []
  const { host, folder } = await openSignedIn(t, {
    openFiles: async () => chosen.shift()!,
    saveFile: async name => join(folder, `copy of ${name}`),
  })
  await host.resources()
  const sound = shipped('voice-references', 'qingliang.wav')
  chosen.push([], [sound], [sound])
  assert.equal(await host.createVoice('我'), null)
  const id = await host.createVoice('我的声音')
  assert.deepEqual(
    (await host.userVoices()).map(voice => (voice as { id: string }).id),
    [id],
  )
  await assert.rejects(host.createVoice('我', '' as never), { message: '无法读取录音文件，请重新拖入' })

  const { imported, materials } = await host.importMusic('p')
  assert.deepEqual([imported, materials[0]?.kind, materials[0]?.category], [1, '音频', '导入音乐'])
  assert.equal((await host.importMusic('p', [sound] as never)).imported, 0)
  assert.deepEqual(await host.exportMedia(materials[0]!.id), { saved: true })
  assert.deepEqual(readFileSync(join(folder, `copy of ${materials[0]!.id}.wav`)), readFileSync(sound))

  await host.removeVoice(id!)
  assert.deepEqual(await host.userVoices(), [])
})
