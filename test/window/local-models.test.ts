/*
 * Starts the application on a simulated machine that can run models and follows its model pack
 * from download to use. `open` ties together a pack store, the account services that announce its
 * packages, and the machine, and returns `start` so that a test can launch the application again
 * over the same folder. Tests steer the download through `packs.pace` and the decision for or
 * against local work through the size of the disk. The last test compares what the services
 * recorded for each step with who should have done it.
 */
import assert from 'node:assert/strict'
import { readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Page } from 'playwright-core'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { askControl } from '../../dev/stand-ins/account/workshop.ts'
import { ANSWER } from '../../dev/stand-ins/local-models/chat.ts'
import { simulatedMachine } from '../../dev/stand-ins/local-models/machine.ts'
import { startPackStore } from '../../dev/stand-ins/local-models/store.ts'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import { lastingPort } from '../../src/desktop/base/ports.ts'
import { dataFolder, startApplication } from './application.ts'
import { told } from './drive.ts'

// A machine that can run models: it gets its pack, and then writes, speaks and listens itself.

pictures.small = true

/** The application on such a machine; nobody has signed in yet. */
async function open(t: TestContext, disk?: number) {
  const folder = dataFolder(t)
  const packs = await startPackStore(join(folder, 'store'))
  t.after(() => packs.stop())
  const { origin, stop } = await startServices({ faults: true, packages: packs.packages })
  t.after(stop)
  const machine = simulatedMachine(packs, await lastingPort())
  // Without a size from the test, the machine keeps its own.
  machine.system.disk = disk ?? machine.system.disk
  const elsewhere = join(folder, '别处')
  const dialogs = { openFolder: async () => elsewhere }
  // Folder, services, machine and dialogs are shared by all starts of one test, so a later start
  // finds what an earlier one left behind.
  const start = async () => (await startApplication({ folder, server: origin, machine, dialogs }))!
  const first = await start()
  return { ...first, packs, origin, elsewhere, start }
}

const stands = (page: Page, label: string) => page.waitForSelector(`dialog .status:text-is("${label}")`)
const isReady = (page: Page) => told(page, '创作资源已就绪')
const FOR_EVER = 60_000 // milliseconds for 64 KB

test('a suitable machine gets its models, whatever comes in between', async t => {
  const { page, ended, packs, start, elsewhere } = await open(t)
  // Slowed down before signing in, so that the pack is still on its way when pause is clicked. At
  // this pace, 128 KB would take two minutes.
  packs.pace = FOR_EVER
  await signIn(page)
  await page.click('.cover [data-pack=pause]')
  await page.waitForSelector('.cover :text("已暂停")')
  await page.close()
  // The first application must have ended before the next one opens the same folder.
  await ended
  packs.pace = 0
  const { page: again } = await start()
  // Full speed is already back here, so the pack standing still shows that the pause itself
  // outlived the restart.
  await again.waitForSelector('.cover :text("已暂停")')
  await again.click('.cover [data-pack=install]')
  await isReady(again)

  await again.click('#header-account')
  await again.click('[data-vocaret-permanent]')
  await stands(again, '已就绪')
  await again.click('dialog :text("更换目录")')
  await again.locator('dialog').getByText(elsewhere).first().waitFor()
  await stands(again, '已就绪')
  const model = join(elsewhere, 'Resources/models/resource-04/chat.gguf')
  // Content and time are taken before the damage: the time to hide it, the content to compare with
  // after the repair.
  const [whole, { mtime }] = [readFileSync(model), statSync(model)]
  // Zeros of the same length, with the old modification time put back next, leave size and time as
  // they were. Only reading the content can reveal the damage.
  writeFileSync(model, Buffer.alloc(whole.length))
  utimesSync(model, mtime, mtime) // as a bad disk does it
  packs.pace = FOR_EVER
  await again.click('[data-pack=repair]')
  // The slow pace keeps this state on the screen long enough to be seen; the pace is lifted only
  // afterwards, and the repair can finish.
  await stands(again, '正在准备')
  packs.pace = 0
  await stands(again, '已就绪')
  assert.deepEqual(readFileSync(model), whole)
})

test('where there is no room for the models, the cloud creates, and the user reads what they need', async t => {
  // 2 ** 30 bytes is 1 GiB, too little for the pack.
  const { page } = await open(t, 2 ** 30)
  await signIn(page)
  await told(page, '创作暂由云端完成。目标磁盘空间不足')
  await page.click('[data-creator=creation-new]:enabled >> nth=-1')
})

test('it writes, speaks and listens itself, and leaves the rest to the cloud; each step is paid once', async t => {
  const { page, origin } = await open(t)
  const press = (action: string) => page.click(`[data-creator=${action}]:enabled >> nth=-1`)
  await signIn(page)
  await isReady(page)
  await press('creation-new')
  await press('open-writer')
  await page.fill('[aria-label=创作描述]', '怎么让鲜花多开几天')
  await page.click('dialog button:has-text("生成文案")')
  await page.click('dialog button:has-text("采用文案")')
  assert.equal(await page.inputValue('textarea.script'), ANSWER)
  // The order is that of the screens: each press waits until its button is enabled, which the step
  // before has to bring about.
  for (const action of ['voice', 'main', 'style-next', 'finish']) await press(action)
  await page.waitForSelector('[data-creator=save-work]:enabled')

  const { operations, ledger } = await askControl(origin, 'insight')
  const done = Object.values(operations).map(({ admission, local, settlement, requests }) => {
    assert.ok(settlement)
    // A local step lists all its model requests, joined by commas. A repeated request would read
    // `small-tts FAILED,small-tts SUCCEEDED` and fail the comparison below, so each local step is
    // shown to have needed a single one.
    return `${admission.capability} ${local ? requests.map(({ model, state }) => `${model} ${state}`) : 'cloud'}`
  })
  assert.deepEqual(done, [
    'SCRIPT small-qwen SUCCEEDED',
    'SPEECH small-tts SUCCEEDED',
    'TALK_1080 cloud',
    'ASR small-asr SUCCEEDED',
    'MOTION cloud',
  ])
  // Five operations have to face five debits: a step charged twice or not at all changes the
  // count.
  assert.equal(ledger.filter(({ kind }) => kind === 'TASK_DEBIT').length, done.length)

  await page.click('[data-route=assets]')
  await page.click('[role=tab]:has-text("音色")')
  await page.click('[data-action=voice-generate]')
  await page.fill('#speech-text', '用 iPhone 连上 Wi-Fi，问问 AI。')
  await page.click('#speech-generate')
  await page.waitForSelector('#speech-result-status:text("配音已保存")') // the voice here knows none of these words
})
