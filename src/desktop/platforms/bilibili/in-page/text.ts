import { marked } from '../../engine/in-page/marks.ts'
import { seen } from '../../engine/in-page/reading.ts'

// Where somebody types a post.

export type PostField = 'title' | 'description' | 'tags' | 'source'

function fieldOf(name: PostField): HTMLElement {
  const field = marked('data-kesto-bili', name)
  if (!field) throw new Error('B站输入控件未能唯一识别')
  return field
}

/** Selects all that stands in a field. */
export function selectField(name: PostField): void {
  const field = fieldOf(name)
  field.focus()
  if (field instanceof HTMLInputElement) field.select()
  else getSelection()!.selectAllChildren(field)
}

/** The page takes over what was typed once its field is left. */
export function leaveField(name: PostField): void {
  const field = fieldOf(name)
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
  field.blur()
}

/** Takes the first tag away; false when there is none that can be. */
export function removeTag(): boolean {
  const [tag] = seen('#tag-container .tag-pre-wrp .label-item-v2-container:not(.label-item-v2-container-disabled)')
  tag?.click()
  return !!tag
}
