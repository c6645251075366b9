import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { rememberIn } from '../../dev/stand-ins/models/memory.ts'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import { dataFolder } from './application.ts'
import { told } from './drive.ts'
import { launch, type Process } from './process.ts'

// From a script to the saved work in the real window, with the whole application killed in the middle of every step.

pictures.small = true

const press = (page: Page, action: string) => page.click(`[data-creator=${action}]:enabled >> nth=-1`)

/** Chooses from what can be done with the shown work. */
const choose = async (page: Page, name: string) => {
  await page.click('[aria-label=更多操作]')
  await page.click(`[role=menuitem]:text-is("${name}")`)
}

/** Something has been asked of a service, or the renderer is at work. */
const underWay = (page: Page, operation: string) =>
  page.waitForFunction(
    operation =>
      window.vocaretLive.resources.tasks.some(
        task => task.operation === operation && (task.remoteId || task.stage === 'capture'),
      ),
    operation,
  )
const ready = (page: Page, action: string) => page.waitForSelector(`[data-creator=${action}]:enabled`)

test('work on a creation goes on when the application has been killed', async t => {
  let running: Process | undefined
  t.after(() => running?.kill()) // before its folder goes
  const folder = dataFolder(t)
  const kept = join(folder, 'models')
  mkdirSync(kept)
  rememberIn(kept)
  const { origin, stop } = await startServices()
  t.after(stop)

  let { page } = (running = await launch(folder, origin))
  const again = async () => {
    await running!.kill()
    ;({ page } = running = await launch(folder, origin))
    await press(page, 'creation-open')
  }
  await signIn(page)
  await press(page, 'creation-new')
  await page.fill('textarea.script', '主花一支就够，剩下的交给叶材。颜色不超过三种，看起来就不便宜。')
  await press(page, 'voice')
  await underWay(page, 'speech')
  await again()
  await ready(page, 'listen')

  await press(page, 'main')
  await underWay(page, 'talk')
  await again()
  await ready(page, 'style-next')

  await press(page, 'style-next')
  await press(page, 'finish')
  await underWay(page, 'render')
  await again()
  await ready(page, 'save-work')
  const made = await page.evaluate(() =>
    window.vocaretLive.resources.tasks.filter(({ internal }) => !internal).map(({ operation }) => operation),
  )
  assert.deepEqual(made, ['align', 'render', 'talk', 'speech'], 'nothing was made twice')

  const plays = () =>
    page.waitForFunction(
      () => document.querySelectorAll('.works li').length === 1 && document.querySelector('video')!.duration > 1,
    )
  await press(page, 'save-work')
  await page.waitForFunction(() =>
    window.vocaretLive.resources.tasks.some(
      ({ payload, stage }) => payload.subtitleMode === 'burned' && stage === 'capture',
    ),
  )
  await running.kill()
  ;({ page } = running = await launch(folder, origin))
  await told(page, '已保存到我的作品')
  await page.click('[data-route=tasks]')
  await plays()
  await choose(page, '打开创作')
  await press(page, 'works')

  await choose(page, '移入回收站')
  await page.click('#app-confirm-button-1')
  await page.waitForSelector('.ui-empty [data-route=ai]')
  await page.click('[data-action=library-trash]')
  await page.click('#library-trash-dialog li >> text=永久删除')
  await page.click('#app-confirm-button-1')
  await page.waitForSelector('#library-trash-dialog .ui-empty')
  await page.click('[aria-label=关闭回收站]')
  await page.click('.ui-empty [data-route=ai]')
  await press(page, 'creation-open')
  await press(page, 'save-work')
  await plays()
})
