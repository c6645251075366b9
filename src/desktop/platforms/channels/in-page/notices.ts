import { normalized, plain, textOf } from '../../engine/in-page/elements.ts'
import { formWords, platformWords } from '../../engine/in-page/page-words.ts'
import { accountProbe } from './account.ts'
import { dialogs } from './dialogs.ts'
import { present, shown } from './everywhere.ts'
import { atForm } from './fields.ts'

// What the page says without being asked.

const NOTICES =
  '[role=alert], .weui-desktop-toast, .weui-desktop-tips, .ant-message-notice, .common-toptip .toptip-content > span'
const FAILURE = /发表失败|发布失败|上传失败|访问太频繁|账号被禁言|分辨率低于|文件读取失败|图片读取失败|封面.*失败/

export const failureNotice = (): string =>
  shown(NOTICES)
    .map(normalized)
    .find(text => FAILURE.test(text)) ?? ''

export function verification() {
  const own = atForm()
    ? formWords([accountProbe().name])
    : platformWords({ isOwn: location.pathname.startsWith('/platform/') })
  const words = [own, ...dialogs().map(textOf)].join('\n')
  return {
    verificationRequired: /接收短信验证码|安全验证|扫码验证|拖动.*滑块/.test(words),
    smsVerificationRequired: words.includes('短信验证码'),
  }
}

const RESULTS =
  '[role=alert], .weui-desktop-toast, .weui-desktop-toast__content, .weui-desktop-tips, .ant-message-notice, ' +
  '.common-toptip .toptip-content, .weui-desktop-msg .weui-desktop-msg__title'
const ASIDE = 'a, button, [role=button], svg, .tip-icon, .top-tip-link, .weui-desktop-msg__desc'
/** A work's own title may say anything. */
const WRITTEN = '[contenteditable], textarea, input, .post-desc-box, .post-title, .video-title, .feed-title'

function messageOf(notice: HTMLElement): string {
  const copy = notice.cloneNode(true) as HTMLElement
  for (const element of copy.querySelectorAll(ASIDE)) element.remove()
  return plain(copy.textContent ?? '')
}

/** The same word stands on every row of the list of posts: there it has no such sign. */
const hasDoneSign = (notice: HTMLElement) =>
  notice.matches('.toptip-content') &&
  notice.closest('.common-toptip')!.querySelectorAll('.tip-icon.success.weui-icon-filled-done2').length === 1

/** Notices that a post is there; `hidden` ones may come back. */
export const successNotices = ({ hidden = false } = {}): HTMLElement[] =>
  (hidden ? present : shown)(RESULTS).filter(notice => {
    const message = notice.closest(WRITTEN) ? '' : messageOf(notice)
    return /^(发表成功|发布成功)$/.test(message) || (message === '已发表' && hasDoneSign(notice))
  })
