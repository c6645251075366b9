/*
 * Carries questions to model services, either in the cloud or on this machine, and turns their
 * answers into values or readable errors. The host supplies store, settings and optional
 * go-betweens; chat wraps its work in record, which logs the call, and goes through request, which
 * picks the route, down to send, which does the HTTP. Settings are fetched afresh for each
 * request, so a change takes effect at the next one. No step repeats a failed request, because a
 * cloud answer may already have been paid for.
 */
import { type BodyInit, FormData } from 'undici'
import { type HttpClient, http } from '../../../desktop/base/http.ts'
import { parseJSON } from '../../../desktop/models/language-model.ts'
import type { Store } from '../../../desktop/works/database/store.ts'
import { localError } from '../../../shared/errors/local-errors.ts'
import { call, finishCall } from '../splicing/saved-settings.ts'

export type Mode = 'cloud' | 'local'

/** A service that answers as OpenAI's do. */
export interface ServiceSettings {
  /**
   * May end in one slash; addressOf checks it before each request that send makes.
   */
  baseUrl: string
  apiKey?: string
  textModel: string
  visionModel: string
  ttsModel?: string
  voicePrefix?: string
  // on this machine
  ttsBackend?: string
  ttsModelPath?: string
  ttsPython?: string
  python?: string
  runtimeRoot?: string
  asrModelPath?: string
  asrDevice?: string
  referenceAudio?: string
  referenceText?: string
}

export interface ModelRequest {
  mode: Mode
  /** Below the service's address, such as "chat/completions". */
  endpoint: string
  /**
   * Decides the method: with a payload the request is a POST, without one a GET. A FormData goes
   * out as it is, other objects as JSON.
   */
  payload?: object
  signal?: AbortSignal
  /** The answer is bytes and not JSON. */
  binary?: boolean
  /** Asked again under the same one, a paid question brings the same answer. */
  operation?: string
  project?: string
}

export interface Asked {
  project: string
  mode: Mode
  signal?: AbortSignal
  operation?: string
}

export interface ModelHost {
  store: Store
  settings(): Record<Mode, ServiceSettings>
  /** Keeps working files. */
  directory: string
  /** Sends every cloud request, when it is there, and stands around every local one. */
  account?: {
    cloud(request: ModelRequest): Promise<unknown>
    runLocal?<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T>
  }
  /** A cloud request that was sent, or may have been, by its key. */
  sentRequest?(key: string): { fingerprint: string } | undefined
  /** Gives local work its turn in a slot; it may stop it. */
  localRuntime?: { run<T>(slot: string, work: (signal: AbortSignal) => Promise<T>, signal?: AbortSignal): Promise<T> }
  /**
   * Takes the place of the shared client when given, as the tests do.
   */
  http?: HttpClient
}

/**
 * Three minutes.
 */
const TIMEOUT = 180_000 // milliseconds
/**
 * An IPv6 host keeps its brackets in URL.hostname, hence '[::1]'.
 */
const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']

function addressOf(mode: Mode, { baseUrl }: Partial<ServiceSettings> = {}): string {
  if (!baseUrl) throw new Error(`尚未配置${mode === 'cloud' ? '云端' : '本地'}服务连接`)
  const url = URL.canParse(baseUrl) ? new URL(baseUrl) : undefined
  if (!url || !['http:', 'https:'].includes(url.protocol) || url.username || url.password)
    throw new Error('服务地址无效')
  // The exact host name must match, so material meant for local work cannot be sent to another
  // machine by a wrong setting.
  if (mode === 'local' && !LOOPBACK.includes(url.hostname)) throw new Error('本地服务须使用回环地址')
  return baseUrl.replace(/\/$/, '')
}

/** Sends one request, and never again by itself. */
export async function request<T>(host: ModelHost, question: ModelRequest): Promise<T> {
  const { mode, signal } = question
  if (mode !== 'cloud' && mode !== 'local') throw new Error('能力来源无效')
  // With an account the cloud settings here are not consulted; address and key are the account's
  // matter.
  if (mode === 'cloud' && host.account) return (await host.account.cloud(question)) as T
  if (mode === 'local' && host.localRuntime)
    return host.localRuntime.run('qwen', stop => send<T>(host, { ...question, signal: stop }), signal)
  // Reached by cloud requests without an account and local ones without a runtime.
  return send<T>(host, question)
}

