import { innermost, only, plain, setValue, textOf, visible } from '../../engine/in-page/elements.ts'
import { descriptionFields, titleFields, topicsIn } from './fields.ts'

// Title, description and topics. The editor takes only what is really typed, so these scripts prepare and choose.

export function setPageTitle(title: string): void {
  const field = only(titleFields())
  if (!field || !setValue(field, title)) throw new Error('标题输入框未就绪')
}

export function focusPageDescription(): void {
  const editor = only(descriptionFields())
  if (!editor) throw new Error('抖音简介编辑器尚未就绪')
  editor.focus()
}

export type TopicChoice = 'unready' | 'exists' | 'selected' | 'ambiguous' | 'none'

const ROWS = ['suggestion-item', 'topic-item', 'topicItem', 'mention-item', 'mentionItem'].map(
  name => `[class*="${name}"]`,
)
const ROW = ['[role=option]', ...ROWS].join(', ')

/** Confirms the topic that was just typed from what the platform offers for it. */
export function choosePageTopic(topic: string): TopicChoice {
  const editor = only(descriptionFields())
  if (!editor) return 'unready'
  if (topicsIn(editor).includes(topic)) return 'exists'
  const rows = visible(`${ROW}, [class*=topic], [class*=hashtag]`)
    .filter(row => !editor.contains(row) && [topic, `#${topic}`].includes(firstLine(row)))
    .map(row => row.closest<HTMLElement>(ROW) ?? row)
  const offered = innermost([...new Set(rows)])
  only(offered)?.click()
  return offered.length > 1 ? 'ambiguous' : offered.length ? 'selected' : 'none'
}

const firstLine = (row: HTMLElement) => plain(textOf(row)).split('\n', 1)[0]!.trim()
