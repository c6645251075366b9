/*
 * Takes an operation from admission through its relayed model calls to settlement. The first
 * admission checks the balance and stores the operation, relay debits the whole price before the
 * first POST goes out, and complete asks the started jobs how they ended and gives back what was
 * not earned. The operations are part of the store's state, while model answers and the counts of
 * open calls are held only in memory beside it. The helpers for units and prices also serve local
 * operations, and the history uses the units.
 */
import type { OperationAdmission } from '../../../src/desktop/models/admission.ts'
import type { CallRequestRecord } from '../../../src/shared/account/history.ts'
import { estimate, speechCharacters } from '../../../src/shared/account/pricing.ts'
import { answerModel } from '../models/answer.ts'
import { PRICES } from './prices.ts'
import { type Call, Refusal, type Route, text } from './service.ts'
import type { Store, User } from './store.ts'

// Paid operations: admitted once, charged when their first model call is relayed, settled once. A model call that
// comes twice is answered from its record.

export interface Operation {
  admission: OperationAdmission
  createdAt: number
  /**
   * What relayed work has taken from the balance so far: 0 before the first call, then the whole
   * price, and after settlement the charge.
   */
  debited: number
  /**
   * Set by a model call that answers directly or by a started job that ends well. If it is still
   * false at settlement, relayed work is charged 0.
   */
  produced: boolean
  seconds: Record<string, number> // of sound or video that each of its jobs made
  jobs: string[] // where the state of each started job is asked for
  requests: CallRequestRecord[]
  settledAt?: number
  /** Of work that the user's own machine does. */
  local?: { device_id: string; operation_id: string; input_hash: string }
  settlement?: { settled: true; charge: number; capability: string; price_version: number; request_key: string }
}

/** Answers of relayed calls, finished or still to come. */
const answers = new WeakMap<Store, Map<string, Promise<{ status: number; body: Buffer }>>>()
/**
 * How many model calls of an operation are still waiting for a reply. Until it is back at 0,
 * complete answers pending, as a result may still come in.
 */
const openCalls = new WeakMap<Operation, number>()

const keyOf = (user: User, task: unknown) => `${user.id}/${text(task)}`

function admit({ store, user, body }: Call) {
  const admission = body as unknown as OperationAdmission
  const key = keyOf(user, admission.request_key)
  const known = store.state.operations[key]
  // A settlement at 0 has already brought debited back to 0, so once it is removed the next new
  // model call takes the price again.
  if (known?.settlement?.charge === 0) delete known.settlement // nothing came of it: another try is the same work
  if (known) return { admitted: true }
  requirePrices(admission.price_version)
  const operation: Operation = {
    admission,
    createdAt: Date.now(),
    debited: 0,
    produced: false,
    seconds: {},
    jobs: [],
    requests: [],
  }
  assertAffordable(user, priceOf(store, user, operation))
  store.state.operations[key] = operation
  store.save()
  return { admitted: true }
}

export function requirePrices(version: number): void {
  if (version !== PRICES.version)
    throw new Refusal(409, 'VOCARET_PRICE_CONFLICT', '费用已更新，请确认后重试', { price_version: PRICES.version })
}

export function assertAffordable(user: User, required: number): void {
  if (user.balance < required)
    throw new Refusal(402, 'INSUFFICIENT_BALANCE', '积分不足，请充值后继续', { balance: user.balance, required })
}

/** How much of what it is priced by an operation uses. */
export function unitsOf(store: Store, user: User, { admission }: Operation): number {
  const { capability, speech_text, duration, asset_units, source_key } = admission
  const unit = PRICES.rules.find(rule => rule.capability === capability)?.unit
  const assets = Object.values(asset_units ?? {}).reduce((sum, units) => sum + units, 0)
  // The source is an earlier operation of the same user, with its seconds noted job by job. An
  // unknown source gives an empty list and thus 0.
  const made = Object.values(store.state.operations[keyOf(user, source_key)]?.seconds ?? {})
  const source = made.reduce((sum, seconds) => sum + seconds, 0)
  if (unit === 'CHARACTER') return speechCharacters(speech_text)
  // Outside characters and calls, the first figure that is not 0 counts: the sum of the asset
  // units, the duration, the source's seconds, and at last 1. Assets of 4 and 6 with a duration of
  // 8 therefore give 10.
  return unit === 'CALL' ? 1 : assets || duration || source || 1
}

/**
 * Where estimate has no figure, the work costs 0 and is relayed without a debit.
 */
