import { isDisabled, normalized, only, textOf } from '../../engine/in-page/elements.ts'
import { clearMarks, mark } from '../../engine/in-page/marks.ts'
import { formWords, platformWords } from '../../engine/in-page/page-words.ts'
import { seen, texts } from '../../engine/in-page/reading.ts'
import type { KuaishouPageState } from '../page-state.ts'
import { headerBlocks, namesIn } from './account.ts'
import { cardName } from './cards.ts'
import { findCover, findCoverDialog } from './covers.ts'
import { editors, fileInputs, formRoot, loadFailed, publishButtons, saying, VIDEO } from './form.ts'
import { notices, publishedId } from './publish.ts'
import { findSettings } from './settings.ts'

const cover = ['picker', 'input', 'confirm', 'upload-tab'].map(name => `data-kesto-ks-cover-${name}`)
const MARKS = [...['description', 'video', 'setting'].map(name => `data-kesto-ks-${name}`), ...cover]

const FAILURE =
  /发布失败|上传失败|合成失败|格式不支持|审核不通过|访问太频繁|操作太频繁|作品描述超过上限|需完成声明|请选择作者声明/
const CHECK = /接收短信验证码|短信已发送至|安全验证|滑块验证|拖动滑块|选择其他验证方式|拖动.*完成拼图/
const SMS = /接收短信验证码|短信已发送至/
const LOGINS = ['登录', '立即登录', '扫码登录', '二维码登录', '登录快手']

/** 重新上传 alone proves nothing: the page offers it for half a video, too. */
function upload(): { complete: boolean; busy: boolean } {
  const preview = formRoot().querySelector<HTMLElement>('#preview-tours') ?? document.createElement('div')
  const states = texts([...seen('[class*=upload-status-text]', formRoot()), ...seen('[class*=phone-label]', preview)])
  const busy = states.some(state => /上传中|正在上传|等待上传|合成中/.test(state))
  const header = only(seen('[class*=preview-header]', preview))
  const tabs = header ? ['预览封面', '预览作品'].map(text => saying('span', [text], header).length) : []
  const again = saying('[class*=preview-btns] [class*=button]', ['重新上传'], preview)
  const isShown = tabs.length === 2 && tabs.every(count => count === 1) && again.length === 1
  const isSaid = states.length === 1 && /^上传(完成|成功)$/.test(states[0]!)
  return { busy, complete: !busy && (isSaid || isShown) }
}

/** Looks at the upload page, and marks every control that can be told from all others. */
export function pageProbe(): KuaishouPageState {
  clearMarks(MARKS)
  const fields = editors()
  const editor = mark('data-kesto-ks-description', fields)
  const videos = fileInputs(VIDEO)
  mark('data-kesto-ks-video', videos)
  const buttons = publishButtons()
  const button = only(buttons)
  const description = editor ? textOf(editor) : ''
  const words = location.pathname.startsWith('/article/publish/')
    ? formWords([description, ...headerBlocks().flatMap(namesIn)])
    : platformWords({ isOwn: true })
  const failures = [...notices(), ...seen('#preview-tours [class*=phone-fail]', formRoot())].map(normalized)
  const { complete, busy } = upload()
  const coverDialog = findCoverDialog()
  return {
    login: !fields.length && saying('a, button, [role=button], .login', LOGINS).length > 0,
    verificationRequired: CHECK.test(words),
    smsVerificationRequired: SMS.test(words),
    remoteError: failures.find(text => FAILURE.test(text)) ?? '',
    descriptionCount: fields.length,
    description,
    fileCount: videos.length,
    publishButtonCount: buttons.length,
    publishReady: !!button && !isDisabled(button) && complete && !coverDialog,
    uploadComplete: complete,
    uploading: busy,
    loadFailed: loadFailed(),
    successFor: publishedId(),
    card: cardName(),
    settings: findSettings(),
    cover: findCover(),
    coverDialog,
  }
}

/** The caption that is typed next takes the place of what stands there. */
export function focusDescription(): void {
  const editor = only(editors())
  if (!editor) throw new Error('快手作品描述输入框未就绪')
  editor.focus()
}
