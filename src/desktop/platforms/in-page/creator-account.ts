import { type AccountProbeState, nobody } from './account-state.ts'
import { all, only, textOf } from './elements.ts'
import { isAt, named, platforms } from './platforms.ts'
import { type Component, componentOf, distinct, isName, issueIn, seen, shortPage, sourceOf, texts } from './reading.ts'

// Who is logged in on the creators' pages of 视频号 and 小红书.

const { channels, xiaohongshu } = platforms
const NOTICES = '[role=alert], [role=dialog], [class*=toast], [class*=message], [class*=error]'
const LIMITED = /(访问|操作|请求).*频繁/
const OFFLINE = /网络错误|网络异常|无法连接|加载失败/
const SCAN_FAILED = /扫码失败|登录失败|二维码.*失效|二维码.*过期/
const VERIFICATION = /接收短信验证码|短信已发送至|请完成安全验证|滑块验证|拖动.*拼图/
const NO_NAME = /登录后同步名称|选择视频号|退出登录|\n/

/** Where each of them shows an account: blocks with a name and a picture in them. */
const pages = {
  channels: {
    host: channels.hosts.creator,
    login: /login\.html|\/platform\/login/,
    names: [
      `${named(channels.markup.sideAccount)} ${named(channels.markup.sideName)}`,
      `${named(channels.markup.card)} ${named(channels.markup.nickname)}`,
    ],
    block: `${named(channels.markup.sideAccount)}, ${named(channels.markup.card)}`,
    avatar: `img${named(channels.markup.avatar)}`,
  },
  xiaohongshu: {
    host: xiaohongshu.hosts.creator,
    login: /^\/login\/?$/,
    names: [`header ${named(xiaohongshu.markup.userInfo)} ${named(xiaohongshu.markup.nameBox)}`],
    block: named(xiaohongshu.markup.userInfo),
    avatar: `img${named(xiaohongshu.markup.avatar)}`,
  },
}

export function creatorAccountProbe(platform: keyof typeof pages): AccountProbeState {
  const page = pages[platform]
  if (!page || !isAt(page.host)) return nobody()
  const notices = texts(seen(NOTICES)).join('\n')
  const scanFailed = SCAN_FAILED.test(notices) || SCAN_FAILED.test(shortPage(800))
  const issue = issueIn(notices, LIMITED, OFFLINE) ?? (scanFailed ? 'scan_failed' : undefined)
  const verificationRequired = VERIFICATION.test(textOf(document.body)) || undefined
  const chooser = platform === 'channels' && seen(named(channels.markup.chooser)).length > 0
  const atLogin = page.login.test(location.pathname)
  const stage = platform === 'channels' && atLogin && !verificationRequired && !issue ? loginStage() : undefined
  const loginComplete = stage === 'completed' || undefined
  const state: AccountProbeState = {
    ...nobody(),
    ...(issue && { issue }),
    ...(verificationRequired && { verificationRequired }),
    ...(chooser && !loginComplete && { chooseAccount: true }),
    ...(loginComplete && { loginComplete }),
    ...(stage && { oauthStage: stage }),
  }
  const hindered = chooser || loginComplete || verificationRequired || issue
  if (atLogin || hindered) return { ...state, loggedOut: atLogin && !hindered }

  const shown = page.names.flatMap(selector => seen(selector))
  const name = only(distinct(texts(shown)).filter(text => isName(text) && !NO_NAME.test(text)))
  if (!name) return { ...state, profilePending: true }
  const blocks = distinct(shown.map(element => element.closest<HTMLElement>(page.block) ?? undefined))
  const avatarUrl = only(distinct(blocks.flatMap(block => seen(page.avatar, block).map(sourceOf))))
  return { ...state, loggedIn: true, name, ...(avatarUrl && { avatarUrl }) }
}

/** Flags of the page's login component, and what they mean. */
const STAGES = {
  hasError: 'oauth_error',
  showNoAccount: 'no_account',
  showAllBaned: 'account_unavailable',
  showDisabledTip: 'account_unavailable',
  showFinderList: 'choose_account',
  oauthHandled: 'authorizing',
}
const MOST_COMPONENTS = 80

function loginStage(): string | undefined {
  const stages = loginComponents().map(component => {
    if (component.loginCompleted === true) return 'completed'
    const [, stage] = Object.entries(STAGES).find(([flag]) => component[flag]) ?? []
    return stage ?? 'waiting_confirmation'
  })
  return stages.find(stage => stage === 'completed') ?? stages.at(-1)
}

function loginComponents(): Component[] {
  const found = new Set<Component>()
  const visit = (component: Component | undefined) => {
    if (!component || found.has(component) || found.size === MOST_COMPONENTS) return
    found.add(component)
    component.$children?.forEach(visit)
  }
  for (const wrapper of all(named(channels.markup.qrLogin)))
    for (let element: Element | null = wrapper; element; element = element.parentElement) visit(componentOf(element))
  const isLogin = ({ initOAuthQrcode, handleOAuthMessage }: Component) =>
    typeof initOAuthQrcode === 'function' && typeof handleOAuthMessage === 'function'
  return [...found].filter(isLogin)
}
