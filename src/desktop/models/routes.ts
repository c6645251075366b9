import type { ModelAnswer, Unread } from '../../shared/model-answer.ts'
import type { ServerResult } from '../../shared/tasks/task.ts'
import type { ChatQuestion } from './language-model.ts'
import { type Form, multipart } from './multipart.ts'
import { UnusableAnswer } from './proof.ts'

// Every route of the model services: what it is given, and what it answers. The cloud is asked over HTTP; where the models
// run on this machine, the same routes are answered here.

interface Route<Given, Answer> {
  method: 'GET' | 'POST'
  /** ":id" stands for the id that the route is given. */
  path: string
  bytes?: true // answers with a file, not with JSON
  timeout?: number // milliseconds; the account server has a limit of its own
  proof?: Proof<Answer>
  unread?: true // only who asks knows what the answer has to hold
  readonly types?: (given: Given) => Answer // only told to the compiler
}

/** Does an answer hold what was asked for? One that doesn't is of no use. */
interface Proof<Answer> {
  holds(answer: Answer): boolean
  otherwise: string
}

/** Files are proven when they are kept, and a job that is known by our own id when it is asked for. */
const PROVEN_LATER = undefined

const get = <Answer, Given = string>(path: string, more = {}): Route<Given, Answer> => ({
  method: 'GET',
  path,
  ...more,
})
const file = (path: string): Route<string, Buffer> => ({ method: 'GET', path, bytes: true })
const post = <Given, Answer>(path: string, proof: Proof<Answer> | typeof PROVEN_LATER): Route<Given, Answer> => ({
  method: 'POST',
  path,
  proof,
})

const isKey = (id: unknown) => typeof id === 'string' && /^[0-9a-f]{32}$/.test(id)

export const routes = {
  chat: { ...post<ChatQuestion, ModelAnswer>('/v1/chat/completions', PROVEN_LATER), unread: true },

  audioHealth: get<{ ready?: boolean }, void>('/v1/audio/tasks/health'),
  audioOrder: post<SpeechOrder | Form, { task_id?: string }>('/v1/audio/tasks', PROVEN_LATER),
  audioJob: get<JobAnswer>('/v1/audio/tasks/:id'),
  audioResult: file('/v1/audio/tasks/:id/result'),
  voiceReference: post<Form, { voice_id: string; expires_at_epoch: number }>('/tts/voices', {
    holds: ({ voice_id, expires_at_epoch }) => isKey(voice_id) && Number.isFinite(expires_at_epoch),
    otherwise: '音色服务未返回有效参考编号',
  }),
  speech: { ...post<SpokenWords, Buffer>('/tts/audio/speech', PROVEN_LATER), bytes: true },

  talkHealth: get<{ ready?: boolean; supported_resolutions?: string[] }, void>('/musetalk/health', {
    timeout: 15_000,
  }),
  talkOrder: post<Form, { task_id: string }>('/musetalk/tasks', {
    holds: ({ task_id }) => isKey(task_id),
    otherwise: '口播服务未返回有效编号，请重新生成',
  }),
  talkJob: get<JobAnswer>('/musetalk/tasks/:id'),
  talkResult: file('/musetalk/tasks/:id/download'),

  musicOrder: post<MusicOrder, { id: string }>('/music/tasks', {
    holds: ({ id }) => typeof id === 'string' && /^[\w-]{1,80}$/.test(id),
    otherwise: '音乐服务未返回有效任务编号，请重新生成',
  }),
  musicJob: get<JobAnswer>('/music/tasks/:id'),
  musicResult: file('/music/tasks/:id/audio'),
} satisfies Record<string, Route<never, unknown>>

export type ModelRoute = keyof typeof routes
export type Given<R extends ModelRoute> = (typeof routes)[R] extends Route<infer G, unknown> ? G : never
export type Answer<R extends ModelRoute> = (typeof routes)[R] extends Route<never, infer A> ? A : never
/** What who asks is given. */
export type Received<R extends ModelRoute> = (typeof routes)[R] extends { unread: true } ? Unread<Answer<R>> : Answer<R>

/** A service that does long work as jobs, each known by an id. */
export type JobService = 'audio' | 'talk' | 'music'

/** What a service says of a job. How far it has come is read elsewhere. */
export interface JobAnswer {
  status: string
  /** Why it came to nothing, in the user's words. Only this machine tells. */
  reason?: string
  /** The same as a service says it. */
  message?: string
  download_available?: boolean
  result?: ServerResult & { instrumental_processing?: { output_sha256?: string } } // of music without its singer
  [figure: string]: unknown
}

/** What to say, and how. */
export interface SpokenWords {
  model: string
  input: string
  voice?: string // that the service knows
  voice_id?: string // a recording that it was given
  response_format: 'wav'
  duration_factor?: number
  emotion: string
  emotion_strength: number
}

export interface SpeechOrder extends SpokenWords {
  request_id: string
  operation: 'speech'
  service: 'preset' | 'user-voice'
}

export interface MusicOrder {
  mode: 'instrumental'
  prompt: string
  lyrics: string
  duration: number
  instrumental_output: 'no_vocals'
}

/** A question to a route as it goes over the wire. */
export interface HttpCall {
  path: string
  method: 'GET' | 'POST'
  type: string
  body?: Buffer
  timeout?: number
}

/** What a service has answered, if it is of use. */
export function proven<R extends ModelRoute>(route: R, answer: Answer<R>): Answer<R> {
  const { proof }: Route<never, unknown> = routes[route]
  if (proof && !proof.holds(answer)) throw new UnusableAnswer(proof.otherwise)
  return answer
}

export const pathOf = (route: ModelRoute, id = ''): string => routes[route].path.replace(':id', id)

export function httpCall<R extends ModelRoute>(route: R, given: Given<R>): HttpCall {
  const { method, timeout }: Route<never, unknown> = routes[route]
  const [id, content] = typeof given === 'string' ? [given] : ['', given as Form | object | undefined]
  const call = { path: pathOf(route, id), method, type: 'application/json', timeout }
  if (!content) return call
  return 'files' in content
    ? { ...call, ...multipart(content) }
    : { ...call, body: Buffer.from(JSON.stringify(content)) }
}
