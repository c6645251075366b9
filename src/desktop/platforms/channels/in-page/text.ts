import { only } from '../../engine/in-page/elements.ts'
import { descriptionFields, titleFields } from './fields.ts'

const fields = { title: titleFields, description: descriptionFields }

/** Puts the caret into a field; what is typed next takes the place of its text. */
export function focusField(name: keyof typeof fields): void {
  const field = only(fields[name]())
  if (!field) throw new Error('视频号文案控件未能唯一识别')
  field.focus()
}
