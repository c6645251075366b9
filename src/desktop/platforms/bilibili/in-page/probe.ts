import { only, plain, textOf } from '../../engine/in-page/elements.ts'
import { clearMarks, mark } from '../../engine/in-page/marks.ts'
import { formWords } from '../../engine/in-page/page-words.ts'
import { isAt, platforms } from '../../engine/in-page/platforms.ts'
import { seen, texts } from '../../engine/in-page/reading.ts'
import type { ArchivePageState } from '../page-state.ts'
import { accountProbe } from './account.ts'
import { findCover } from './cover.ts'
import { formRoot, isOff, publishButtons, videoInputs } from './fields.ts'
import { publishedId } from './publish.ts'
import { findSettings } from './settings.ts'

// Looks at 哔哩哔哩's upload page, and marks every control that can be told from all others.

const NAME = 'data-kesto-bili'
const { hosts } = platforms.bilibili
const CHECKS = '[role=dialog], .bcc-dialog, .geetest_panel, .geetest_window, .captcha-img-dialog'
const VERIFICATION =
  /请输入(短信)?验证码|接收短信验证码|请完成安全验证|验证身份|为了您的?账号安全|滑动.*验证|拖动.*(拼图|滑块)|点击.*完成验证/s
const ALERTS = '[role=alert], .bcc-message, .bcc-toast, .toast-container, .message-box'
const FAILURE = /上传失败|投稿失败|投递失败|网络异常|网络错误|不能为空|请添加创作声明|访问.*频繁|超过.*限制/

/** The editor for the cover is no question, but a check or a notice over the form is. */
const isCoverEditor = (dialog: HTMLElement) =>
  !!dialog.closest('.cover-editor') || !!dialog.querySelector('.cover-editor-content')

const textIn = (fields: HTMLElement[]) => (fields[0] as HTMLInputElement | undefined)?.value ?? ''

export function pageProbe(): ArchivePageState {
  clearMarks([NAME])
  const root = formRoot()
  const dialogs = seen(CHECKS).filter(dialog => !isCoverEditor(dialog))
  const tags = texts(seen('#tag-container .tag-pre-wrp .label-item-v2-content'))
  // Words of the page may stand far apart; a check says what it wants in one line.
  const inPage = root ? formWords([...tags, accountProbe().name]).split('\n') : []
  const said = [...texts(dialogs), ...inPage.filter(line => VERIFICATION.test(line))].join('\n')
  const atRisk = isAt(hosts.passport) && location.pathname.startsWith('/risk/')
  const verificationRequired = atRisk || VERIFICATION.test(said)
  const atLogin = isAt(hosts.passport) && /^\/login\/?$/.test(location.pathname)
  const login = !verificationRequired && (atLogin || seen('#passport-app .login__main, .login_wp').length > 0)

  const titles = seen('.video-title .video-title-content input.input-val')
  const descriptions = seen('.desc-container [contenteditable=true]')
  const tagInputs = seen('#tag-container input.input-val')
  const files = videoInputs()
  mark(NAME, titles, 'title')
  mark(NAME, descriptions, 'description')
  mark(NAME, tagInputs, 'tags')
  mark(NAME, files, 'video')
  const buttons = publishButtons()
  const button = mark(NAME, buttons, 'publish')

  const row = only(seen('.file-item'))
  const states = row ? texts(seen('.file-item-content-status-text span.success', row)) : []
  const uploadReady = states.join() === '上传完成'
  const failures = texts([...seen(ALERTS), ...seen('.file-item-content-status-text-fail')])
  const remoteError = failures.find(text => FAILURE.test(text)) ?? ''
  const cover = findCover()
  const isFree = !!root && uploadReady && !cover.editor && !dialogs.length && !login && !verificationRequired
  return {
    titleCount: titles.length,
    title: textIn(titles),
    descriptionCount: descriptions.length,
    description: descriptions.length === 1 ? plain(textOf(descriptions[0]!)) : '',
    tags,
    tagInputCount: tagInputs.length,
    tagInput: textIn(tagInputs),
    fileCount: files.length,
    uploadReady,
    uploading: !!row && !uploadReady && !remoteError,
    login,
    verificationRequired,
    smsVerificationRequired: /短信/.test(said),
    remoteError,
    blockingDialog: dialogs.length > 0,
    publishButtonCount: buttons.length,
    publishReady: isFree && files.length === 1 && !!button && !isOff(button),
    successFor: publishedId(),
    cover,
    settings: findSettings(),
  }
}
