import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { blockSaves, dataFolder, startApplication } from './application.ts'

const opened = (page: Page, project: string) =>
  page.waitForFunction(name => document.querySelector('#project-current-name')?.textContent === name, project)

test('what a user makes is there after a restart, and a window with unsaved work stays open', async t => {
  const folder = dataFolder(t)
  const { origin: server, stop } = await startServices()
  t.after(stop)
  const first = (await startApplication({ folder, server }))!
  const { page } = first
  await signIn(page)
  await opened(page, '示例工程')

  await page.click('#project-manager-toggle')
  await page.click('#new-project')
  await page.fill('#name', '夏天的花')
  await page.keyboard.press('Enter')
  await opened(page, '夏天的花')
  const presenters = await page.evaluate(() => {
    const { projects, projectPeople } = window.vocaretLocal.state
    return projectPeople[projects.at(-1)!.id]!.length
  })
  assert.equal(presenters, 4, 'those that ship are there at once')

  const letThrough = blockSaves(folder)
  await page.evaluate(() => void (window.vocaretLocal.state.projects.at(-1)!.name = '夏末的花'))
  await page.close({ runBeforeUnload: true })
  const unsaved = page.getByRole('alert').filter({ hasText: '更改尚未保存到本机' })
  await unsaved.waitFor()
  letThrough()
  await unsaved.getByRole('button', { name: '重新保存' }).click()
  await unsaved.waitFor({ state: 'detached' })
  await page.click('#project-manager-toggle')
  await page.locator('[data-engineering-rename]').first().click()
  await page.fill('[data-engineering-name]', '春天的花') // and nothing that would end it
  await page.close({ runBeforeUnload: true })
  await first.ended

  const again = (await startApplication({ folder, server }))!
  await opened(again.page, '夏末的花')
  const names = await again.page.evaluate(() => window.vocaretLocal.state.projects.map(({ name }) => name))
  assert.deepEqual(names, ['春天的花', '夏末的花'])
  await again.quit()
  await again.ended
})
