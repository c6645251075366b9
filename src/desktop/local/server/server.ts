import { createHash, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { availableParallelism } from 'node:os'
import { setTimeout as pause } from 'node:timers/promises'
import { endWithParent } from '../programs.ts'
import { type Answer, type ChatMessage, findCard, loadModel, type Model, type Reading } from './language-engine.ts'

// The language model as a program of its own: it holds the graphics card's memory and can be ended to give it back.
// Its settings come as its first message, which no list of processes shows.

export interface ServerSettings {
  /** Without one it only looks whether it can use the card. */
  model?: string
  /** What turns pictures into something that the model reads. */
  projector?: string
  context: number
  /** The card that it is for; without one the processor does it. */
  card: string | undefined
  port: number
  key: string
}

export type ServerMessage = { ready: true } | { message: string; code?: string }

const PATIENCE = 10_000 // for the port: the server before this one may still be on its way out
const LARGEST = 64 << 20 // bytes of a request with pictures

interface ChatRequest {
  messages: ChatMessage[]
  add_generation_prompt?: boolean
  chat_template_kwargs?: { enable_thinking?: boolean }
  enable_thinking?: boolean
  response_format?: Reading['response_format']
  model?: string
  max_tokens?: number
  temperature?: number
  top_p?: number
  seed?: number
  stop?: string[]
}

/** What of a request decides how its prompt reads; it has to be the same when tokens are counted. */
const reading = ({ chat_template_kwargs: words, enable_thinking, response_format: form }: ChatRequest): Reading => ({
  jinja: true,
  enable_thinking: (words?.enable_thinking ?? enable_thinking) !== false,
  reasoning_format: 'auto',
  // The engine ignores a wish for JSON that doesn't say which.
  response_format: form?.type === 'json_object' ? { schema: { type: 'object' }, ...form } : form,
})

/** The engine wants pictures beside the messages, which only say where they belong. */
function withoutPictures(messages: ChatMessage[]): { messages: ChatMessage[]; pictures: string[] } {
  const pictures: string[] = []
  const plain = messages.map(({ role, content }) => {
    if (typeof content === 'string') return { role, content }
    const parts = content.map(part => {
      if (!part.image_url) return part
      pictures.push(part.image_url.url)
      return { type: 'text', text: '<__media__>' }
    })
    return { role, content: parts }
  })
  return { messages: plain, pictures }
}

const promptOf = (model: Model, request: ChatRequest): string =>
  model.getFormattedChat(withoutPictures(request.messages).messages, undefined, {
    ...reading(request),
    add_generation_prompt: request.add_generation_prompt ?? true,
  }).prompt

const answered = (model: Model, options: object, gone: AbortSignal) =>
  new Promise<Answer>((resolve, reject) => {
    const { requestId } = model.queueCompletion(options, (error, answer) => {
      if (error) reject(error)
      else if (answer.token === undefined) resolve(answer)
    })
    gone.addEventListener('abort', () => {
      model.cancelRequest(requestId)
      reject(gone.reason)
    })
  })

async function complete(model: Model, context: number, request: ChatRequest, gone: AbortSignal) {
  const { messages, pictures } = withoutPictures(request.messages)
  const { tokens } = await model.tokenize(promptOf(model, request), pictures)
  // The engine would never answer.
  if (tokens.length >= context) throw refusal(400, `${tokens.length} tokens don't fit into a context of ${context}`)
  const { max_tokens = context, temperature, top_p, seed, stop } = request
  const wishes = { temperature, top_p, seed, stop, ...reading(request) }
  const { content, text, reasoning_content, stopped_limit, context_full, timings } = await answered(
    model,
    {
      messages,
      media_paths: pictures,
      n_predict: Math.min(max_tokens, context - tokens.length),
      ...Object.fromEntries(Object.entries(wishes).filter(([, wish]) => wish !== undefined)),
    },
    gone,
  )
  const [asked, said] = [timings.cache_n + timings.prompt_n, timings.predicted_n]
  return {
    object: 'chat.completion',
    created: Math.floor(Date.now() / 1000),
    model: request.model,
    choices: [
      {
        index: 0,
        message: { role: 'assistant', content: content ?? text, reasoning_content },
        finish_reason: stopped_limit || context_full ? 'length' : 'stop',
      },
    ],
    usage: { prompt_tokens: asked, completion_tokens: said, total_tokens: asked + said },
  }
}

const refusal = (status: number, message: string) => Object.assign(new Error(message), { status })

async function read(request: IncomingMessage) {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request) {
    size += piece.length
    if (size > LARGEST) throw refusal(413, 'Request too large')
    pieces.push(piece)
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString())
  } catch {
    throw refusal(400, 'Not JSON')
  }
}

const digest = (text: string) => createHash('sha256').update(text).digest()

function serve({ key, context }: ServerSettings, loaded: () => Model) {
  const pass = digest(`Bearer ${key}`)

  async function answer(request: IncomingMessage, gone: AbortSignal): Promise<object> {
    if (!timingSafeEqual(digest(request.headers.authorization ?? ''), pass)) throw refusal(401, 'Wrong key')
    const model = loaded()
    const body = request.method === 'POST' && (await read(request))
    if (body && request.url === '/v1/chat/completions') return complete(model, context, body, gone)
    if (body && request.url === '/apply-template') return { prompt: promptOf(model, body) }
    if (body && request.url === '/tokenize') return { tokens: [...(await model.tokenize(body.content)).tokens] }
    throw refusal(404, 'Not found')
  }

  return async (request: IncomingMessage, response: ServerResponse) => {
    const gone = new AbortController()
    response.on('close', () => gone.abort())
    const reply = (status: number, content: object) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(content))
    try {
      reply(200, await answer(request, gone.signal))
    } catch (error) {
      const { message, status = 500 } = error as Error & { status?: number }
      if (!response.destroyed) reply(status, { error: { message } })
    }
  }
}

async function start(settings: ServerSettings): Promise<void> {
  const { model: file, projector, context, card, port } = settings
  if (!file) return findCard(card!)
  let model: Model
  const server = createServer(serve(settings, () => model))
  // The port first: it costs nothing to find it taken, and a model takes long to load.
  for (const begun = Date.now(); !server.listening; await pause(100)) {
    const taken = once(server.listen(port, '127.0.0.1'), 'listening').catch((error: Error) => error)
    if ((await taken) instanceof Error && Date.now() - begun > PATIENCE)
      throw Object.assign(new Error(`Port ${port} is taken`), { code: 'LOCAL_PORT_TAKEN' })
  }
  // More threads than idle cores make it many times slower.
  model = await loadModel(file, { card, context, threads: Math.ceil(availableParallelism() / 2) })
  if (projector && !model.initMultimodal({ path: projector, use_gpu: !!card }))
    throw new Error(`Can't load ${projector}`)
}

endWithParent()
process.once('message', settings =>
  start(settings as ServerSettings).then(
    () => process.send!({ ready: true } satisfies ServerMessage),
    ({ message, code }) => process.send!({ message, code } satisfies ServerMessage, () => process.exit(1)),
  ),
)
