import { isPlain } from './titles.ts'

// One copy for all platforms, as the model writes it: short and plain enough that every platform takes it unchanged.

export interface SharedCopy {
  title?: string
  shortTitle?: string
  description?: string
  tags?: string[]
}

export type CopyField = keyof SharedCopy
export type CopyFieldErrors = Partial<Record<CopyField, string>>

export const sharedCopyLimits = { title: 20, shortTitle: 16, tags: 4, tagLength: 20, combined: 500 }

/** Emoji, what changes how signs look or run, control characters, and the signs of a markup. */
const DECORATION =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  // biome-ignore lint/suspicious/noMisleadingCharacterClass: each is looked for by itself
  /[\p{Extended_Pictographic}\p{Regional_Indicator}\p{Emoji_Modifier}\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff\ufe0e\ufe0f\u20e3\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f<>*`]|!\[[^\]]*\]\(/u

/** What is wrong with each field; an empty record when the copy can go everywhere. */
export function sharedCopyFields({ title = '', shortTitle = '', description, tags }: SharedCopy): CopyFieldErrors {
  const { combined } = sharedCopyLimits
  const errors: CopyFieldErrors = {
    title: titleError('主标题', title, sharedCopyLimits.title),
    shortTitle: titleError('备用短标题', shortTitle, sharedCopyLimits.shortTitle),
    description: descriptionError(description),
    tags: areTopics(tags) ? undefined : '请填写 1–4 个不重复的话题，每个最多 20 字，仅支持中文、英文和数字',
  }
  if (description !== undefined && combinedText(title, description, tags).length > combined)
    errors.description = `标题、描述和话题合计最多 ${combined} 字`
  return Object.fromEntries(Object.entries(errors).filter(([, message]) => message))
}

export const sharedCopyIssues = (copy: SharedCopy): string[] => Object.values(sharedCopyFields(copy))

function titleError(name: string, title: string, limit: number): string | undefined {
  if (!title.trim()) return `请填写${name}`
  if (title.length > limit) return `${name}最多 ${limit} 字`
  return isPlain(title) ? undefined : `${name}仅支持中文、英文、数字和空格`
}

function descriptionError(description: string | undefined): string | undefined {
  if (description === undefined) return '请填写有效描述'
  return DECORATION.test(description) ? '描述仅支持纯文本，请移除表情、装饰符号或格式标记' : undefined
}

const areTopics = (tags: string[] = []): boolean =>
  tags.length >= 1 &&
  tags.length <= sharedCopyLimits.tags &&
  new Set(tags).size === tags.length &&
  tags.every(tag => tag.length <= sharedCopyLimits.tagLength && /^[\p{Script=Han}A-Za-z0-9]+$/u.test(tag))

export const topicLine = (tags: string[] = []): string => tags.map(tag => `#${tag}`).join(' ')

/** Title, description and topics as most platforms show them: one text. */
export const combinedText = (title: string, description: string, tags?: string[]): string =>
  [title, description, topicLine(tags)].filter(Boolean).join('\n')
