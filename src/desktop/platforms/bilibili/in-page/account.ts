/*
 * Reads from the open page of 哔哩哔哩 whether someone is logged in, who it is and how many fans they
 * have. accountProbe first looks for error notices and verification. On the passport host it then
 * tells a login page awaiting its user from a failed or scanned code; under /platform it goes on
 * to identity, where the header's data and the visible portrait have to agree. What isn't certain
 * stays pending or unset and isn't taken for a logout. loginPage answers separately, for the login
 * address alone.
 */
import { type AccountProbeState, nobody } from '../../engine/in-page/account-state.ts'
import { only, textOf } from '../../engine/in-page/elements.ts'
import { isAt, named, platforms } from '../../engine/in-page/platforms.ts'
import {
  componentOf,
  countIn,
  distinct,
  isName,
  isPortrait,
  issueIn,
  personId,
  personName,
  pictureAddress,
  seen,
  shortPage,
  sourceOf,
  texts,
} from '../../engine/in-page/reading.ts'
import { markup } from './markup.ts'

// Who is logged in at 哔哩哔哩. Only the data behind the header of its page for creators says so.

const { hosts, images } = platforms.bilibili
const LOGIN_PANELS = `${named(markup.loginPanel)}, ${named(markup.loginWrapper)}`
const CHECKS = `${named(markup.captchaPanel)}, ${named(markup.captchaPicture)}`
const NOTICES = `[role=alert], [role=dialog], ${named(markup.messageBox)}, ${named(markup.toast)}, ${CHECKS}`
const VERIFICATION = /拖动滑块|完成拼图|请完成安全验证|验证身份|为了您的账号安全|为了账号安全|接收短信验证码/
const NO_NAMES = ['登录', '立即登录', '哔哩哔哩', 'bilibili', '创作中心']
/**
 * The captured part names the section, so that a link and a title can stand for the same one:
 * /platform/data-up/x and 数据中心 both give data-up.
 */
const SECTION = /^\/platform\/(home|upload-manager|data-up|fans|interact|allowance|railgun)(\/|$)/
const TITLES: Record<string, string> = {
  首页: 'home',
  内容管理: 'upload-manager',
  稿件管理: 'upload-manager',
  数据中心: 'data-up',
  粉丝管理: 'fans',
  收益管理: 'allowance',
  创作激励: 'allowance',
}
const FANS = ['粉丝数', '粉丝总数', '粉絲數', '粉絲總數']

interface Navigation {
  isLogin?: unknown
  uname?: unknown
  mid?: unknown
  face?: unknown
}

export function accountProbe(): AccountProbeState {
  if (!isAt(hosts.creator, hosts.passport)) return nobody()
  const { pathname } = location
  const said = `${texts(seen(NOTICES)).join('\n')}\n${shortPage(800)}`
  const issue = issueIn(said, /(访问|请求|操作).*频繁/, /网络错误|网络异常|请求失败|加载失败|无法连接/)
  // Undefined rather than false when nothing asks for verification, so that flags keeps what
  // nobody() says.
  const verificationRequired = atRisk() || VERIFICATION.test(said) || undefined
  const flags = { ...nobody(), ...(issue && { issue }), ...(verificationRequired && { verificationRequired }) }
  const panel = seen(LOGIN_PANELS).length > 0
  // A login panel beside an error or a verification proves no logout, so loggedOut needs this on
  // both hosts.
  const free = !issue && !verificationRequired
  if (isAt(hosts.passport)) {
    const tips = texts(seen(named(markup.qrTip))).join('\n')
    const failed = /二维码.*(失效|过期)|扫码失败|登录失败/.test(tips)
    if (failed && !issue) return { ...flags, issue: 'scan_failed' }
    // A scan that waits for the phone isn't logged out any more.
    const waits = /扫码成功|请在手机上确认/.test(tips)
    return { ...flags, loggedOut: /^\/login\/?$/.test(pathname) && panel && free && !failed && !waits }
  }
  // Pages of the creator host outside /platform report trouble only; they say nothing of a login.
  if (!/^\/platform(\/|$)/.test(pathname)) return flags
  if (panel || !free) return { ...flags, loggedOut: panel && free }
  return { ...flags, ...identity() }
}

