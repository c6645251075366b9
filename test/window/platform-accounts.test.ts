/*
 * Logs a platform account in through the page's own host calls, restarts the application and
 * checks that the account is still there and valid. Both starts share one data folder, one account
 * service and one set of simulated platforms, so whatever the second start knows of the account
 * was kept between them. `ask` sends a publishing command, and `sees` polls the snapshot until a
 * condition holds and hands that snapshot back.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import type { PublishingSnapshot } from '../../src/shared/publishing/snapshot.ts'
import { until } from '../until.ts'
import { dataFolder, type Running, startApplication } from './application.ts'

test('an account logs in once, and the application still has it after the next start', async t => {
  const folder = dataFolder(t)
  const [services, { world, settingsFile, stop }] = await Promise.all([startServices(), startPlatforms()])
  t.after(() => Promise.all([services.stop(), stop()]))
  const start = async () => (await startApplication({ folder, server: services.origin, platforms: settingsFile }))!
  // `evaluate` passes a single value to the page, so name and arguments travel as one pair.
  const ask = ({ page }: Running, name: string, ...args: unknown[]) =>
    page.evaluate(([name, args]) => creatorHost!.publishingCall(name as never, args as never), [name, args] as const)
  /** Waits for what the screens will read. */
  const sees = async ({ page }: Running, holds: (snapshot: PublishingSnapshot) => unknown) => {
    const look = async () => {
      const snapshot = await page.evaluate(() => creatorHost!.publishingSnapshot(''))
      return holds(snapshot) ? snapshot : undefined
    }
    // The source text of the condition becomes the label of the wait, so a timeout tells what was
    // missing.
    return until(`${holds}`, look)
  }

  const first = await start()
  await first.page.evaluate(
    user => creatorHost!.accountLogin({ username: user.email, password: user.password }),
    DEMO_USER,
  )
  await ask(first, 'addPlatformAccount', 'douyin')
  // The scan below needs a login that is waiting for it.
  await sees(first, ({ platformLogins }) => platformLogins.length === 1)
  world.scan('douyin', '1001')
  // Waits for the avatar as well as the account, because the picture is fetched next.
  const { platformAccounts } = await sees(first, snapshot => snapshot.platformAccounts[0]?.avatarVersion)
  const { id, name } = platformAccounts[0]!
  assert.equal(name, '小满说茶')
  const picture = await first.page.evaluate(async id => {
    const response = await fetch(`/kesto-media/platform-avatar/${id}`)
    return [response.status, response.headers.get('content-type')]
  }, id)
  assert.deepEqual(picture, [200, 'image/png'])
  await first.quit()
  // The second start uses the same folder, so the first must have ended completely.
  await first.ended

  const second = await start()
  await ask(second, 'checkAllPlatformAccounts')
  const found = await sees(second, ({ platformAccountCheck }) => !platformAccountCheck?.active)
  assert.deepEqual(
    found.platformAccounts.map(account => [account.name, account.loginStatus, account.loginMessage]),
    [['小满说茶', 'logged_in', '登录有效']],
  )
  assert.equal(await ask(second, 'removePlatformAccount', id), true)
  await second.quit()
  await second.ended
})
