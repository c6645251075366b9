/*
 * Takes presenters through their whole life in the real window: imported from a video or made from
 * suggested settings, used, renamed and removed. `openLibrary` gives each test a fresh folder,
 * services and a signed-in page on the assets screen; `made` reads the tasks the user has asked
 * for from the page's state. The screens are followed through the names on the cards, and the
 * tasks show what was really ordered. Steps build on each other within a test, so a card or name
 * from one step is needed by those after it.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { shipped } from '../../src/desktop/base/resources.ts'
import type { Operation } from '../../src/shared/tasks/task.ts'
import { until } from '../until.ts'
import { dataFolder, pickFiles, startApplication } from './application.ts'

// Presenters of the user's own in the real window: past the face check, into a video, and out of a project again.

pictures.small = true

/**
 * Takes the last enabled button with this action, as several can be on the page at once.
 */
const press = (page: Page, action: string) => page.click(`[data-creator=${action}]:enabled >> nth=-1`)
/**
 * Returns the names in the order shown, so comparing lists also checks where a new card is placed.
 */
const cards = (page: Page) => page.locator('[data-appearance-card] b').allTextContents()
const card = (page: Page, name: string) => page.locator(`[data-appearance-card]:has(b:text-is("${name}"))`)

async function openLibrary(t: Parameters<typeof dataFolder>[0]) {
  const folder = dataFolder(t)
  const { origin: server, stop } = await startServices()
  t.after(stop)
  const { page } = (await startApplication({ folder, server }))!
  await signIn(page)
  await page.click('[data-route=assets]')
  const made = (operation: Operation) =>
    page.evaluate(
      wanted => window.vocaretLive.resources.tasks.filter(task => task.operation === wanted && !task.internal),
      operation,
    )
  return { folder, page, made }
}

test("a video of the user's own becomes a presenter, and the presenter speaks in a finished video", async t => {
  const { folder, page, made } = await openLibrary(t)
  // The inner dot in `门店 A.final.mp4` is there on purpose: only the last ending may be cut off,
  // which leaves the name `门店 A.final`.
  const [person, room] = [join(folder, '门店 A.final.mp4'), join(folder, 'room.mp4')]
  await command(ffmpeg, ['-v', 'error', '-i', shipped('characters', 'jingxing.mp4'), '-t', '4', '-c', 'copy', person])
  // A moving test pattern is a valid video with no face in it, so it is the face check that
  // refuses it and not the reading of the file.
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=270x480:d=3', '-pix_fmt', 'yuv420p', room])

  const before = await cards(page)
  const add = async (file: string) => {
    await page.click('[data-vc=appearance-import]')
    await pickFiles(page, 'dialog input[type=file]', file)
  }
  await add(room)
  await page.waitForSelector('dialog .error:has-text("未检测到稳定、清晰的人物面部")')
  // The error alone is not enough; the refused video must not be confirmable either.
  assert.ok(await page.isDisabled('dialog footer .primary'))
  await page.click('dialog [data-vc-close]')

  await add(person)
  await page.click('dialog footer .primary:enabled')
  await card(page, '门店 A.final').waitFor()
  // The new presenter stands first and the rest keep their order.
  assert.deepEqual(await cards(page), ['门店 A.final', ...before])

  await card(page, '门店 A.final').click()
  await page.click('dialog .primary')
  await page.fill('textarea.script', '主花一支就够，剩下的交给叶材。')
  for (const action of ['voice', 'main', 'style-next', 'finish', 'save-work']) await press(page, action)
  // One saved work whose video has a known length above one second. Until the length is loaded it
  // is `NaN`, which compares as false and keeps the wait going.
  await page.waitForFunction(
    () => document.querySelectorAll('.works li').length === 1 && document.querySelector('video')!.duration > 1,
  )
  // Takes the first task of each kind; both must name the same character, or the video would have
  // been made with somebody else.
  const [[talk], [look]] = [await made('talk'), await made('character-analysis')]
  assert.equal(talk!.payload.characterId, look!.payload.characterId, 'the imported presenter was looked at and filmed')

  // Somebody new changes nothing of what is finished; the next creation begins with them.
  await page.click('[data-route=assets]')
  const guest = join(folder, '客人.mp4')
  await command(ffmpeg, ['-v', 'error', '-i', shipped('characters', 'ruoxi.mp4'), '-t', '4', '-c', 'copy', guest])
  await add(guest)
  await page.click('dialog footer .primary:enabled')
  await card(page, '客人').click()
  await page.click('dialog .primary')
  await page.waitForSelector('[data-creator=choose-appearance]:has-text("客人")')
  await press(page, 'creation-list')
  // Opens the finished creation after another presenter was chosen; its works must still be
  // offered.
  await page.click('[data-creator=creation-open]:has-text("已保存")')
  await page.waitForSelector('[data-creator=works]')
  await page.click('[data-route=assets]')
  await card(page, '客人').waitFor()
  // From here on `before` is the list expected once the first import is gone: the guest first,
  // then the original cards.
  before.unshift('客人')

  // Out of the project and back.
  const remove = async () => {
    await card(page, '门店 A.final').click()
    await page.click('dialog .danger')
    await page.click('#app-confirm-button-1')
    // The dialog must have closed before the cards are read or the next one is opened.
    await page.waitForSelector('dialog', { state: 'detached' })
  }
  await remove()
  assert.deepEqual(await cards(page), before)
  // The same file comes in a second time, so a removal must leave nothing behind that would turn
  // it away.
  await add(person)
  await page.click('dialog footer .primary:enabled')
  await card(page, '门店 A.final').waitFor()
})

