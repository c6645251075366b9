import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from '../until.ts'
import { dataFolder, startApplication } from './application.ts'

test('a second start shows the first window and ends', async t => {
  const folder = dataFolder(t)
  const first = await startApplication({ folder })
  assert.equal(await first!.page.title(), '岚音')
  const devtools = await first!.page.context().newCDPSession(first!.page)
  const { windowId } = await devtools.send('Browser.getWindowForTarget')
  await devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
  assert.equal(await startApplication({ folder }), undefined)
  const state = async () => (await devtools.send('Browser.getWindowForTarget')).bounds.windowState
  await until('the window is shown again', async () => (await state()) === 'normal')

  await first!.quit()
  await first!.ended

  const again = await startApplication({ folder })
  assert.equal(new URL(again!.page.url()).origin, new URL(first!.page.url()).origin, 'local storage stays')
  await again!.quit()
  await again!.ended
})

test('damaged task records stop the start and stay as they are; lost ones are told of', async t => {
  const folder = dataFolder(t)
  const file = join(folder, 'Library', 'media-tasks.json')
  mkdirSync(join(folder, 'Library'))
  writeFileSync(file, '{"tasks": [')
  const shown: string[] = []
  const dialogs = { showError: async (...texts: string[]) => void shown.push(...texts) }
  assert.equal(await startApplication({ folder, dialogs }), undefined)
  assert.deepEqual(shown, ['岚音启动失败', '本机任务记录无法读取，请保留原文件后修复'])
  assert.equal(readFileSync(file, 'utf8'), '{"tasks": [')

  rmSync(file)
  writeFileSync(join(folder, 'Library', 'frontend-state.json'), '{"projects": [], "works": []}')
  const anew = await startApplication({ folder, dialogs })
  await until(
    'it is told',
    () => shown[2] === '素材记录丢失，已重新建立',
    () => shown,
  )
  await anew!.quit()
  await anew!.ended
})
