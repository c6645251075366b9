import type { ModelAnswer, Unread } from '../../shared/model-answer.ts'
import type { Gateway } from './gateway.ts'
import { mode } from './scope.ts'

// The one way to ask the language model, and the one reader of its answers.

const LANGUAGE_MODEL = 'qwen3.8-27b-fp8'
export const VISION_MODEL = 'Qwen3-VL-235B-A22B-Instruct'

export interface ChatMessage {
  role: 'system' | 'user' | 'assistant'
  content: string | ContentPart[]
}

export type ContentPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } }

export interface Question<M extends ChatMessage = ChatMessage> {
  messages: M[]
  model?: string
  temperature: number
  max_tokens: number
}

/** A whole question, as it goes to the model. */
export interface ChatQuestion extends Question {
  model: string
  [option: string]: unknown
}

/** The body of a chat request. Thinking is off, said in the two ways that the services understand. */
export const chatRequest = <M extends ChatMessage>({
  model = LANGUAGE_MODEL,
  messages,
  temperature,
  max_tokens,
}: Question<M>) => ({
  model,
  messages,
  temperature,
  max_tokens,
  chat_template_kwargs: { enable_thinking: false },
  enable_thinking: false,
})

/** A question about pictures, which are given as data addresses. */
export const pictureQuestion = (
  text: string,
  pictures: string[],
  { model, max_tokens }: Pick<ChatQuestion, 'model' | 'max_tokens'>,
): ChatQuestion => {
  const shown = pictures.map(url => ({ type: 'image_url', image_url: { url } }) as const)
  return {
    model,
    messages: [{ role: 'user', content: [{ type: 'text', text }, ...shown] }],
    temperature: 0.1,
    max_tokens,
  }
}

const MOST_HERE = 3 // pictures that the model on this machine sees at once

/** Moments whose pictures stand for a clip: the middles of equal parts. */
export function momentsOf(duration: number, wanted = Math.min(8, Math.max(3, Math.ceil(duration / 5)))): number[] {
  const count = mode() === 'local' ? Math.min(MOST_HERE, wanted) : wanted
  return Array.from({ length: count }, (_, i) => (duration * (i + 0.5)) / count)
}

/** Asks under the charge of the running task. */
export const askLanguageModel = (gateway: Gateway, question: Question): Promise<Unread<ModelAnswer>> =>
  gateway.call('chat', chatRequest(question))

/** The text of an answer that came to its own end, trimmed; nothing when it was cut off or holds none. */
export function answerText(answer: ModelAnswer): string | undefined {
  const choice = answer.choices?.[0]
  const content = choice?.message?.content
  return typeof content === 'string' && choice?.finish_reason !== 'length' ? content.trim() : undefined
}

/** The JSON object that the model answered with. */
export function parseModelJSON<T extends object = Record<string, unknown>>(answer: ModelAnswer): T {
  const text = answerText(answer)
  if (text === undefined) throw new Error('AI制作方案不完整，请重试')
  const value = parseJSON(text)
  if (!value || typeof value !== 'object' || Array.isArray(value)) throw new Error('AI制作方案格式无效，请重试')
  return value as T
}

/** What a model wrote, without its thoughts and its code fence. */
const bareOf = (text: string): string =>
  text
    .replace(/<think>[\s\S]*?<\/think>/g, '')
    .trim()
    .replace(/^```(json)?\s*/i, '')
    .replace(/\s*```$/, '')

/** The JSON in what a model wrote: bare, behind its thoughts, in a code fence, or with words around it. */
export function parseJSON(text: string): unknown {
  const bare = bareOf(text)
  return parsed(bare) ?? parsed(bare.slice(bare.indexOf('{'), bare.lastIndexOf('}') + 1))
}

/** Is it nothing but data? Words may speak of some: 空对象写作 {}. */
export const isData = (text: string): boolean => typeof parsed(bareOf(text)) === 'object'

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
