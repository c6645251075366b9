import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { Control, type Fault } from './control.ts'
import { routes } from './routes.ts'
import { type Call, Refusal, type Route } from './service.ts'
import { Store } from './store.ts'

// A small real account server for development and tests: it keeps users, credits and charges, and relays model calls
// to the models in `dev/stand-ins/models/`.

export interface Services {
  origin: string
  stop(): Promise<void>
}

export interface ServicesOptions {
  port?: number
  /** Opens the control path under which tests set faults and read the ledger. */
  faults?: boolean
  /** Keeps users, credits and charges beyond this process. */
  file?: string
}

export async function startServices({ port = 0, faults = false, file }: ServicesOptions = {}): Promise<Services> {
  const store = new Store(file)
  const control = faults ? new Control(store) : undefined
  const server = createServer((request, response) => {
    serve(store, control, request, response).catch(error => send(response, refusal(error)))
  })
  server.requestTimeout = 0
  await once(server.listen(port, '127.0.0.1'), 'listening')
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    stop: () =>
      new Promise(resolve => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

interface Reply {
  status: number
  content?: unknown
}

async function serve(store: Store, control: Control | undefined, request: IncomingMessage, response: ServerResponse) {
  const { pathname, searchParams: query } = new URL(request.url!, 'http://localhost')
  const bytes = await buffer(request)
  const body = request.headers['content-type']?.startsWith('application/json') ? JSON.parse(bytes.toString()) : {}
  if (control && pathname.startsWith('/control/'))
    return send(response, { status: 200, content: control.answer(pathname, body) })

  const call = { store, query, headers: request.headers, bytes, body }
  const work = () => answer(request.method!, pathname, call)
  if (!control) return send(response, await work())
  const model: string | undefined = body.path ?? request.headers['x-vocaret-path']
  const seen = { endpoint: pathname, model, held: false }
  control.calls.push(seen)
  const fault = control.take(pathname, model)
  if (!fault) return send(response, await work())
  const isWorkedOn = fault.done || (typeof fault.how === 'object' && !('status' in fault.how))
  const reply = isWorkedOn ? await work() : undefined
  seen.held = fault.how === 'hold'
  await fail(response, fault, reply)
}

async function fail(response: ServerResponse, { how }: Fault, reply: Reply | undefined): Promise<void> {
  if (how === 'hold') return
  if (how === 'drop') response.destroy()
  else if ('delay' in how) setTimeout(() => send(response, reply!), how.delay)
  else if ('spoil' in how) {
    const spoilt = JSON.stringify(reply!.content, (key, value) => (key === how.spoil ? 'spoilt' : value))
    send(response, { status: reply!.status, content: JSON.parse(spoilt) })
  } else send(response, { status: how.status, content: how.body })
}

type Bare = Omit<Call, 'user' | 'token' | 'params'>

async function answer(method: string, path: string, bare: Bare): Promise<Reply> {
  try {
    const found = find(method, path)
    if (!found) throw new Refusal(404, 'NOT_FOUND', '服务不存在')
    const token = /^Bearer (.+)$/.exec(bare.headers.authorization ?? '')?.[1] ?? ''
    const user = bare.store.userOf(token)
    if (!user && !found.route.open) throw new Refusal(401, 'UNAUTHORIZED', '登录已失效，请重新登录')
    const content = await found.route.answer({ ...bare, token, user: user!, params: found.params })
    return { status: content === undefined ? 204 : 200, content }
  } catch (error) {
    return refusal(error)
  }
}

function find(method: string, path: string): { route: Route; params: Record<string, string> } | undefined {
  const parts = path.split('/')
  for (const route of routes) {
    const wanted = route.path.split('/')
    const fits = (part: string, at: number) => part === parts[at] || (part.startsWith(':') && !!parts[at])
    if (route.method !== method || wanted.length !== parts.length || !wanted.every(fits)) continue
    const named = wanted.flatMap((part, at) => (part.startsWith(':') ? [[part.slice(1), parts[at]!]] : []))
    return { route, params: Object.fromEntries(named) }
  }
  return undefined
}

function refusal(error: unknown): Reply {
  if (error instanceof Refusal) return { status: error.status, content: error.fields }
  console.error(error)
  return { status: 500, content: { message: '演示服务出现错误，请查看终端', code: 'INTERNAL' } }
}

function send(response: ServerResponse, { status, content }: Reply): void {
  const bytes = Buffer.isBuffer(content)
  response.writeHead(status, { 'Content-Type': bytes ? 'application/octet-stream' : 'application/json' })
  response.end(bytes ? content : content === undefined ? undefined : JSON.stringify(content))
}
