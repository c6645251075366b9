import { jsonReply, type ModelFamily } from '../family.ts'
import { meets } from '../faults.ts'
import { artworkQuestion, artworkRepairQuestion, sceneArtworkQuestion } from './artwork.ts'
import { materialQuestion, presenterQuestion, workQuestion } from './pictures.ts'
import { publishCopyQuestion } from './publish-copy.ts'
import { scriptQuestion } from './script.ts'
import { speechPlanQuestion } from './speech-plan.ts'
import { storyboardQuestion } from './storyboard.ts'

/** What a chat request asks: its messages, and the last user message as JSON where it is one. */
export interface ChatQuestion {
  asked: Record<string, unknown>
  system: string
  /** Text of the whole last user message. */
  text: string
  /** Pictures that came with it, as data addresses. */
  images: string[]
  maxTokens: number
}

/** One kind of question, known by the keys of the user's JSON or by the text around it. */
export interface QuestionKind {
  recognises(question: ChatQuestion): boolean
  /** A text, or a record that the model would write as JSON. */
  answer(question: ChatQuestion): string | object | Promise<string | object>
}

const kinds: QuestionKind[] = [
  artworkQuestion,
  sceneArtworkQuestion,
  artworkRepairQuestion,
  scriptQuestion,
  storyboardQuestion,
  materialQuestion,
  presenterQuestion,
  speechPlanQuestion,
  publishCopyQuestion,
  workQuestion,
]

type Content = string | { type: string; text?: string; image_url?: { url: string } }[]

interface ChatRequest {
  model: string
  messages: { role: string; content: Content }[]
  max_tokens?: number
}

const textOf = (content: Content = '') =>
  typeof content === 'string' ? content : content.map(part => part.text ?? '').join('\n')

function read({ messages, max_tokens }: ChatRequest): ChatQuestion {
  const last = messages.findLast(message => message.role === 'user')?.content
  const text = textOf(last)
  const images = typeof last === 'object' ? last.flatMap(part => part.image_url?.url ?? []) : []
  const system = textOf(messages.find(message => message.role === 'system')?.content)
  return { asked: parsed(text), system, text, images, maxTokens: max_tokens ?? 2048 }
}

function parsed(text: string): Record<string, unknown> {
  try {
    return JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)) ?? {}
  } catch {
    return {}
  }
}

/** An answer as models write them when nobody holds them to the form. */
function written(answer: string): { content: string; finish_reason: 'stop' | 'length' } {
  if (meets('cutShort')) return { content: answer.slice(0, answer.length / 2), finish_reason: 'length' }
  if (meets('prose')) return { content: '好的，这条作品很适合发布，祝你大卖！', finish_reason: 'stop' }
  if (meets('apology')) return { content: '{"error":"抱歉，我无法处理这个请求"}', finish_reason: 'stop' }
  if (meets('silent')) return { content: '', finish_reason: 'stop' }
  const fenced = meets('fenced') ? `\`\`\`json\n${answer}\n\`\`\`` : answer
  const thoughts = meets('thinking') ? '<think>\n先想一个标题：{"title":"还没想好"}……\n</think>\n' : ''
  return { content: thoughts + fenced, finish_reason: 'stop' }
}

export const languageModel: ModelFamily = {
  matches: path => path === '/v1/chat/completions',
  async answer({ body }) {
    const request: ChatRequest = JSON.parse(body.toString())
    const question = read(request)
    const kind = kinds.find(({ recognises }) => recognises(question))
    if (!kind) return jsonReply({ message: '演示语言模型不认识这个问题' }, 422)
    const answer = await kind.answer(question)
    const { content, finish_reason } = written(typeof answer === 'string' ? answer : JSON.stringify(answer))
    const tokens = { prompt_tokens: Math.ceil(body.length / 3), completion_tokens: content.length }
    return jsonReply({
      model: request.model,
      choices: [{ index: 0, message: { role: 'assistant', content }, finish_reason }],
      usage: { ...tokens, total_tokens: tokens.prompt_tokens + tokens.completion_tokens },
    })
  },
}
