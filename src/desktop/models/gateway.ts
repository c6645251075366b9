import type { Account } from '../account/account.ts'
import { BINARY_TRANSPORT, TRANSPORT } from '../account/wire.ts'
import { type ChargedOwner, cancelUnsubmitted, runTask } from './charging.ts'
import { developerTransport } from './developer-transport.ts'
import { UnusableAnswer } from './proof.ts'
import { requestKey } from './request-key.ts'
import {
  type Answer,
  type Given,
  type HttpCall,
  httpCall,
  type ModelRoute,
  proven,
  type Received,
  routes,
} from './routes.ts'
import { type ChargedRecord, current, currentCharge, mode, requestHere, runCharged } from './scope.ts'

/** The one door to the model services, with the charge of the task that is running. */
export interface Gateway {
  /** Asks a route of the models, wherever the running task has its work done. */
  call<R extends ModelRoute>(route: R, ...given: Given<R> extends void ? [] : [Given<R>]): Promise<Received<R>>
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
  async function call<R extends ModelRoute>(route: R, given: Given<R>): Promise<Answer<R>> {
    if (mode() === 'local') return proven(route, await requestHere(route, given))
    const question = httpCall(route, given)
    const { account } = owner
    const answer = await (account ? relay(account, question) : developerTransport(question))
    if ('bytes' in routes[route]) return answer as Answer<R>
    // A page may be from something on the way: the account server knows the call by its key, and gives its answer again.
    const said = read(answer) ?? (account && read(await relay(account, question)))
    if (said) return proven(route, said as Answer<R>)
    throw new (question.method === 'GET' ? Error : UnusableAnswer)('模型服务返回的内容无法读取，请重试')
  }
  const metering = () => current()?.manager?.metering

  return {
    call: call as Gateway['call'],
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

function read(answer: Buffer): unknown {
  try {
    return JSON.parse(answer.toString())
  } catch {
    return undefined
  }
}

/** Sends a model call through the account server, under the charge of the running task. */
async function relay(account: Account, { method, path, type, body }: HttpCall): Promise<Buffer> {
  if (path.endsWith('/health')) return health(account, path)
  const charge = currentCharge()
  if (!charge) throw new Error('缺少创作计费上下文，已阻止模型调用')
  await charge.begin()
  const { key, materialKey } = charge
  const keys = { operation_key: key, request_key: requestKey({ method, path, materialKey, body, type }) }
  await charge.markUsed()
  charge.assertCurrent()
  if (path === routes.talkOrder.path)
    return account.request(BINARY_TRANSPORT, { ...keys, bytes: body, path, method, content_type: type })
  return account.request(TRANSPORT, {
    ...keys,
    method,
    path,
    content_type: type,
    body: body ? body.toString('base64') : null,
    material_key: materialKey,
  })
}

async function health(account: Account, path: string): Promise<Buffer> {
  const capability = path === routes.talkHealth.path ? 'VIDEO' : 'TTS'
  return Buffer.from(JSON.stringify(await account.request(`/api/vocaret/health?capability=${capability}`)))
}