export const priceOf = (store: Store, user: User, operation: Operation): number =>
  estimate(PRICES, operation.admission.capability, unitsOf(store, user, operation)) ?? 0

async function relay(
  call: Call,
  sent: { operation: unknown; request: unknown; path: string; method: string },
  model: {
    contentType: string
    body: Buffer
  },
): Promise<Buffer> {
  const { store, user } = call
  const operation = store.state.operations[keyOf(user, sent.operation)]
  if (!operation) throw new Refusal(409, 'OPERATION_NOT_ADMITTED', '操作尚未确认费用，已阻止模型调用')
  const ask = { method: sent.method, path: sent.path, ...model }
  // Calls other than POST are neither charged nor answered from a record, since the state of a job
  // changes between two questions. The length found in a reply is noted for operations that are
  // priced by it later.
  if (sent.method !== 'POST') {
    const reply = passed(await answerModel(ask))
    noteSeconds(operation, ask.path, reply)
    return reply
  }
  const known = answers.get(store) ?? new Map()
  answers.set(store, known)
  const key = `${keyOf(user, sent.operation)}/${text(sent.request)}`
  // The map holds the promise, not the reply, and nothing is awaited between this check and the
  // set below. Two copies of a request that arrive together therefore share one model call and one
  // debit.
  if (!known.has(key)) {
    // Once the price is taken, further requests of the operation go through without another debit.
    // The balance is checked again here because it may have changed since admission.
    if (!operation.debited) {
      const price = priceOf(store, user, operation)
      assertAffordable(user, price)
      operation.debited = price
      if (price) store.book(user, -price, 'TASK_DEBIT', operation.admission.request_key)
    }
    known.set(key, run(operation, text(sent.request), ask))
  }
  const reply = await known.get(key)!
  // A failed reply is forgotten, so the same request can be tried again. The debit stays until
  // complete decides on it.
  if (reply.status >= 300) known.delete(key)
  store.save()
  return passed(reply)
}

async function run(operation: Operation, request_key: string, ask: Parameters<typeof answerModel>[0]) {
  const started = Date.now()
  // Counted before anything is awaited, so complete sees the call as open from the moment it
  // begins.
  openCalls.set(operation, (openCalls.get(operation) ?? 0) + 1)
  try {
    const reply = await answerModel(ask)
    const done = reply.status < 300
    // A reply from a path ending in /tasks that carries a task_id has only started a job, so it
    // does not count as produced yet. Its address is kept for complete: /v1/audio/tasks with the
    // id 7f becomes /v1/audio/tasks/7f.
    const job = done && ask.path.endsWith('/tasks') ? (json(reply.body).task_id as string) : undefined
    if (job) operation.jobs.push(`${ask.path}/${job}`)
    else if (done) operation.produced = true
    operation.requests.push({
      purpose: purposeOf(ask.path),
      request_key,
      provider_id: job,
      channel: '本机演示',
      state: done ? 'SUCCEEDED' : 'FAILED',
      elapsed_ms: Date.now() - started,
      ...tokensOf(reply.body),
    })
    return reply
  } finally {
    // Also runs when the model call throws; otherwise the count would stay up and complete would
    // answer pending from then on.
    openCalls.set(operation, openCalls.get(operation)! - 1)
  }
}

const PURPOSES = {
  '/v1/chat/': '文案与画面规划',
  '/v1/audio/': '字幕识别',
  '/tts/': '语音合成',
  '/musetalk/': '口型合成',
}

const purposeOf = (path: string) => Object.entries(PURPOSES).find(([start]) => path.startsWith(start))?.[1]

function tokensOf(body: Buffer): Partial<CallRequestRecord> {
  const { model, usage } = json(body) as { model?: string; usage?: Record<string, number> }
  if (!usage) return {}
  const { prompt_tokens, completion_tokens, total_tokens } = usage
  return { model, input_tokens: prompt_tokens, output_tokens: completion_tokens, total_tokens }
}

function passed({ status, body }: { status: number; body: Buffer }): Buffer {
  if (status < 300) return body
  // A failure whose body is not JSON, or lacks these members, gets the defaults, because json
  // gives an empty object for what it cannot parse.
  const { message = '模型服务暂不可用', code = 'MODEL_ERROR' } = json(body)
  throw new Refusal(status, String(code), String(message))
}

function json(body: Buffer): Record<string, unknown> {
  try {
    // The fallback is for a body of null, which parses without an error but has no members to take
    // apart.
    return JSON.parse(body.toString()) ?? {}
  } catch {
    return {}
  }
}

