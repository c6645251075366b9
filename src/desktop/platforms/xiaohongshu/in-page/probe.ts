/*
 * Reads the upload page in one go and answers its state: the form's words and topics, upload
 * progress, visibility, login, verification, errors, the publish button and the cover. Title,
 * video and body fields are marked on the way, so that later steps can select them by attribute.
 * The body's mark also feeds back into the next look. Counts are reported beside the values,
 * because a field or button is trusted only if there is exactly one.
 */
import { all, only, textOf } from '../../engine/in-page/elements.ts'
import { mark } from '../../engine/in-page/marks.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { pageWords } from '../../engine/in-page/page-words.ts'
import { named } from '../../engine/in-page/platforms.ts'
import { seen, texts } from '../../engine/in-page/reading.ts'
import type { NotePageState } from '../page-state.ts'
import { findCover } from './cover.ts'
import { markup } from './markup.ts'
import { isEnabled, publishButtons, publishedId } from './publish.ts'

// Looks at 小红书's upload page, and marks every control that can be told from all others.

const page = globalThis as PageObject
const BUSY = /上传中|正在上传|转码中|处理中/
const VERIFICATION = /短信验证码|请完成安全验证|滑块验证|拖动.*拼图/
const FAILURE = /发布失败|上传失败|文件不支持|格式不支持|访问.*频繁/

const HINTS = ['placeholder', 'data-placeholder', 'aria-label']
/**
 * The hint may stand on the field or on an element inside it, so both are gathered into one
 * string.
 */
function hintOf(field: HTMLElement): string {
  const own = HINTS.map(name => field.getAttribute(name))
  return [...own, ...all('[data-placeholder]', field).map(({ dataset }) => dataset.placeholder)].join(' ')
}

/**
 * Set by pageProbe while the field still shows its hint, and the way bodyFields knows it again
 * after text has replaced the hint.
 */
const BODY = 'data-kesto-xhs-description'
const titleFields = () => seen('input').filter(field => hintOf(field).includes('填写标题')) as HTMLInputElement[]
/** Its hint is gone once something stands in it. */
const bodyFields = () =>
  seen('textarea, [contenteditable=true]').filter(
    field => hintOf(field).includes('输入正文描述') || field.hasAttribute(BODY),
  )

export const videoInputs = () =>
  (all('input[type=file]') as HTMLInputElement[]).filter(({ accept }) => /video|mp4|mov/i.test(accept))

function topicsIn(body?: HTMLElement): string[] {
  const topics = body ? all('a.tiptap-topic[data-topic]', body) : []
  // A topic with broken JSON or without a name is left out and doesn't spoil the others.
  return topics.flatMap(({ dataset }) => {
    try {
      return JSON.parse(dataset.topic!).name || []
    } catch {
      return []
    }
  })
}

function visibilityIn(words: string): NotePageState['visibility'] {
  // The bare 仅自己 has to be followed by a space or the end, so a phrase like "仅自己和互关好友" isn't read
  // as private but goes on to friends.
  if (/仅自己可见|仅自己(\s|$)/.test(words)) return 'private'
  if (words.includes('互关好友')) return 'friends'
  return words.includes('公开可见') ? 'public' : ''
}

/** The page shows it beside its own words. */
const fileName = (): string => page.publish?.getDraftState?.().videoFile.value?.name ?? ''

export function pageProbe(): NotePageState {
  const [titles, bodies, inputs, buttons] = [titleFields(), bodyFields(), videoInputs(), publishButtons()]
  mark('data-kesto-xhs-title', titles)
  mark('data-kesto-xhs-video', inputs)
  const body = mark(BODY, bodies)
  const title = titles[0]?.value ?? ''
  const description = body instanceof HTMLTextAreaElement ? body.value : body ? textOf(body) : ''
  const accountName = only(texts(seen(`#header-area ${named(markup.userInfo)} ${named(markup.nameBox)}`))) ?? ''
  // These are words of the user, told apart from the page's own: a title with 转码中 in it would
  // otherwise look like a running upload.
  const words = pageWords([title, description, accountName, fileName()])
  // Failures are sought in alerts alone, not in the words of the whole page.
  const alerts = texts(seen('[role=alert], [class*=toast], [class*=error]')).join('\n')
  const isForm = titles.length === 1 && bodies.length === 1
  const uploading = BUSY.test(words)
  // With no button or several there is none to judge, and publishReady is false.
  const button = only(buttons)
  return {
    accountName,
    title,
    description,
    topics: topicsIn(body),
    titleCount: titles.length,
    descriptionCount: bodies.length,
    fileCount: inputs.length,
    uploadReady: isForm && words.includes('检测为高清视频') && !uploading,
    uploading,
    visibility: visibilityIn(words),
    successFor: publishedId(),
    publishButtonCount: buttons.length,
    publishReady: !!button && isEnabled(button),
    login: /^\/login(\/|$)/.test(location.pathname),
    verificationRequired: VERIFICATION.test(words),
    smsVerificationRequired: words.includes('短信验证码'),
    remoteError: FAILURE.test(alerts) ? alerts.slice(0, 150) : '',
    cover: findCover(),
  }
}
