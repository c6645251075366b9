import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Platform, Scenario } from '../../dev/stand-ins/platforms/scenario.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import { AccountBrowser } from '../../src/desktop/browser/account-browser.ts'
import { pageScripts } from '../../src/desktop/platforms/engine/page-scripts.ts'
import type { PlatformAddresses } from '../../src/desktop/platforms/engine/platform.ts'
import { readPlatformSettings } from '../../src/desktop/platforms/engine/settings.ts'
import { isTrusted, platforms } from '../../src/desktop/platforms/platforms.ts'
import type { PlatformAccount } from '../../src/shared/publishing/account.ts'
import { platformIds } from '../../src/shared/publishing/platforms.ts'
import { builtPage } from '../built-page.ts'
import { removeFolder } from '../remove-folder.ts'
import { until } from '../until.ts'

// Browsers of accounts on the stand-in platforms.

/** Where a login ends when the home only leads on. */
const HOMES: Partial<Record<Platform, string>> = {
  douyin: '/creator-micro/home',
  kuaishou: '/profile',
  channels: '/platform/home',
}
const PEOPLE = ['1001', '1002'] as const

/**
 * Waits for the numbers and the picture that a login ends with. On a busy machine it can end without them; then the
 * user asks for them after a minute.
 */
export const afterLogin = (
  account: () => PlatformAccount | Promise<PlatformAccount>,
  check: (id: string) => Promise<unknown>,
): Promise<boolean> =>
  until(
    'the end of the login',
    async () => {
      const { id, avatarVersion, fansCount, worksCount, checkedAt = 0 } = await account()
      const isWhole = !!avatarVersion && fansCount !== undefined && worksCount !== undefined
      if (!isWhole && Date.now() - checkedAt > 60_000) await check(id)
      return isWhole
    },
    account,
  )

export async function openPlatforms(scenario: Partial<Record<Platform, Partial<Scenario>>> = {}) {
  await builtPage()
  const standIns = await startPlatforms(scenario)
  const settings = readPlatformSettings(standIns.settingsFile)
  const folder = mkdtempSync(join(tmpdir(), 'accounts-'))
  const browsers: AccountBrowser[] = []
  const pages = Object.fromEntries(platformIds.map(id => [id, platforms[id].addresses(settings)])) as Record<
    Platform,
    PlatformAddresses
  >

  /** A browser in which nobody is logged in. */
  function account(platform: Platform, name = `account-${browsers.length}`): AccountBrowser {
    const scripts = pageScripts(settings, platform)
    const args = settings.browserArguments
    const browser = new AccountBrowser({ profile: join(folder, name), headless: true, args, scripts: () => scripts })
    browsers.push(browser)
    return browser
  }

  /** A browser logged in on a platform, and its unseen window on the platform's home. */
  async function loggedIn(platform: Platform, person: string = PEOPLE[0]) {
    const browser = account(platform)
    const trusts = (url: string) => isTrusted(settings, platform, url)
    const window = await browser.open(pages[platform].login, { shown: false, trusts })
    await window.navigate(pages[platform].login)
    if (platform === 'xiaohongshu') await until('a code to scan', () => window.call('enterScanMode'))
    // Whichever page shows a code is logged in, so one after the other.
    standIns.world.scan(platform, person)
    const { pathname } = new URL(pages[platform].home)
    await until('the login', () => window.url.endsWith(pathname === '/' ? HOMES[platform]! : pathname))
    return { browser, window }
  }

  return {
    ...standIns,
    settings,
    folder,
    pages,
    account,
    loggedIn,
    async end() {
      await Promise.all(browsers.map(browser => browser.end()))
      await standIns.stop()
      await removeFolder(folder)
    },
  }
}