async function send<T>(host: ModelHost, { mode, endpoint, payload, signal, binary }: ModelRequest): Promise<T> {
  const settings = host.settings()[mode]
  const address = `${addressOf(mode, settings)}/${endpoint}`
  const isForm = payload instanceof FormData
  // A form gets no Content-Type here, because the client has to write it together with the form's
  // boundary. Spreading undefined or false adds no header.
  const headers = {
    ...(settings.apiKey && { Authorization: `Bearer ${settings.apiKey}` }),
    ...(payload && !isForm && { 'Content-Type': 'application/json' }),
  }
  const body = (isForm ? payload : payload && JSON.stringify(payload)) as BodyInit | undefined
  const fetched = (host.http ?? http)(address, {
    method: body ? 'POST' : 'GET',
    headers,
    body,
    timeout: TIMEOUT,
    signal,
  })
  const response = await fetched.catch(cause => {
    // Has to come first: a cancelled request also rejects, and would otherwise be reported as a
    // failed connection.
    if (signal?.aborted) throw signal.reason ?? new Error('任务已取消')
    if (mode === 'cloud') throw new Error('模型服务连接失败或超时，远程结果可能未知；未自动重试', { cause })
    // The code set below tells a service that was too slow from one that could not be reached.
    const isLate = /timeout|timed out/i.test(`${cause.name} ${cause.message}`)
    throw localError(Object.assign(cause, { code: isLate ? 'LOCAL_TIMEOUT' : 'LOCAL_START_FAILED' }))
  })
  if (!response.ok && mode === 'cloud') {
    // The body is not read, so it is cancelled to release the connection.
    await response.body?.cancel()
    throw new Error(`模型服务返回 HTTP ${response.status}；未自动重试`)
  }
  // Bytes may reach 50 MiB and JSON 4 MiB. An error text, which at this point can only be a local
  // one, is cut after about 4 KiB instead of being refused.
  const bytes = await read(response.body, response.ok ? (binary ? 50 : 4) << 20 : 4096, !response.ok)
  if (!response.ok) throw localError(new Error(bytes.toString() || '本地服务未能完成请求'))
  return (binary ? bytes : JSON.parse(bytes.toString())) as T
}

async function read(body: AsyncIterable<Uint8Array> | null, limit: number, mayCut: boolean): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    chunks.push(chunk)
    size += chunk.length
    // The chunk that crosses the limit is already kept, so a cut result can be somewhat longer
    // than limit. A null body gives an empty buffer.
    if (size > limit && mayCut) break
    if (size > limit) throw new Error('模型响应过大')
  }
  return Buffer.concat(chunks)
}

/** Does something with a model, and keeps a record of what came of it. */
export async function record<T extends object>(
  host: ModelHost,
  capability: string,
  { project, mode, signal }: Asked,
  work: () => Promise<T>,
): Promise<T> {
  const { store, account } = host
  // The record is opened before the work starts, so a failure has an entry to be written to as
  // well.
  const id = call(store, project, capability, mode)
  try {
    // An account may wrap local work in its own procedure; cloud work is run directly here.
    const result = await (mode === 'local' && account?.runLocal ? account.runLocal(work, signal) : work())
    finishCall(store, id, 'success', (result as { usage?: unknown }).usage)
    return result
  } catch (error) {
    // Local errors are translated before they are recorded, so the store holds the same message
    // that the caller gets.
    const told = mode === 'local' ? localError(error) : error
    finishCall(store, id, 'failed', undefined, (told as Error).message)
    throw told
  }
}

/** The shape of an answer: all its fields, and no others. */
export const objectSchema = (properties: Record<string, object>) =>
  ({ type: 'object', properties, required: Object.keys(properties), additionalProperties: false }) as const
export const textSchema = { type: 'string' }

/**
 * Everything is optional since the answer is unchecked JSON; chat tests the text before using it.
 */
interface ChatAnswer {
  choices?: { message?: { content?: unknown } }[]
  usage?: unknown
}

/** Asks a model in words, and answers the JSON that it wrote. */
export function chat<T>(
  host: ModelHost,
  asked: Asked,
  messages: object[],
  { vision = false, schema }: { vision?: boolean; schema?: object } = {},
): Promise<{ value: T; usage?: unknown }> {
  // Everything down to the parsing runs inside the record, so an answer that is not JSON is logged
  // as failed although the HTTP request succeeded.
  return record(host, vision ? 'vision' : 'copy', asked, async () => {
    const { mode, signal, operation, project } = asked
    const settings = host.settings()[mode]
    const model = vision ? settings.visionModel : settings.textModel
    const form = schema
      ? { type: 'json_schema', json_schema: { name: 'kesto_result', strict: true, schema } }
      : { type: 'json_object' }
    // Only local requests carry the schema and switch off thinking. In the cloud schema has no
    // effect on this payload, so the prompt must describe the shape.
    const local = mode === 'local' && { chat_template_kwargs: { enable_thinking: false }, response_format: form }
    const payload = { model, messages, temperature: 0.4, max_tokens: 2500, stream: false, ...local }
    const question = { mode, endpoint: 'chat/completions', payload, signal, operation, project }
    const { choices, usage } = await request<ChatAnswer>(host, question)
    const text = choices?.[0]?.message?.content
    if (typeof text !== 'string' || !text) throw new Error('模型未返回文字结果')
    const value = parseJSON(text)
    if (value === undefined) throw new Error('模型未返回有效 JSON')
    // The cast checks nothing: callers have to test the shape of the value themselves.
    return { value: value as T, usage }
  })
}

/**
 * Goes straight to request, so listing models leaves no call record.
 */
export async function models(host: ModelHost, mode: Mode): Promise<string[]> {
  const { data } = await request<{ data: { id: unknown }[] }>(host, { mode, endpoint: 'models' })
  return data.map(({ id }) => String(id))
}
