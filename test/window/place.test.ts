/*
 * Checks the window from outside, with raw browser commands for input, drags and targets. The
 * first test points the page's links at a small local server that records each request, then tries
 * clicks, popups, a dropped file and a new window; an empty record and an unchanged address mean
 * that the page held its place. The second test presses the caption buttons through `creatorHost`
 * and compares the direct answer with the state the page is told of.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import type { WindowState } from '../../src/shared/contract.ts'
import { until } from '../until.ts'
import { openFixture } from './fixture.ts'

test('the window shows the application and nothing else, whatever is clicked or dropped', async t => {
  const visits: string[] = []
  const foreign = createServer((request, response) => {
    visits.push(request.url!)
    response.end('elsewhere')
  }).listen(0, '127.0.0.1')
  await once(foreign, 'listening')
  t.after(() => foreign.close())
  const site = `http://127.0.0.1:${(foreign.address() as AddressInfo).port}`

  const { page, folder } = await openFixture(t)
  await page.run(href => {
    for (const link of document.querySelectorAll('a')) link.href = href
  }, `${site}/link`)

  const click = async (y: number, how: { modifiers?: number; button?: 'middle' } = {}) => {
    // `how` is spread last, so a given `button` replaces the left one. The heights 25 and 75 are
    // used to hit links of the fixture page.
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await page.send('Input.dispatchMouseEvent', { type, x: 20, y, button: 'left', clickCount: 1, ...how })
  }
  await click(25)
  await click(75)
  // Modifier 2 is the Ctrl key, which normally opens a link in a new tab, as the middle button
  // does.
  await click(25, { modifiers: 2 })
  await click(25, { button: 'middle' })
  assert.equal(await page.run(href => window.open(href) === null, `${site}/opened`), true)
  const film = join(folder, 'film.mp4')
  writeFileSync(film, 'film')
  const data = { items: [], files: [film], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await page.send('Input.dispatchDragEvent', { type, x: 400, y: 400, data })
  await page.send('Target.createTarget', { url: 'about:blank', newWindow: true }) // as from a menu of the browser
  const pages = async () => (await page.send('Target.getTargets')).targetInfos.filter(({ type }) => type === 'page')
  await until('only one window', async () => (await pages()).length === 1)
  // Nothing can be waited for when nothing should happen; the pause gives a late request time to
  // arrive before the record is found empty.
  await pause(400)
  assert.deepEqual(visits, [])
  assert.equal(await page.run(() => location.hash), '#ai')

  // Names under `localhost` lead to this machine, so a request let through would reach the same
  // server and be recorded as `/told`.
  const elsewhere = `${site.replace('127.0.0.1', 'words.localhost')}/told`
  // The forbidden address goes first, so it has had its chance by the time `/frame` is recorded.
  for (const address of [elsewhere, `${site}/frame`])
    await page.run(src => void document.body.append(Object.assign(document.createElement('iframe'), { src })), address)
  await until('the frame', () => visits.length)
  await pause(400)
  assert.deepEqual(visits, ['/frame'], 'a frame may show another site of this machine, and no other name is asked for')
})

test('caption buttons move the window, and the page hears of it', async t => {
  const { page } = await openFixture(t, {}, 'win32')
  await page.run(() => {
    Object.assign(window, { heard: [] })
    creatorHost!.onWindowState(state => (window as unknown as { heard: unknown[] }).heard.push(state))
  })
  // A refusal is turned into its message so that it can be compared like an answer. The cast lets
  // a test send an action that the types do not allow.
  const act = (action: string) =>
    page.run(wanted => creatorHost!.windowAction(wanted as 'close').catch((error: Error) => error.message), action)
  const heard = () => page.run(() => (window as unknown as { heard: WindowState[] }).heard)

  assert.deepEqual(await act('toggle-maximize'), { maximized: true, fullscreen: false })
  // The news comes separately from the answer, so it is waited for. While nothing has been heard,
  // `at(-1)` is undefined and the wait goes on.
  await until('news of the larger window', async () => (await heard()).at(-1)?.maximized)
  assert.deepEqual(await act('toggle-maximize'), { maximized: false, fullscreen: false })
  await until('news of the smaller window', async () => (await heard()).at(-1)?.maximized === false)
  assert.equal(await act('explode'), '无效窗口操作')
})
