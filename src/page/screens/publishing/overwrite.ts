import { kestoConfirm } from '../../kit/confirm.ts'
import { formOf, type WorkForm } from './drafts.ts'

/** Is there anything in it that a person wrote? A title alone that nobody has touched came with the work. */
export function isWritten({ draft }: WorkForm): boolean {
  const { title, shortTitle = '', description, tags, fieldOrigins = {} } = draft
  const titles = { title, shortTitle }
  // Also when it is for one platform alone.
  if (Object.entries(fieldOrigins).some(([field, by]) => by === 'manual' && !(field in titles))) return true
  if (!shortTitle && !description && !tags.length && !fieldOrigins.title) return false
  return Object.entries(titles).some(([field, text]) => text.trim() && fieldOrigins[field] !== 'ai')
}

/** Asks before a model replaces what the user has written. */
export async function confirmOverwrite(workIds: string[], fee: string): Promise<boolean> {
  const written = workIds.map(formOf).filter(isWritten)
  if (!written.length) return true
  const { response } = await kestoConfirm({
    title: '重新生成文案',
    message: `将覆盖 ${written.length} 个作品中已有的主标题、备用短标题及五个平台文案。定时时间、发布配置和生成期间的新修改会保留。本次${fee}。`,
    detail: '作品已有的描述和话题也会被替换。',
    buttons: ['取消', '重新生成'],
  })
  return response === 1
}