function noteSeconds(operation: Operation, job: string, reply: Buffer): void {
  if (reply.length > 100_000) return
  const result = json(reply).result as { video_seconds?: number; audio_seconds?: number } | undefined
  const seconds = result?.video_seconds ?? result?.audio_seconds
  // Stored under the job's path, so noting the same job from both relay and complete overwrites
  // the figure instead of adding to it.
  if (seconds) operation.seconds[job] = seconds
}

async function complete({ store, user, body }: Call) {
  const operation = store.state.operations[keyOf(user, body.request_key)]
  // Work that was not admitted, or was cancelled, counts as settled at no cost, so the caller need
  // not tell these cases apart.
  if (!operation) return { settled: true, charge: 0, request_key: body.request_key }
  if (operation.settlement) return operation.settlement
  if (openCalls.get(operation)) return { pending: true }
  for (const path of operation.jobs) {
    const reply = await answerModel({ method: 'GET', path, contentType: 'application/json', body: Buffer.alloc(0) })
    const { status } = json(reply.body)
    // One unfinished job holds up the settlement, and the caller has to ask again. Any other
    // status ends the job, and a single job that succeeded is enough for the operation to count as
    // produced.
    if (['queued', 'running', 'downloading'].includes(String(status))) return { pending: true }
    if (status === 'succeeded' || status === 'downloaded') operation.produced = true
    noteSeconds(operation, path, reply.body)
  }
  if (operation.settlement) return operation.settlement // settled by another call meanwhile
  const { request_key, capability } = operation.admission
  const isPlain = capability === 'MOTION' && body.motion_fallback === true // a storyboard is all that came of it
  const worth = isPlain ? (estimate(PRICES, 'STORYBOARD', 1) ?? 0) : operation.debited
  // The charge is never above the debit. With 60 debited and a storyboard worth 20, a plain result
  // is charged 20 and 40 go back; if nothing was produced, all 60 do.
  const charge = operation.produced ? Math.min(worth, operation.debited) : 0
  if (operation.debited > charge) {
    store.book(user, operation.debited - charge, 'TASK_RELEASE', request_key)
    operation.debited = charge
  }
  operation.settledAt = Date.now()
  operation.settlement = { settled: true, charge, capability, price_version: PRICES.version, request_key }
  store.save()
  return operation.settlement
}

function cancelUnsubmitted({ store, user, body }: Call) {
  const key = keyOf(user, body.request_key)
  const operation = store.state.operations[key]
  // A recorded request counts even if it failed, and so does one still under way. Such an
  // operation is kept for complete to settle, while an unknown one is reported as cancelled.
  const sent = !!operation && (operation.requests.length > 0 || !!openCalls.get(operation))
  if (operation && !sent) {
    delete store.state.operations[key]
    store.save()
  }
  return { cancelled: !sent, safe_to_retry: !sent, request_key: body.request_key }
}

const header = (call: Call, name: string) => text(call.headers[`x-vocaret-${name}`])

export const operationRoutes: Route[] = [
  { method: 'POST', path: '/api/vocaret/operations', answer: admit },
  { method: 'POST', path: '/api/vocaret/operations/complete', answer: complete },
  { method: 'POST', path: '/api/vocaret/operations/cancel-unsubmitted', answer: cancelUnsubmitted },
  {
    method: 'POST',
    path: '/api/vocaret/transport',
    answer(call) {
      const { operation_key, request_key, path, method, content_type, body } = call.body
      const sent = { operation: operation_key, request: request_key, path: text(path), method: text(method) }
      return relay(call, sent, { contentType: text(content_type), body: Buffer.from(text(body), 'base64') })
    },
  },
  {
    method: 'POST',
    path: '/api/vocaret/transport-binary',
    answer(call) {
      // The body is the raw input for the model here, so what the JSON route reads from its body
      // comes in headers, the operation's key for example in x-vocaret-operation.
      const [operation, request, path] = ['operation', 'request', 'path'].map(name => header(call, name))
      const sent = { operation, request, path: path!, method: 'POST' }
      return relay(call, sent, { contentType: header(call, 'content-type'), body: call.bytes })
    },
  },
  {
    method: 'GET',
    path: '/api/vocaret/health',
    async answer({ query }) {
      const path = query.get('capability') === 'VIDEO' ? '/musetalk/health' : '/v1/audio/tasks/health'
      const reply = await answerModel({ method: 'GET', path, contentType: 'application/json', body: Buffer.alloc(0) })
      // A model failure is reported as not ready instead of being passed on as a refusal.
      return reply.status < 300 ? json(reply.body) : { ready: false }
    },
  },
]
