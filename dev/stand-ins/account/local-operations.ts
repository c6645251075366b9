/*
 * Keeps the account of work that runs on the user's machine. A first admission stores the
 * operation with its device and only checks the balance; complete settles it, with a debit on
 * success and a charge of 0 otherwise. Either call can be repeated and is then answered from the
 * record. The operations share the store's map with the relayed ones, and their local member sets
 * them apart.
 */
import { randomUUID } from 'node:crypto'
import type {
  LocalOperationAdmission,
  LocalOperationCompletion,
  LocalOperationRecord,
} from '../../../src/shared/tasks/local-billing.ts'
import { assertAffordable, type Operation, priceOf, requirePrices } from './operations.ts'
import { type Call, Refusal, type Route, text } from './service.ts'
import type { Store, User } from './store.ts'

// Work that a user's own machine does: admitted before its first model call, debited when it says that it has succeeded.

const keyOf = (user: User, task: unknown) => `${user.id}/${text(task)}`

function recordOf({ local, admission, settlement }: Operation): LocalOperationRecord {
  const { request_key, capability } = admission
  return {
    ...local!,
    request_key,
    capability,
    billing_mode: 'local_metered',
    execution_location: 'local',
    terminal: !!settlement,
    execution_allowed: !settlement,
    charge: settlement?.charge ?? 0,
  }
}

function found(store: Store, user: User, task: unknown, device: unknown): Operation {
  const operation = store.state.operations[keyOf(user, task)]
  // For a given device id, the same refusal covers an unknown task, a relayed operation and
  // another device's work.
  if (operation?.local?.device_id !== device)
    throw new Refusal(404, 'VOCARET_OPERATION_NOT_FOUND', '操作不存在或不属于此设备')
  return operation
}

function admit({ store, user, body }: Call) {
  const { device_id, input_hash, ...admission } = body as unknown as LocalOperationAdmission
  const key = keyOf(user, admission.request_key)
  const known = store.state.operations[key]
  // A repeated admission gets the first operation_id back and skips the price and balance checks.
  // From another device, found refuses it.
  if (known) return recordOf(found(store, user, admission.request_key, device_id))
  requirePrices(admission.price_version)
  const operation: Operation = {
    admission,
    createdAt: Date.now(),
    debited: 0,
    produced: false,
    seconds: {},
    jobs: [],
    requests: [],
    local: { device_id, operation_id: randomUUID(), input_hash },
  }
  assertAffordable(user, priceOf(store, user, operation))
  store.state.operations[key] = operation
  store.save()
  return recordOf(operation)
}

function complete({ store, user, body }: Call) {
  const { request_key, device_id, status, requests, actual_seconds } = body as unknown as LocalOperationCompletion
  const operation = found(store, user, request_key, device_id)
  // The first report stands: a later one can neither change the outcome nor debit again.
  if (operation.settlement) return recordOf(operation)
  const { capability, price_version } = operation.admission
  // Priced from the admitted figures, not from actual_seconds. Those are stored below because
  // unitsOf reads them when another operation names this one as its source.
  const charge = status === 'SUCCEEDED' ? priceOf(store, user, operation) : 0
  operation.produced = status === 'SUCCEEDED'
  operation.seconds = { local: actual_seconds ?? 0 }
  operation.requests = requests.map(row => ({ ...row, purpose: '本机创作', channel: '本机' }))
  operation.settledAt = Date.now()
  operation.settlement = { settled: true, charge, capability, price_version, request_key }
  // A charge of 0 books nothing, so failed work has no ledger row and reaches the history as an
  // entry of its own.
  if (charge) store.book(user, -charge, 'TASK_DEBIT', request_key)
  store.save()
  return recordOf(operation)
}

export const localOperationRoutes: Route[] = [
  { method: 'POST', path: '/api/vocaret/local/operations', answer: admit },
  { method: 'POST', path: '/api/vocaret/local/operations/complete', answer: complete },
  {
    method: 'GET',
    path: '/api/vocaret/local/operations/:id',
    answer: ({ store, user, params, query }) => recordOf(found(store, user, params.id, query.get('device_id'))),
  },
  {
    method: 'POST',
    path: '/api/vocaret/local/resources/prepare',
    open: true,
    answer({ store, body }) {
      const found = store.packages[text(body.package_id)]
      if (found) return found
      throw new Refusal(404, 'PACKAGE_NOT_FOUND', '资源包不存在')
    },
  },
]
