import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Platform, Scenario } from '../../../../dev/stand-ins/platforms/scenario.ts'
import { openPlatforms } from '../../../../test/platforms/account.ts'
import { until } from '../../../../test/until.ts'

// What the scripts read of the platforms' pages, in each state that these can be in.

const OUT = { loggedIn: false, loggedOut: true, name: '' }
const NOBODY = { loggedIn: false, loggedOut: false, name: '' }
const IN = { loggedIn: true, loggedOut: false, name: '小满说茶' }
/**
 * The change is laid over the platform's calm scenario, not over the row before it, so rows don't
 * build on one another.
 */
type Row = [change: Partial<Scenario>, expected: object]

/**
 * These are the probe's own answers, before `identityIn` weighs them. That is why a rate-limited
 * douyin page still names its person here, while `identityIn` would answer `NOBODY` with the
 * issue.
 */
const signedIn: Record<Platform, Row[]> = {
  douyin: [
    [{}, { ...IN, avatarUrl: 'https://douyin-avatars.test/avatar/1001.png' }],
    [{ profile: 'ambiguous' }, NOBODY],
    [
      { trouble: 'rate-limited' },
      { ...IN, avatarUrl: 'https://douyin-avatars.test/avatar/1001.png', issue: 'rate_limited' },
    ],
    [{ trouble: 'verify' }, { ...IN, loggedIn: false, verificationRequired: true }],
  ],
  kuaishou: [
    [{}, { ...IN, platformUserId: '1001', avatarUrl: 'https://kuaishou-avatars.test/avatar/1001.png' }],
    [{ avatar: 'placeholder' }, { ...IN, platformUserId: '1001' }],
    [{ profile: 'ambiguous' }, NOBODY],
    [{ trouble: 'network-error' }, { ...NOBODY, issue: 'network_error' }],
    [{ trouble: 'verify' }, { ...NOBODY, verificationRequired: true }],
  ],
  channels: [
    [{}, { ...IN, avatarUrl: 'https://channels-avatars.test/avatar/1001.png' }],
    [{ profile: 'loading' }, { ...NOBODY, profilePending: true }],
    [{ trouble: 'rate-limited' }, { ...NOBODY, issue: 'rate_limited' }],
  ],
  xiaohongshu: [
    [{}, { ...IN, avatarUrl: 'https://xiaohongshu-pictures.test/avatar/1001.png' }],
    [{ profile: 'ambiguous' }, { ...NOBODY, profilePending: true }],
    [{ trouble: 'verify' }, { ...NOBODY, verificationRequired: true }],
  ],
  bilibili: [
    [
      {},
      {
        ...IN,
        platformUserId: '1001',
        avatarUrl: 'https://bilibili-static.test/bfs/face/1001.png',
        fansCount: 12_000,
        fansDisplay: '1.2万',
      },
    ],
    [{ avatar: 'placeholder' }, { ...IN, platformUserId: '1001', fansCount: 12_000, fansDisplay: '1.2万' }],
    [{ profile: 'ambiguous' }, { ...NOBODY, profilePending: true }],
    [{ profile: 'loading' }, { ...NOBODY, profilePending: true }],
    [{ trouble: 'network-error' }, { ...NOBODY, issue: 'network_error' }],
  ],
}

/**
 * An expired code is neither logged in nor logged out: it expects `NOBODY` with an issue, where
 * the plain login page expects `OUT`.
 */
const atLogin: Record<Platform, Row[]> = {
  douyin: [[{}, OUT]],
  kuaishou: [
    [{}, OUT],
    [{ trouble: 'rate-limited' }, { ...NOBODY, issue: 'rate_limited' }],
  ],
  channels: [
    [{}, { ...OUT, oauthStage: 'waiting_confirmation' }],
    [{ login: 'expired' }, { ...NOBODY, issue: 'scan_failed' }],
  ],
  xiaohongshu: [
    [{}, OUT],
    [{ login: 'expired' }, { ...NOBODY, issue: 'scan_failed' }],
  ],
  bilibili: [
    [{}, OUT],
    [{ login: 'confirm' }, NOBODY],
    [{ login: 'expired' }, { ...NOBODY, issue: 'scan_failed' }],
    [{ trouble: 'verify' }, { ...NOBODY, verificationRequired: true }],
  ],
}

/**
 * The display is the text as the page writes it, so 12,000 followers read '1.2万' on one platform
 * and '12,000' on another. For bilibili the followers are expected from the probe above instead.
 */
const totals: Record<Platform, object> = {
  douyin: { fans: { count: 12_000, display: '1.2万' }, works: { count: 36, display: '36' } },
  kuaishou: { fans: { count: 12_000, display: '12,000' }, works: { count: 36, display: '36' } },
  channels: { fans: { count: 12_000, display: '1.2万' }, works: { count: 36, display: '36' } },
  xiaohongshu: { fans: { count: 12_000, display: '1.2万' }, works: { count: 36, display: '36' } },
  bilibili: { works: { count: 36, display: '36' } },
}

/** What is read in the end; pages follow their platform within half a second. */
async function settled(read: () => Promise<unknown>, expected: object): Promise<unknown> {
  // Holds the last answer, so that a row which never settles shows in the final comparison what
  // was read instead.
  let found: unknown
  // With 100 ms between tries, a row that stays wrong takes at least a minute before it is given
  // up.
  for (let tries = 0; tries < 600; tries++) {
    // A failed call becomes the answer of this try and is tried again like a wrong one.
    found = await read().catch(error => error)
    if (isDeepStrictEqual(found, expected)) break
    await pause(100)
  }
  return found
}

test('who is logged in, and with how many followers and works', async t => {
  const platforms = await openPlatforms()
  t.after(platforms.end)
  const [found, wanted]: [unknown[], unknown[]] = [[], []]
  const see = async (about: unknown, read: () => Promise<unknown>, expected: object) => {
    found.push([about, await settled(read, expected)])
    wanted.push([about, expected])
  }
  for (const [platform, rows] of Object.entries(signedIn) as [Platform, Row[]][]) {
    const scenario = platforms.world.scenario[platform]
    // A copy, because the rows change `scenario` in place and it has to be put back from
    // something.
    const calm = { ...scenario }
    const { browser, window } = await platforms.loggedIn(platform)
    const probe = () => window.call('accountProbe')
    const go = async (table: Row[]) => {
      for (const [change, expected] of table) {
        // Calm first, then the change: after `{ profile: 'ambiguous' }`, the row `{ trouble:
        // 'verify' }` starts with the calm profile again.
        Object.assign(scenario, calm, change)
        await see([platform, change], probe, expected)
      }
      Object.assign(scenario, calm)
    }
    await go(rows)
    await see([platform, 'totals'], () => window.call('totals'), totals[platform])
    // The session has to end before the login page is opened, since the login rows expect nobody
    // to be signed in.
    platforms.world.expire(platform)
    await window.navigate(platforms.pages[platform].login, { force: true })
    if (platform === 'xiaohongshu') await until('a code to scan', () => window.call('enterScanMode'))
    await go(atLogin[platform])
    await browser.end()
  }
  assert.deepEqual(found, wanted)
})
