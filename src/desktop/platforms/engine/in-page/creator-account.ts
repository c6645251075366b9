/*
 * Tells from what the page shows who is logged in on a creator site, or why that can't be said
 * yet. Notices, verification prompts, the account chooser and the login stage are read first; a
 * hindrance among them, or the login path itself, ends the look with nobody logged in. Only then
 * are names and pictures gathered.
 */
import { type AccountProbeState, nobody } from './account-state.ts'
import { only } from './elements.ts'
import { platformWords } from './page-words.ts'
import { isAt } from './platforms.ts'
import { distinct, isName, issueIn, personName, seen, shortPage, sourceOf, texts } from './reading.ts'

// Who is logged in on a page for creators that shows each account as a block with a name and a picture in it.

const NOTICES = '[role=alert], [role=dialog], [class*=toast], [class*=message], [class*=error]'
const LIMITED = /(访问|操作|请求).*频繁/
const OFFLINE = /网络错误|网络异常|无法连接|加载失败/
const SCAN_FAILED = /扫码失败|登录失败|二维码.*失效|二维码.*过期/
const VERIFICATION = /接收短信验证码|短信已发送至|请完成安全验证|滑块验证|拖动.*拼图/
/**
 * Texts that may stand where a name is expected without being one; the line break rules out text
 * that runs over several lines.
 */
const NO_NAME = /登录后同步名称|选择视频号|退出登录|\n/

export interface CreatorPage {
  host: string
  login: RegExp
  names: string[]
  block: string
  avatar: string
  /** How far a login has come, on the page for it. */
  loginStage?(): string | undefined
  /** The person still has to say which of their accounts it is. */
  choosesAccount?(): boolean
}

export function creatorAccount(page: CreatorPage): AccountProbeState {
  if (!isAt(page.host)) return nobody()
  const notices = texts(seen(NOTICES)).join('\n')
  const scanFailed = SCAN_FAILED.test(notices) || SCAN_FAILED.test(shortPage(800))
  // What the notices say of limits or the network goes before a failed scan, which is looked for
  // in the page's text as well.
  const issue = issueIn(notices, LIMITED, OFFLINE) ?? (scanFailed ? 'scan_failed' : undefined)
  const isOwn = page.names.some(selector => seen(selector).length > 0)
  const verificationRequired = VERIFICATION.test(platformWords({ isOwn })) || undefined
  const chooser = page.choosesAccount?.() === true
  const atLogin = page.login.test(location.pathname)
  const stage = atLogin && !verificationRequired && !issue ? page.loginStage?.() : undefined
  const loginComplete = stage === 'completed' || undefined
  const state: AccountProbeState = {
    ...nobody(),
    ...(issue && { issue }),
    ...(verificationRequired && { verificationRequired }),
    ...(chooser && !loginComplete && { chooseAccount: true }),
    ...(loginComplete && { loginComplete }),
    ...(stage && { oauthStage: stage }),
  }
  // On the login path with nothing in the way, loggedOut is true. With an issue such as
  // rate_limited both flags stay false, so a hindrance isn't taken for a logout.
  const hindered = chooser || loginComplete || verificationRequired || issue
  if (atLogin || hindered) return { ...state, loggedOut: atLogin && !hindered }

  const shown = page.names.flatMap(selector => seen(selector))
  // The same name shown twice counts once, but two different names leave none, and the account
  // stays profilePending instead of being guessed.
  const name = only(distinct(texts(shown).map(personName)).filter(text => isName(text) && !NO_NAME.test(text)))
  if (!name) return { ...state, profilePending: true }
  const blocks = distinct(shown.map(element => element.closest<HTMLElement>(page.block) ?? undefined))
  // If several different pictures turn up, avatarUrl is left out and the login still counts.
  const avatarUrl = only(distinct(blocks.flatMap(block => seen(page.avatar, block).map(sourceOf))))
  return { ...state, loggedIn: true, name, ...(avatarUrl && { avatarUrl }) }
}
