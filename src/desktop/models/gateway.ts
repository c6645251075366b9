import type { Account } from '../account/account.ts'
import { BINARY_TRANSPORT, TRANSPORT } from '../account/wire.ts'
import { type ChargedOwner, cancelUnsubmitted, runTask } from './charging.ts'
import { developerTransport } from './developer-transport.ts'
import { bodyBytes, type ModelCall } from './model-call.ts'
import { requestKey } from './request-key.ts'
import { type ChargedRecord, current, currentCharge, mode, request as requestHere, runCharged } from './scope.ts'

export type { ModelCall }

/** The one door to the model services, with the charge of the task that is running. */
export interface Gateway {
  request(route: string, call?: ModelCall): Promise<Buffer>
  json<T>(route: string, call?: ModelCall): Promise<T>
  /** Is a call made now charged by the account server as cloud work? */
  isMetered(): boolean
  run<T>(task: ChargedRecord, body: () => Promise<T>): Promise<T>
  /** Has the running operation admitted now, so that a refusal comes before costly preparation. */
  admit(): Promise<void>
  /** Runs the calls for one material of a batch under the material's own key. */
  material<T>(id: string, body: () => Promise<T>): Promise<T>
  inScope(): boolean
  cancelUnsubmitted(task: ChargedRecord): Promise<unknown>
}

export function createGateway(owner: ChargedOwner): Gateway {
  async function request(route: string, call: ModelCall = {}): Promise<Buffer> {
    if (mode() === 'local') return requestHere(route, call)
    return owner.account ? relay(owner.account, route, call) : developerTransport(route, call)
  }
  const metering = () => current()?.manager?.metering

  return {
    request,
    json: async (route, call) => JSON.parse((await request(route, call)).toString()),
    isMetered: () => !!owner.account && mode() !== 'local',
    run: (task, body) => runTask(owner, task, body),
    async admit() {
      await (mode() === 'local' ? metering()?.current()?.begin() : currentCharge()?.begin())
    },
    material(id, body) {
      const charge = currentCharge()
      return charge ? runCharged({ ...charge, materialKey: id }, body) : body()
    },
    inScope: () => !!currentCharge() || !!metering()?.inScope(),
    cancelUnsubmitted: task => cancelUnsubmitted(owner.account, task),
  }
}

/** Sends a model call through the account server, under the charge of the running task. */
async function relay(account: Account, route: string, call: ModelCall): Promise<Buffer> {
  if (route.endsWith('/health')) return health(account, route)
  const charge = currentCharge()
  if (!charge) throw new Error('缺少创作计费上下文，已阻止模型调用')
  await charge.begin()
  const { method = 'GET', type = 'application/json' } = call
  const body = bodyBytes(call.body)
  const { key, materialKey } = charge
  const keys = { operation_key: key, request_key: requestKey({ method, route, materialKey, body, type }) }
  await charge.markUsed()
  charge.assertCurrent()
  if (method === 'POST' && route === '/musetalk/tasks' && body && type.startsWith('multipart/'))
    return account.request(BINARY_TRANSPORT, { ...keys, bytes: body, path: route, method, content_type: type })
  return account.request(TRANSPORT, {
    ...keys,
    method,
    path: route,
    content_type: type,
    body: body ? body.toString('base64') : null,
    material_key: materialKey,
  })
}

async function health(account: Account, route: string): Promise<Buffer> {
  const capability = route.startsWith('/musetalk/') ? 'VIDEO' : 'TTS'
  return Buffer.from(JSON.stringify(await account.request(`/api/vocaret/health?capability=${capability}`)))
}
