import { all, only, textOf } from '../../engine/in-page/elements.ts'
import { seen } from '../../engine/in-page/reading.ts'

// What 快手 lays over its upload page: a guide for newcomers, and a question about how they like the site. Nothing else is
// ever put away by itself, least of all what asks for a decision.

interface Card {
  name: 'survey' | 'guide'
  close: HTMLElement[]
}

const bare = (element: HTMLElement) => textOf(element).replace(/[\s\u200b-\u200d\ufeff]/g, '')

const GUIDES = [
  '便捷填写作品关键信息',
  '支持多场景预览封面和视频效果',
  '提供作品优化建议与专属创作权益',
  '支持作品权限与发布时间设置',
]

function findGuide(): Card | undefined {
  const guide = seen('[role=tooltip], [class*=tooltip_]').find(tip => GUIDES.some(text => bare(tip).includes(text)))
  return guide && { name: 'guide', close: seen('[aria-label=Skip], [data-action=skip]', guide) }
}

const QUESTION = /^[你您]对PC版创作者服务平台是否满意[?？]$/i
const RATINGS = ['非常不满意', '不满意', '一般', '满意', '非常满意']
const WORK = 'input[type=file], input[type=password], textarea, [contenteditable=true], form'
const DECISIONS = /安全验证|验证码|滑块|确认发布|发布作品|保存草稿|替换视频|上传视频|封面编辑|立即体验/

/** The page, and what it shows in frames of its own. */
function documents(): Document[] {
  const frames = seen('iframe').flatMap(frame => (frame as HTMLIFrameElement).contentDocument ?? [])
  return [document, ...frames]
}

function findSurvey(): Card | undefined {
  for (const { body } of documents()) {
    const question = seen('h1, h2, h3, h4, p, span, div', body).find(element => QUESTION.test(bare(element)))
    let card = question?.parentElement
    while (card && card !== body && !RATINGS.every(rating => bare(card!).includes(rating))) card = card.parentElement
    const isSmall = card && card.offsetWidth <= 760 && card.offsetHeight <= 560
    if (!isSmall || card === body || card!.querySelector(WORK) || DECISIONS.test(bare(card!))) continue
    return { name: 'survey', close: closers(card!) }
  }
}

const CONTROLS = 'button, [role=button], [aria-label], [title], [class*=close i]'
const CLOSES = /^(关闭(调查|问卷|满意度调查)?|close|[×✕x])$/i
const CLOSE_CLASS = /(^|[\s_-])close(icon|button|btn)?($|[\s_-])/i

/** What closes a card, without answering it. */
function closers(card: HTMLElement): HTMLElement[] {
  const controls = all(CONTROLS, card).filter(control => {
    const label = control.getAttribute('aria-label') ?? control.title ?? ''
    const words = [label, bare(control)]
    return words.some(word => CLOSES.test(word)) || CLOSE_CLASS.test(control.getAttribute('class') ?? '')
  })
  return controls.filter(control => !controls.some(other => other !== control && other.contains(control)))
}

const find = () => findGuide() ?? findSurvey()

export const cardName = (): Card['name'] | '' => find()?.name ?? ''

/** Does nothing when the card could be closed in more than one way, or in none. */
export const closeCard = (): void => only(find()?.close ?? [])?.click()
