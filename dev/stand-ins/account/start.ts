/*
 * Runs two HTTP servers on the local machine over one store: the account service, and the payment
 * page on its own origin. A request goes through serve, which reads the body, lets control paths
 * and faults step in, and hands the rest to answer. That finds the route, checks the session and
 * turns result or error into a Reply, which send writes out. Replies stay plain values until then,
 * so a fault can drop, delay or alter one after the work is done.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { Control, type Fault } from './control.ts'
import { paymentPageRoutes } from './payment-page.ts'
import { routes } from './routes.ts'
import { type Call, Page, Refusal, type Route } from './service.ts'
import { type Mail, Store } from './store.ts'

// A small real account server for development and tests: it keeps users, credits and charges, and relays model calls
// to the models in `dev/stand-ins/models/`.

export interface Services {
  origin: string
  /** Where the payment provider's page lies. */
  paymentGateway: string
  stop(): Promise<void>
}

export interface ServicesOptions {
  port?: number
  /** Opens the control path under which tests set faults and read the ledger. */
  faults?: boolean
  /** Keeps users, credits and charges beyond this process. */
  file?: string
  /** Where the packages of models for the user's own machine lie. */
  packages?: Store['packages']
  /** Takes the mails in place of the readers' mailboxes. */
  onMail?: (mail: Mail) => void
}

