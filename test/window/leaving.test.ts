/*
 * Drives one talking video through a hard kill of both the application and the development
 * services, then checks that it still finishes and that its price is debited once. The services
 * run in a child process over a folder of their own, so a kill takes their memory but not their
 * files. Both second starts get the same folders as the first, which is how the task can be found
 * again. The price is read from the button before the kill and compared at the end with the ledger
 * in the services' `store.json`.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { buildPage } from '../../dev/build/build-page.ts'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import type { Store } from '../../dev/stand-ins/account/store.ts'
import { dataFolder } from './application.ts'
import { reached, tasksOf } from './making.ts'
import { launch, type Process } from './process.ts'

// The user leaves while a video is made, and the services of the development end with the application.

const SCRIPT = '主花一支就够，剩下的交给叶材。颜色不超过三种，看起来就不便宜。'.repeat(6)
const press = (page: Page, action: string) => page.click(`[data-creator=${action}]:enabled >> nth=-1`)

async function serve(folder: string) {
  const env = { ...process.env, LANYIN_SMALL_PICTURES: '1' }
  const child = spawn(process.execPath, ['--import', 'tsx', 'dev/stand-ins/at-home.ts', folder], { env })
  // The first output is the sign that the services are up; the port file is read right after it.
  await once(child.stdout, 'data')
  const kill = async () => {
    // `kill` returns false when the process is already gone; waiting for another `exit` would then
    // never end.
    if (child.kill('SIGKILL')) await once(child, 'exit')
  }
  return { origin: `http://127.0.0.1:${readFileSync(join(folder, 'port'), 'utf8')}`, kill }
}

test('a talking video goes on after a restart of everything, and is paid once', async t => {
  let running: Process | undefined
  let services: Awaited<ReturnType<typeof serve>> | undefined
  t.after(() => Promise.all([running?.kill(), services?.kill()]))
  const folder = dataFolder(t)
  const home = join(folder, 'services')
  if (!process.env.LANYIN_PAGE_BUILT) await buildPage()
  services = await serve(home)
  let { page } = (running = await launch(folder, services.origin))
  await signIn(page)
  await press(page, 'creation-new')
  await page.fill('textarea.script', SCRIPT)
  await press(page, 'voice')
  const talk = page.locator('.dock .primary:has-text("生成口播视频"):enabled')
  await talk.waitFor()
  const price = Number(/(\d+)积分/.exec((await talk.textContent())!)![1])
  await talk.click()
  // Waits for two internal parts that carry a remote id, so the kill lands in the middle of the
  // work.
  await reached(page, { operation: 'talk', internal: true, isSent: true }, 2) // the second part

  await running.kill()
  await services.kill()
  services = await serve(home)
  ;({ page } = running = await launch(folder, services.origin))
  await reached(page, { operation: 'talk', status: 'succeeded' })
  await press(page, 'creation-open')
  await page.waitForSelector('[data-creator=style-next]:enabled')
  const talks = (await tasksOf(page)).filter(({ operation, internal }) => operation === 'talk' && !internal)
  const { ledger } = JSON.parse(readFileSync(join(home, 'store.json'), 'utf8')) as Store['state']
  // Debits are stored as negative amounts: a delta of -120 becomes 120. A second debit for the
  // same task would make the list two long and fail the comparison.
  const paid = ledger.filter(({ reference }) => reference === talks[0]!.id).map(({ delta }) => -delta)
  assert.deepEqual([talks.length, paid], [1, [price]])
})