const atRisk = () => isAt(hosts.passport) && location.pathname.startsWith('/risk/')

/**
 * Goes from the outside in: root, header, menu, component, data, portrait. Each step that fails
 * leaves the profile pending, so a page that is still loading is simply asked again later or left
 * undecided.
 */
function identity(): Partial<AccountProbeState> {
  const pending = { profilePending: true } as const
  const root = only(seen(named(markup.root)))
  const header = root && only(seen(named(markup.header), root))
  // Fewer than two sections in the menu means the page isn't drawn far enough to be believed.
  if (!header || sections(root).length < 2) return pending
  const component = componentOf(header)
  // The two methods identify the header's component; without them its navData isn't read.
  const isHeader = typeof component?.getHeaderNav === 'function' && typeof component.clickLogOut === 'function'
  const navigation = (isHeader && component.navData) as Navigation | undefined
  // Only an explicit false is a logout. Missing or odd data stays pending.
  if (navigation?.isLogin !== true) return navigation?.isLogin === false ? { loggedOut: true } : pending
  const name = personName(navigation.uname)
  const platformUserId = personId(navigation.mid, 20)
  const face = faceOf(navigation.face)
  const picture = only(seen(`${named(markup.avatarLink)} img`, header))
  const shown = picture && isPortrait(picture) && faceOf(sourceOf(picture))
  // The portrait on the page must be the one in the data, or the two could belong to different
  // accounts, as when the page is changing over.
  if (!isName(name) || NO_NAMES.includes(name) || !platformUserId || !face || !shown || shown.id !== face.id)
    return pending
  // A face under member/noface gives no avatarUrl, but the person still counts as logged in.
  const avatar = /member\/noface(\.\w+)?$/.test(face.id) ? {} : { avatarUrl: face.url.href }
  return { loggedIn: true, name, platformUserId, ...avatar, ...fansIn(root) }
}

/** The picture of a person in any size. */
function faceOf(source: unknown): { url: URL; id: string } | undefined {
  const url = pictureAddress(source, images)
  return url?.pathname.startsWith('/bfs/face/') ? { url, id: url.host + url.pathname.split('@')[0] } : undefined
}

function sections(root: HTMLElement): string[] {
  const items = seen(`${named(markup.sideItem)}, ${named(markup.sideGroup)}`, root)
  const found = items.flatMap(item => {
    const link = item.closest('a') ?? item.querySelector('a')
    // A link to another origin doesn't count, though the item's title still may.
    const path = link && new URL(link.href, location.href).origin === location.origin && SECTION.exec(link.pathname)
    return [path ? path[1] : undefined, ...texts(seen(named(markup.menuTitle), item)).map(title => TITLES[title])]
  })
  return distinct(found)
}

function fansIn(root: HTMLElement): Pick<AccountProbeState, 'fansCount' | 'fansDisplay'> {
  const atHome = /^\/platform\/home\/?$/.test(location.pathname)
  if (!atHome || new URLSearchParams(location.search).has('tmid')) return {}
  // Keyed by the number, so that one total shown on two cards counts once, while two different
  // totals stay two entries.
  const totals = new Map<number, string>()
  for (const card of seen(named(markup.card), root)) {
    const label = only(seen(named(markup.cardLabel), card))
    const value = only(seen(named(markup.cardValue), card))
    const count = label && value && FANS.includes(textOf(label)) ? countIn(textOf(value), { strict: true }) : undefined
    if (count !== undefined) totals.set(count, textOf(value!))
  }
  const total = only([...totals])
  return total ? { fansCount: total[0], fansDisplay: total[1] } : {}
}

/** The login page that may have forgotten to lead on; undefined anywhere else. */
export function loginPage(): { verificationRequired: boolean } | undefined {
  if (!isAt(hosts.passport) || !/^\/login\/?$/.test(location.pathname)) return undefined
  const asks = `${texts(seen(`${CHECKS}, [role=dialog]`)).join('\n')}\n${shortPage(800)}`
  return { verificationRequired: VERIFICATION.test(asks) }
}
