import { normalized, textOf, visible } from '../../engine/in-page/elements.ts'
import { formWords, platformWords } from '../../engine/in-page/page-words.ts'
import { accountProbe } from './account.ts'

// What the creator page says without being asked.

const SUCCESS = /^(发布成功|作品发布成功|定时发布成功|作品已定时发布|发布成功，.*)$/s
const FAILURE = /发布失败|上传失败|格式不支持|审核不通过|访问太频繁/

const NOTICES = '[role=alert], [class*=message], [class*=toast]'
const RESULTS = 'h1, h2, h3, [role=heading], [class*=result], [class*=success]'
const BUTTONS = 'button, [role=button]'
const EDITABLE = 'input, textarea, [contenteditable]'

/** What the user writes is no word of the platform. */
const isWritten = (element: HTMLElement) => !!element.closest(EDITABLE) || !!element.querySelector(EDITABLE)

export const showsSuccess = (): boolean =>
  visible(`${BUTTONS}, ${NOTICES}, ${RESULTS}`).some(element => SUCCESS.test(textOf(element)) && !isWritten(element))

export const failureNotice = (): string =>
  visible(NOTICES)
    .map(normalized)
    .find(text => FAILURE.test(text)) ?? ''

/** After a post the page leads on to the list of works, and asks how it went. */
export function showsAftermath(): boolean {
  const { pathname, search } = location
  if (pathname !== '/creator-micro/content/manage' || new URLSearchParams(search).get('enter_from') !== 'publish')
    return false
  if (document.querySelector('.editor-comp-publish')) return false
  const question = '请问你对本次作品发布过程的满意度是？'
  return visible('button, [role=alert], h1, h2, h3, p, span, div').some(
    element => element.textContent?.includes(question) && textOf(element) === question && !isWritten(element),
  )
}

/** `written`: by the user, on the page for one post. The others are full of what people wrote. */
export function verification(written: string[]) {
  const isForm = !location.pathname.startsWith('/creator-micro/content/manage')
  const text = isForm ? formWords([...written, accountProbe().name]) : platformWords({ isOwn: true })
  return {
    verificationRequired: /接收短信验证码|短信已发送至|选择其他验证方式|安全验证|请完成.*验证/s.test(text),
    smsVerificationRequired: /接收短信验证码|短信已发送至|短信验证码/.test(text),
  }
}