test('a digital person goes from suggested settings to a presenter with their own voice', async t => {
  const { folder, page, made } = await openLibrary(t)
  const next = (action: string) => page.click(`[data-avatar-action=${action}]:enabled`)
  await page.click('[data-avatar-new]')

  // A vase would cost as much as a person.
  const vase = join(folder, 'vase.png')
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=540x960', '-frames:v', '1', vase])
  await page.click('dialog button:has-text("上传人物图片")')
  await pickFiles(page, 'dialog input[type=file]', vase)
  await next('confirm')
  // The picture is refused at confirmation, before any video is ordered from it.
  await page.waitForSelector('dialog .error:has-text("没有检测到清晰的人物面部")')
  await page.click('dialog button:has-text("文字创建形象")')

  await page.click('[data-avatar-suggest]:enabled')
  // The placeholder name has to give way to the suggested one first; read too early, `name` would
  // hold the placeholder, and the card would be looked for in vain.
  await page.waitForSelector('.named .cut:not(:text-is("未命名形象"))')
  const name = (await page.textContent('.named .cut'))!
  await next('image')
  await next('confirm')
  await page.selectOption('[aria-label=视频时长]', '5', { force: true })
  await next('video')
  await page.click('dialog [data-vc-close]') // the work goes on
  await page.click('[data-avatar-job]')
  await page.waitForSelector('[data-avatar-action=save]:enabled')
  await page.click('dialog [data-vc-close]')
  // The dialog is closed and opened again from outside, so the job's state must be shown there and
  // its result must still be there to save.
  await page.click('[data-avatar-job]:has-text("待保存形象")') // what the dialog has seen shows outside, too
  await next('save')
  await card(page, name).waitFor()
  // The name has to occur twice in the card: once for the presenter and once for the voice that
  // was made with them.
  assert.match(
    (await card(page, name).textContent())!,
    new RegExp(`${name}.*${name}`),
    'and speaks with their own voice',
  )
  // One task of each kind, although the dialog was closed and opened again twice and the vase was
  // refused on the way.
  const counts = await Promise.all((['avatar-profile', 'avatar-image', 'avatar-video'] as const).map(made))
  assert.deepEqual(
    counts.map(({ length }) => length),
    [1, 1, 1],
  )

  const isKnown = ({ operation, status }: { operation: string; status: string }) =>
    operation === 'character-analysis' && status === 'succeeded'
  // The description is made by a task that the user may not have started, so the internal tasks
  // are searched too, which `made` would leave out.
  await until('a description', async () =>
    (await page.evaluate(() => window.vocaretLive.resources.tasks)).some(isKnown),
  )
  await card(page, name).click()
  await page.getByLabel('编辑形象名称').click()
  await page.locator('dialog .named input').fill('阿宁')
  await page.click('dialog footer button:text-is("保存")')
  await card(page, '阿宁').waitFor()
  const voice = '.sounds b:text-is("阿宁")'
  const show = (tab: string) => page.click(`[data-action=sound-tab][data-id=${tab}]`)
  await show('voices')
  // Renaming the presenter must carry over to the voice, which is looked up under the new name in
  // its own tab.
  await page.waitForSelector(voice) // is called so, too
  await show('people')
  await card(page, '阿宁').click()
  await page.click('dialog .danger')
  // The message is read before confirming, as it has to say that the voice goes too; the last step
  // checks that it does.
  assert.match(
    (await page.textContent('#app-confirm-message'))!,
    /不能恢复。已保存的作品不受影响。\n它的音色会一起删除/,
  )
  await page.click('#app-confirm-button-1')
  await card(page, '阿宁').waitFor({ state: 'detached' })
  await show('voices')
  await page.waitForSelector(voice, { state: 'detached' }) // nothing else uses it
})
