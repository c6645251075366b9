import type { ChatMessage } from '../../models/language-model.ts'
import { readAnswer, UnusableAnswer } from '../../models/proof.ts'
import type { CopySuggestion, GenerationRequest, PublicationContext } from '../records/generation-request.ts'
import { firstFormCopy } from './first-form.ts'
import { normalizePublishCopy } from './normalise.ts'
import { publishPrompt } from './prompts.ts'

/** A question with the key under which it is paid: asked again, it brings the same answer. */
export interface PaidQuestion {
  key: string
  projectId: string
  mode: GenerationRequest['mode']
}

export type TextQuestion = PaidQuestion & { messages: ChatMessage[] }

/** Has the words of a work written, in the form that its request was made with. */
export async function generatePublishDraft(
  context: PublicationContext,
  ask: (messages: ChatMessage[]) => Promise<unknown>,
): Promise<CopySuggestion> {
  const messages: ChatMessage[] = [
    { role: 'system', content: publishPrompt(context) },
    { role: 'user', content: JSON.stringify(context) },
  ]
  if (!context.contentOnly) return readAnswer(await ask(messages), answer => firstFormCopy(answer, context))
  try {
    const copy = normalizePublishCopy(await ask(messages), context)
    if (!copy.title && !copy.description && !copy.tags.length)
      throw new UnusableAnswer('AI 没有写出发布信息，请重新生成')
    return copy
  } catch (error) {
    if (context.sharedCopySchemaVersion === 1 || NEEDS_USER.test((error as Error).message)) throw error
    const generationNotice = '模型暂不可用，已根据现有视频资料整理内容；未自动重试调用'
    return { ...normalizePublishCopy(undefined, context), generationNotice }
  }
}

const NEEDS_USER = /401|403|账号|登录|余额|积分|权限/
