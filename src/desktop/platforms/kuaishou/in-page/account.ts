import { type AccountProbeState, nobody } from '../../engine/in-page/account-state.ts'
import { only, textOf } from '../../engine/in-page/elements.ts'
import { platformWords } from '../../engine/in-page/page-words.ts'
import { isAt, named, platforms } from '../../engine/in-page/platforms.ts'
import {
  componentOf,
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

// Who is logged in at 快手, and how far its way through several sites has come.

const { hosts, images } = platforms.kuaishou
const SITES = [hosts.creator, hosts.passport, hosts.identity, hosts.verification]
const SECTIONS =
  '内容管理 作品管理 数据中心 数据概览 作品分析 粉丝分析 互动管理 评论管理 成长中心 创作者学院 创作学院 创作中心 创作服务'
const LOGINS = '立即登录 登录 扫码登录 二维码登录 手机号登录 短信登录 验证码登录 账号密码登录 登录快手 使用快手扫码登录'
const NO_NAMES = ['TA', '快手', '快手账号', '账号登录', '立即登录', '登录', '创作者服务平台']
const NAVIGATION = `a, [role=menuitem], nav li, ${named(markup.menuItem)}, [class*=submenu-title]`
const MESSAGES = `[role=alert], [role=dialog], ${named(markup.messageBox)}, [class*=toast], [class*=error-message], [class*=error-page]`
const LIMITED = /访问太频繁|访问频繁|操作太频繁|请求过于频繁|请求频繁|操作频繁/
const OFFLINE = /网络异常|网络错误|网络连接失败|加载失败.*重试|无法连接网络/
const VERIFICATION =
  /接收短信验证码|短信已发送至|请选择验证方式|选择其他验证方式|请完成安全验证|请进行安全验证|安全验证|滑块验证|拖动滑块|拖动.*完成拼图/
const DEFAULT_PICTURE = /(^|[/_-])(logo|qrcode|qr-code|default-avatar|avatar-default)([/_.-]|$)/i

export interface UserRecord {
  logined?: unknown
  userName?: unknown
  userId?: unknown
}

/** What the page's own store says of the user whom a block of the header shows. */
export function userRecords(block: Element): UserRecord[] {
  const stores = [componentOf(block.closest(named(markup.headerBar))), componentOf(block)]
  return distinct(stores.map(component => (component?.$store as { state?: { user?: UserRecord } })?.state?.user))
}

export const headerBlocks = (): HTMLElement[] => seen(`${named(markup.headerBar)} ${named(markup.headerUser)}`)
export const namesIn = (block: Element): string[] =>
  distinct(texts(seen(named(markup.userName), block)).map(personName))
const sections = () => distinct(texts(seen(NAVIGATION)).filter(text => SECTIONS.split(' ').includes(text)))

export function accountProbe(): AccountProbeState {
  if (!isAt(...SITES)) return nobody()
  const said = `${texts(seen(MESSAGES)).join('\n')}\n${shortPage(600)}`
  const issue = issueIn(said, LIMITED, OFFLINE)
  const dashboard = sections().length >= 2
  const verificationRequired = VERIFICATION.test(`${said}\n${platformWords({ isOwn: dashboard })}`) || undefined
  const controls = texts(seen(`a, button, [role=button], ${named(markup.loginElement)}`))
  const login = controls.some(text => LOGINS.split(' ').includes(text))
  const flags = { ...nobody(), ...(issue && { issue }), ...(verificationRequired && { verificationRequired }) }
  const hindered = issue || verificationRequired
  if (!isAt(hosts.creator)) return { ...flags, loggedOut: login && !hindered }
  const identity = identityIn(headerBlocks())
  if (!dashboard || !identity || login || hindered) return { ...flags, loggedOut: login && !dashboard && !hindered }
  return { ...flags, loggedIn: true, ...identity }
}

function identityIn(
  blocks: HTMLElement[],
): Pick<AccountProbeState, 'name' | 'platformUserId' | 'avatarUrl'> | undefined {
  const nameOf = (block: HTMLElement) => only(namesIn(block).filter(name => isName(name) && !NO_NAMES.includes(name)))
  const block = only(blocks.filter(nameOf))
  if (!block) return undefined
  const name = nameOf(block)!
  const records = userRecords(block)
  const contradicts = ({ logined, userName }: UserRecord) =>
    logined === false || (typeof userName === 'string' && personName(userName) !== name)
  const ids = distinct(records.map(({ logined, userId }) => (logined === true ? personId(userId, 25) : undefined)))
  if (records.some(contradicts) || ids.length > 1) return undefined
  const avatarUrl = only(
    distinct(
      seen(`img${named(markup.avatar)}`, block)
        .filter(isPortrait)
        .map(portraitOf),
    ),
  )
  return { name, ...(ids[0] && { platformUserId: ids[0] }), ...(avatarUrl && { avatarUrl }) }
}

function portraitOf(picture: HTMLElement): string | undefined {
  const url = pictureAddress(sourceOf(picture), images)
  const isDefault = url?.hostname === hosts.staticImages && url.pathname === '/udata/pkg/fe/avatar.png'
  return url && !isDefault && !DEFAULT_PICTURE.test(url.pathname) ? url.href : undefined
}

export interface LoginPage {
  /** It can be read. */
  ready: boolean
  loaded: boolean
  /** Nothing at all is shown. */
  blank: boolean
  verificationRequired: boolean
  redirectRejected: boolean
}

export function loginPage(): LoginPage {
  const text = textOf(document.body)
  const things = 'img, canvas, video, iframe, input, button, [role=button], [role=dialog], svg'
  return {
    ready: document.readyState !== 'loading',
    loaded: document.readyState === 'complete',
    blank: !text && !seen(things, document.body).length,
    verificationRequired: /接收短信验证码|短信已发送至|请完成安全验证|安全验证|滑块验证|拖动.*拼图/.test(text),
    redirectRejected: text.includes('跳转地址不合法'),
  }
}
