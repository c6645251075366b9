import { all, isVisible, only, textOf } from '../../engine/in-page/elements.ts'
import { marked } from '../../engine/in-page/marks.ts'

// Where somebody types a note. The page's editor takes a text only as it is typed, and a topic only from its list.

export type NoteField = 'title' | 'description'

function fieldOf(name: NoteField): HTMLElement {
  const field = marked(`data-kesto-xhs-${name}`)
  if (!field) throw new Error('小红书输入控件已变化')
  field.focus()
  return field
}

/** Selects all that stands in a field. */
export function selectField(name: NoteField): void {
  const field = fieldOf(name)
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) field.select()
  else getSelection()!.selectAllChildren(field)
}

/** Behind everything, so that no topic is continued. */
export function focusEnd(): void {
  const field = fieldOf('description')
  getSelection()!.selectAllChildren(field)
  getSelection()!.collapseToEnd()
}

/** True when the page offers exactly this topic, and has been given it. */
export function chooseTopic(topic: string): boolean {
  const rows = all('#creator-editor-topic-container .item').filter(isVisible)
  const row = only(rows.filter(one => all('.name', one).some(name => textOf(name) === `#${topic}`)))
  row?.click()
  return !!row
}
