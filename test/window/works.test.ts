import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { DEMO_USER, Store } from '../../dev/stand-ins/account/store.ts'
import { callOf } from '../../src/desktop/browser/connection.ts'
import type { PublishingOperations } from '../../src/shared/publishing/operations.ts'
import { video } from '../works/open.ts'
import { dataFolder, startApplication } from './application.ts'

type Operation = keyof PublishingOperations

const send = (name: Operation, args: never) => creatorHost!.publishingCall(name, args)

/** Calls publishing as the page does. */
const call = <Name extends Operation>(page: Page, name: Name, ...args: Parameters<PublishingOperations[Name]>) =>
  page.evaluate<unknown>(callOf(send, name, args as never)) as Promise<ReturnType<PublishingOperations[Name]>>

const OTHER = { email: 'other@lanyin.example', password: 'lanyin-other', nickname: '小音' }

/** Runs in the page: plays a video, goes to a time and answers what is seen there. */
const playAt = async (url: string, time: number) => {
  const video = Object.assign(document.createElement('video'), { src: url, muted: true })
  const happens = (name: string) =>
    new Promise((resolve, reject) => {
      video.addEventListener(name, resolve, { once: true })
      video.addEventListener('error', () => reject(new Error(video.error?.message)), { once: true })
    })
  await happens('loadeddata')
  await Promise.all([happens('seeked'), Object.assign(video, { currentTime: time })])
  await video.play()
  const { videoWidth, videoHeight, currentTime } = video
  video.removeAttribute('src')
  return { shape: videoWidth / videoHeight, isThere: currentTime >= time }
}

test("the user's own videos play, go to the bin and come back, and nobody else sees them", async t => {
  const folder = dataFolder(t)
  const users = join(folder, 'users.json')
  const accounts = new Store(users)
  accounts.addUser(OTHER)
  accounts.save()
  const { origin: server, stop } = await startServices({ file: users })
  t.after(stop)
  const own = join(folder, 'own')
  mkdirSync(own)
  const files = [
    await video(own, 'plain.mp4'),
    await video(own, 'phone.mov'),
    await video(own, 'old.avi', ['-c:v', 'mpeg4']),
  ]
  writeFileSync(join(own, 'broken.mp4'), 'no video')
  const openFiles = async () => [...files, join(own, 'broken.mp4')]
  const application = (await startApplication({ folder, server, dialogs: { openFiles } }))!
  const { page } = application
  await signIn(page)
  await page.waitForFunction(() => window.vocaretLocal.state.projects[0])
  const project = await page.evaluate(() => window.vocaretLocal.state.projects[0]!.id)
  const shown = async () => (await page.evaluate(id => creatorHost!.publishingSnapshot(id), project)).works

  const known = new Set((await shown()).map(({ id }) => id))
  const before = known.size
  await page.click('[data-route=tasks]')
  await page.click('[data-action=import-works]')
  await page.waitForFunction(
    count => document.querySelectorAll('[data-action=play-output]').length === count,
    before + 3,
  )
  const works = (await shown()).filter(({ id }) => !known.has(id))
  for (const { url, poster } of works) {
    const { shape, isThere } = await page.evaluate<{ shape: number; isThere: boolean }>(callOf(playAt, url!, 0.5))
    assert.deepEqual([Math.round(shape * 100), isThere], [56, true])
    const picture = await page.evaluate(async url => (await fetch(url)).headers.get('content-type'), poster!)
    assert.equal(picture, 'image/jpeg')
  }

  const [gone, back] = works.map(({ id }) => id) as [string, string]
  const { token } = await call(page, 'previewArchiveLibrary', project, 'work', [gone, back])
  assert.equal(await call(page, 'archiveLibrary', project, 'work', [gone, back], token), 2)
  assert.equal((await shown()).length, before + 1)
  await call(page, 'restoreLibrary', project, 'work', back)
  const purged = await call(page, 'purgeLibrary', project, 'work', gone)
  assert.deepEqual(purged, { deleted: true, fileRemoved: true, referenceOnly: false })
  assert.equal((await shown()).length, before + 2)
  assert.equal(readdirSync(own).length, 4, "the user's own files stay")

  const become = ({ email: username, password }: typeof OTHER) =>
    page.evaluate(
      async user => {
        await creatorHost!.accountLogout()
        await creatorHost!.accountLogin(user)
      },
      { username, password },
    )
  await become(OTHER)
  assert.deepEqual(await shown(), [])
  assert.equal(await page.evaluate(async url => (await fetch(url)).status, works[2]!.url!), 404)
  await become(DEMO_USER)
  assert.equal((await shown()).length, before + 2)
  await application.quit()
  await application.ended
})
