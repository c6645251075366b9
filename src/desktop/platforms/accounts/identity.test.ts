import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import type { AccountIdentity } from '../engine/platform.ts'
import { decide, type WatchMode } from './decide.ts'
import { identityIn, NOBODY, type SeenDocument } from './identity.ts'

const ANNA = { loggedIn: true, name: '小满说茶' }
const OUT = { loggedOut: true }

test('several pages together say who is logged in', () => {
  const document = (values: Partial<SeenDocument>): SeenDocument => ({
    ...NOBODY,
    atHome: true,
    first: false,
    ...values,
  })
  const cases: [string, PlatformId, Partial<SeenDocument>[], Partial<AccountIdentity>, boolean?][] = [
    ['two names', 'channels', [ANNA, { ...ANNA, name: '山野骑行' }], {}],
    ['a popup that shows the login', 'douyin', [{ ...ANNA, first: true }, OUT], { loginConflict: true }],
    ['the same during a login', 'douyin', [{ ...ANNA, first: true }, OUT], ANNA, true],
    ['a login on another site of the platform', 'douyin', [ANNA, { ...OUT, atHome: false }], ANNA],
    ['a name on another site', 'bilibili', [{ ...ANNA, atHome: false }], {}],
    ['the window itself is logged out', 'bilibili', [{ ...OUT, first: true, atHome: false }, ANNA], OUT],
    ['one of two is logged out', 'kuaishou', [OUT, {}], {}],
    ['a check somewhere', 'xiaohongshu', [ANNA, { verificationRequired: true }], { verificationRequired: true }],
    ['too many questions', 'kuaishou', [ANNA, { issue: 'rate_limited' }], { issue: 'rate_limited' }],
    [
      'two pictures',
      'channels',
      [
        { ...ANNA, avatarUrl: 'a' },
        { ...ANNA, avatarUrl: 'b' },
      ],
      ANNA,
    ],
    [
      'two ids',
      'kuaishou',
      [
        { ...ANNA, platformUserId: '1' },
        { ...ANNA, platformUserId: '2' },
      ],
      {},
    ],
    ['no page', 'douyin', [], {}],
  ]
  for (const [about, platform, documents, expected, loggingIn] of cases)
    assert.deepEqual(identityIn(platform, documents.map(document), { loggingIn }), { ...NOBODY, ...expected }, about)
})

test('what follows from a look at a window', () => {
  const kuaishou = { platform: 'kuaishou', platformUserId: '1001' } as const
  const douyin = { platform: 'douyin' } as const
  const channels = { platform: 'channels' } as const
  const cases: [WatchMode, Parameters<typeof decide>[1], Partial<AccountIdentity>, string, string, RegExp?][] = [
    ['login', douyin, ANNA, '', 'confirm'],
    ['login', channels, ANNA, '', 'wait'],
    ['login', channels, ANNA, '小满说茶\0', 'confirm'],
    ['login', channels, ANNA, '山野骑行\0', 'wait'],
    ['check', kuaishou, { ...ANNA, platformUserId: '1001' }, '', 'confirm'],
    ['check', kuaishou, ANNA, '', 'wait'],
    ['check', kuaishou, { ...ANNA, platformUserId: '1002' }, '', 'lost', /绑定账号不一致/],
    ['login', kuaishou, { ...ANNA, platformUserId: '1002' }, '', 'ask', /请登录原快手账号/],
    ['check', douyin, OUT, '', 'lost', /登录已失效/],
    ['login', douyin, OUT, '', 'wait'],
    ['check', douyin, { verificationRequired: true }, '', 'lost', /安全验证/],
    ['login', douyin, { verificationRequired: true }, '', 'ask', /请在抖音窗口完成/],
    ['check', douyin, { issue: 'network_error' }, '', 'wait', /网络异常/],
    ['login', channels, { chooseAccount: true }, '', 'wait', /选择要绑定的视频号/],
  ]
  for (const [mode, account, identity, last, next, message = /^$/] of cases) {
    const decision = decide(mode, account, { ...NOBODY, ...identity }, last)
    const said = 'message' in decision ? decision.message! : ''
    assert.deepEqual([decision.next, message.test(said)], [next, true], `${mode} ${JSON.stringify(identity)}: ${said}`)
  }
})
