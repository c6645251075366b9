import { all, normalized, textOf } from '../../engine/in-page/elements.ts'
import { platformWords } from '../../engine/in-page/page-words.ts'

// Who is logged in on a page for 抖音's creators.

export interface DouyinAccountState {
  loggedIn: boolean
  loggedOut: boolean
  name: string
  avatarUrl?: string
  issue?: 'rate_limited' | 'network_error'
  verificationRequired?: true
}

const SECTIONS = ['作品管理', '内容管理', '数据中心', '账号设置', '创作者服务', '互动管理']
const NAVIGATION = 'a, [role=menuitem], nav li, [class*=menu-item], [class*=navigation-item]'
const LOGIN = /^(登录|立即登录|扫码登录|手机号登录|账号密码登录)$/
const LAYERS = '[role=dialog], [class*=login], [class*=Login], [class*=qrcode], [class*=qr-code]'
const NAMES = [
  ...['data-e2e', 'data-testid'].map(name => `[${name}=user-name]`),
  ...['nickname', 'nick-name', 'nickName', 'user-name', 'userName'].map(name => `[class*=${name}]`),
  'header [class*=name]',
  '[class^="header-"] [class^="name-"]',
].join(', ')
const NO_NAME = /登录|创作中心|作品管理/

function seen(element: HTMLElement): boolean {
  const { visibility, display } = getComputedStyle(element)
  const { width, height } = element.getBoundingClientRect()
  const hidden = element.ariaHidden === 'true' || visibility === 'hidden' || display === 'none'
  return width > 0 && height > 0 && !hidden
}
const find = (selector: string) => all(selector).filter(seen)

const asksToScan = (text: string) =>
  /扫码登录|二维码登录|打开.*抖音.*扫一扫/s.test(text) &&
  /二维码|扫一扫|验证码登录|密码登录|手机号登录|请输入手机号/.test(text)

function showsLogin(text: string, dashboard: boolean): boolean {
  const atLogin = /^\/(creator-micro\/)?login\/?$/.test(location.pathname)
  return (
    find('button, [role=button]').some(button => LOGIN.test(textOf(button))) ||
    find(LAYERS).some(layer => asksToScan(textOf(layer))) ||
    (atLogin && /扫码登录|验证码登录|密码登录|请输入手机号/.test(text)) ||
    (!dashboard && asksToScan(text))
  )
}

function issueIn(notices: string[]): DouyinAccountState['issue'] {
  if (notices.some(notice => /访问太频繁|操作太频繁|请求过于频繁/.test(notice))) return 'rate_limited'
  if (notices.some(notice => /当前网络异常|网络异常.*重试/s.test(notice))) return 'network_error'
}

export function accountProbe(): DouyinAccountState {
  const sections = find(NAVIGATION).map(normalized)
  const dashboard = sections.filter(section => SECTIONS.includes(section)).length >= 2
  const text = platformWords({ isOwn: dashboard })
  const login = showsLogin(text, dashboard)
  const named = find(NAMES).filter(element => {
    const name = textOf(element)
    return name && name.length <= 80 && !NO_NAME.test(name)
  })
  const [name = '', ...others] = new Set(named.map(textOf))
  const issue = issueIn(find('[role=alert], [class*=message], [class*=toast]').map(textOf))
  const verificationRequired = /接收短信验证码|短信已发送至|选择其他验证方式/.test(text)
  const loggedIn = dashboard && !login && !!name && !others.length && !verificationRequired
  const avatarUrl = loggedIn ? avatarOf(named) : undefined
  return {
    loggedIn,
    loggedOut: login && !verificationRequired,
    name: others.length ? '' : name,
    ...(avatarUrl && { avatarUrl }),
    ...(issue && { issue }),
    ...(verificationRequired && { verificationRequired }),
  }
}

const AVATAR = '[class*=avatar], [data-e2e=user-avatar], [data-testid=user-avatar]'
const REGION = [
  'header',
  '[class^="header-"]',
  ...['user-info', 'userInfo', 'user-profile', 'userProfile'].map(name => `[class*=${name}]`),
  '[data-e2e=user-info]',
  '[data-testid=user-info]',
].join(', ')
const FOREIGN = /logo|二维码|qrcode|qr-code|thumbnail|poster|cover|封面/i
const FOREIGN_PLACE = ['logo', 'qrcode', 'qr-code', 'cover', 'thumbnail'].map(name => `[class*=${name}]`).join(', ')
const AVATAR_PATH = /\/(aweme-avatar|tos[^/]*avt)[/-]/i

/** The one picture beside the name that is an avatar by its place, its name or its address. */
function avatarOf(names: HTMLElement[]): string | undefined {
  const regions = new Set(names.map(regionOf))
  const [region] = regions
  if (!region || regions.size > 1) return
  const pictures = all(`img, [style], div, span, ${AVATAR}`, region).filter(seen)
  const addresses = new Set(pictures.flatMap(picture => avatarAddress(picture) ?? []))
  return addresses.size === 1 ? [...addresses][0] : undefined
}

function regionOf(name: HTMLElement): Element | undefined {
  const region = name.closest(REGION)
  if (!region) return
  let inner = region
  for (let level = 0; level < 2 && inner.parentElement; level++) {
    const children = [...inner.parentElement.children]
    if (children.some(child => child !== inner && child.matches(AVATAR))) return inner.parentElement
    inner = inner.parentElement
  }
  return region
}

function avatarAddress(picture: HTMLElement): string | undefined {
  const words = ['class', 'alt', 'aria-label', 'data-e2e', 'data-testid']
    .map(name => picture.getAttribute(name))
    .join(' ')
  if (FOREIGN.test(words) || picture.closest(FOREIGN_PLACE)) return
  const background = () => picture.style.backgroundImage || getComputedStyle(picture).backgroundImage
  const image = picture instanceof HTMLImageElement ? picture.currentSrc || picture.src : ''
  const address = image || /^url\(["']?(.*?)["']?\)/.exec(background())?.[1]
  if (!address || !URL.canParse(address, location.href)) return
  const { protocol, pathname, href } = new URL(address, location.href)
  const isAvatar = /avatar|头像/i.test(words) || !!picture.closest(AVATAR) || AVATAR_PATH.test(pathname)
  return isAvatar && protocol === 'https:' ? href : undefined
}
