import { only, textOf } from '../../engine/in-page/elements.ts'
import { seen } from '../../engine/in-page/reading.ts'
import { assertVideo, type FileReceipt } from '../../engine/in-page/receipts.ts'

// 小红书's button to publish: a usual one, or an element of its own kind.

const OWN = 'xhs-publish-btn'
const isOn = (element: Element, name: string) => (element.getAttribute(name) ?? 'false') !== 'false'

export function isEnabled(element: HTMLElement): boolean {
  const isOff =
    (element as HTMLButtonElement).disabled === true ||
    element.hasAttribute('disabled') ||
    element.getAttribute('aria-disabled') === 'true' ||
    element.matches('.disabled, .is-disabled')
  const isWaiting = element.matches(OWN) && (isOn(element, 'submit-disabled') || isOn(element, 'submit-loading'))
  return !isOff && !isWaiting
}

export function publishButtons(): HTMLElement[] {
  const usual = seen('button, [role=button]').filter(button => textOf(button) === '发布')
  const own = customElements.get(OWN) ? seen(OWN) : []
  const publishes = (element: HTMLElement) =>
    element.getAttribute('is-publish') !== 'false' && (element.getAttribute('submit-text') ?? '发布') === '发布'
  return [...usual, ...own.filter(publishes)]
}

/** The delivery whose post this document has sent. */
let sentFor = ''

/** The one click that publishes. */
export function clickPublish(video: FileReceipt): void {
  assertVideo(video, '小红书窗口的视频已被替换，未执行发布')
  const button = only(publishButtons())
  if (!button || !isEnabled(button)) throw new Error('发布按钮已变化')
  sentFor = video.id
  if (button.matches(OWN)) button.dispatchEvent(new Event('publish', { bubbles: true, composed: true }))
  else button.click()
}

const SUCCESS = ['发布成功', '笔记发布成功，但合作订单绑定失败，请重新发布笔记并绑定']

/** The page leads there only after a post, so that it is about the one that was sent from here. */
export function publishedId(): string {
  const title = only(seen('.success-page .success-title'))
  const isThere = /^\/publish\/success\/?$/.test(location.pathname) && !!title && SUCCESS.includes(textOf(title))
  return isThere ? sentFor : ''
}
