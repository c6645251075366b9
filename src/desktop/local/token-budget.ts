import type { ChatMessage, ChatQuestion } from '../models/language-model.ts'
import type { ChargedRecord } from '../models/scope.ts'

// The language model on this machine sees a fixed number of tokens at once: the question, its pictures and the answer.
// Before each call the question is counted, and the answer gets what still fits.

const RESERVE = 256
const PICTURE = 4096 // tokens of one

export interface TokenLimits {
  context: number
  /** What the answer may have at most, and has to have at least. */
  requested: number
  minimum: number
}

export function limits(
  { operation, stage }: Pick<ChargedRecord, 'operation'> & { stage?: string },
  question: Pick<ChatQuestion, 'max_tokens'>,
  context: number,
): TokenLimits {
  const isRender = operation === 'render'
  const cap = isRender ? 4096 : 2048
  const least = isRender ? (stage?.includes('artwork') ? 1024 : 512) : 128
  const asked = Number.isSafeInteger(question.max_tokens) && question.max_tokens > 0 ? question.max_tokens : cap
  return { context, requested: Math.min(cap, asked), minimum: Math.min(asked, least) }
}

const picturesIn = (messages: ChatMessage[]): number =>
  messages.reduce((sum, { content }) => sum + (typeof content === 'string' ? 0 : content.filter(isPicture).length), 0)

const isPicture = ({ type }: { type: string }) => type === 'image_url'

/** As many tokens as a question can have at the very most, told without asking the model's server. */
export function promptBound({ messages }: Pick<ChatQuestion, 'messages'>): number {
  const bare = messages.map(({ role, content }) => ({
    role,
    content: typeof content === 'string' ? content : content.map(part => (isPicture(part) ? '<image>' : part)),
  }))
  return Buffer.byteLength(JSON.stringify(bare)) + 32 * messages.length + 64 + PICTURE * picturesIn(messages)
}

/** Asks the model's server: "/apply-template" writes the question as the model reads it, "/tokenize" counts that. */
export type AskServer = <T>(path: string, body: object) => Promise<T>

export async function countTokens(ask: AskServer, question: ChatQuestion): Promise<number> {
  const { messages, chat_template_kwargs = {} } = question
  const { prompt } = await ask<{ prompt: string }>('/apply-template', {
    messages,
    chat_template_kwargs,
    add_generation_prompt: true,
  })
  const { tokens } = await ask<{ tokens: number[] }>('/tokenize', { content: prompt, add_special: false })
  return tokens.length + PICTURE * picturesIn(messages)
}

/** The tokens that the answer may have; refused when too few are left for one. */
export function answerTokens({ context, requested, minimum }: TokenLimits, prompt: number): number {
  const room = Math.min(requested, context - prompt - RESERVE)
  if (room >= minimum) return room
  const message = '本段内容超出本地模型上下文，请减少素材或拆成更小的场景'
  throw Object.assign(new Error(message), { code: 'LOCAL_CONTEXT_BUDGET' })
}