export async function startServices({
  port = 0,
  faults = false,
  file,
  onMail,
  packages,
}: ServicesOptions = {}): Promise<Services> {
  const store = new Store(file)
  if (onMail) store.onMail = onMail
  if (packages) store.packages = packages
  const control = faults ? new Control(store) : undefined
  // Port 0 lets the system choose a free one, so several instances can run side by side.
  const listen = async (table: Route[], port = 0) => {
    const server = createServer((request, response) => {
      // Catches what fails outside answer, such as a body that isn't valid JSON; without it the
      // caller would wait for a reply that never comes.
      serve({ store, control, table }, request, response).catch(error => send(response, refusal(error)))
    })
    server.requestTimeout = 0
    server.keepAliveTimeout = 0 // a connection that is closed just when it is used again would lose a call
    // once rejects on an error event, so a port already in use makes startServices fail.
    await once(server.listen(port, '127.0.0.1'), 'listening')
    return { server, origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
  }
  const [services, gateway] = [await listen(routes, port), await listen(paymentPageRoutes)]
  // Known only now that the gateway listens; the checkout addresses in payments.ts are built from
  // it.
  store.paymentGateway = gateway.origin
  return {
    origin: services.origin,
    paymentGateway: gateway.origin,
    async stop() {
      await Promise.all(
        [services, gateway].map(async ({ server }) => {
          // close comes first to refuse new connections, but it calls back only when the existing
          // ones have ended. Cutting those is what lets stop finish while a call is held or still
          // running.
          const closed = new Promise(resolve => server.close(resolve))
          server.closeAllConnections()
          await closed
        }),
      )
    },
  }
}

interface Site {
  store: Store
  control: Control | undefined
  table: Route[]
}

interface Reply {
  status: number
  content?: unknown
}

async function serve({ store, control, table }: Site, request: IncomingMessage, response: ServerResponse) {
  const { pathname, searchParams: query } = new URL(request.url!, 'http://localhost')
  const bytes = await buffer(request)
  const body = fieldsOf(request.headers['content-type'] ?? '', bytes)
  // Answered before anything is recorded, so control calls neither show up among the calls nor use
  // up a fault.
  if (control && pathname.startsWith('/control/'))
    return send(response, { status: 200, content: control.answer(pathname, body) })

  const call = { store, query, headers: request.headers, bytes, body }
  // Deferred, because a fault may decide that the route never runs.
  const work = () => answer(table, request.method!, pathname, call)
  if (!control) return send(response, await work())
  const model: string | undefined = body.path ?? request.headers['x-vocaret-path']
  const seen = { endpoint: pathname, model, held: false }
  control.calls.push(seen)
  const fault = control.take(pathname, model)
  if (!fault) return send(response, await work())
  // A delayed or spoilt reply needs a real one to begin with. The other faults skip the work
  // unless done is set: a drop without it changes nothing in the store, a drop with it loses only
  // the answer.
  const isWorkedOn = fault.done || (typeof fault.how === 'object' && !('status' in fault.how))
  const reply = isWorkedOn ? await work() : undefined
  // seen is already in control.calls, so the change shows there too.
  seen.held = fault.how === 'hold'
  await fail(response, fault, reply)
}

function fieldsOf(type: string, bytes: Buffer) {
  if (type.startsWith('application/json')) return JSON.parse(bytes.toString())
  if (type.startsWith('application/x-www-form-urlencoded'))
    return Object.fromEntries(new URLSearchParams(bytes.toString()))
  return {}
}

async function fail(response: ServerResponse, { how }: Fault, reply: Reply | undefined): Promise<void> {
  // Leaves the response open: the caller waits until it gives up or the server stops.
  if (how === 'hold') return
  if (how === 'drop') response.destroy()
  else if ('delay' in how) setTimeout(() => send(response, reply!), how.delay)
  else if ('spoil' in how) {
    // Replaces the value under that name at any depth. Going through JSON makes a copy, so records
    // of the store that the reply refers to keep their values.
    const spoilt = JSON.stringify(reply!.content, (key, value) => (key === how.spoil ? 'spoilt' : value))
    send(response, { status: reply!.status, content: JSON.parse(spoilt) })
  } else send(response, { status: how.status, content: how.body })
}

type Bare = Omit<Call, 'user' | 'product' | 'params'>

async function answer(table: Route[], method: string, path: string, bare: Bare): Promise<Reply> {
  try {
    const found = find(table, method, path)
    if (!found) throw new Refusal(404, 'NOT_FOUND', '服务不存在')
    const token = /^Bearer (.+)$/.exec(bare.headers.authorization ?? '')?.[1] ?? ''
    const { user, product = '' } = bare.store.sessionOf(token) ?? {}
    if (!user && !found.route.open) throw new Refusal(401, 'UNAUTHORIZED', '登录已失效，请重新登录')
    // On an open route user may be undefined in spite of its type; a valid token fills it there as
    // well.
    const content = await found.route.answer({ ...bare, user: user!, product, params: found.params })
    return { status: content === undefined ? 204 : 200, content }
  } catch (error) {
    return refusal(error)
  }
}

function find(
  table: Route[],
  method: string,
  path: string,
): { route: Route; params: Record<string, string> } | undefined {
  const parts = path.split('/')
  for (const route of table) {
    const wanted = route.path.split('/')
    // A named part takes any text except an empty one. The path
    // /api/payments/wechat/orders/42/query gives channel wechat and id 42, still percent-encoded
    // if it came so.
    const fits = (part: string, at: number) => part === parts[at] || (part.startsWith(':') && !!parts[at])
    if (route.method !== method || wanted.length !== parts.length || !wanted.every(fits)) continue
    const named = wanted.flatMap((part, at) => (part.startsWith(':') ? [[part.slice(1), parts[at]!]] : []))
    // The first fitting route wins, so the order of the table decides between a fixed part and a
    // named one.
    return { route, params: Object.fromEntries(named) }
  }
  return undefined
}

/**
 * Only a Refusal tells the caller its reason; other errors go to the terminal and leave as a
 * general 500.
 */
function refusal(error: unknown): Reply {
  if (error instanceof Refusal) return { status: error.status, content: error.fields }
  console.error(error)
  return { status: 500, content: { message: '演示服务出现错误，请查看终端', code: 'INTERNAL' } }
}

function send(response: ServerResponse, { status, content }: Reply): void {
  if (content instanceof Page) {
    response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8' }).end(content.html)
    return
  }
  const bytes = Buffer.isBuffer(content)
  response.writeHead(status, { 'Content-Type': bytes ? 'application/octet-stream' : 'application/json' })
  response.end(bytes ? content : content === undefined ? undefined : JSON.stringify(content))
}
