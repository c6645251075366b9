import type { PaymentChannel, RechargeOrder, RechargePack } from '../../../../shared/account/account.ts'
import type { HostFailure } from '../../../../shared/contract.ts'
import { signOutListeners } from '../../../frame/workspace.ts'
import { host } from '../../../host/bridge.ts'

// Orders whose outcome is open. Each keeps the key under which it was asked for, so that a lost answer, a new try or
// another look at the checkout never makes a second one. Once it is paid or over, the next purchase has a key of its own.

interface Open {
  channel: PaymentChannel
  pack: RechargePack
  requestKey: string
  order?: RechargeOrder
  asking?: Promise<RechargeOrder>
}

const open = new Map<string, Open>()
signOutListeners.push(() => open.clear())

const nameOf = (channel: PaymentChannel, pack: RechargePack) => `credits|${channel}|${pack.id}`

/** Takes what the server has told of an order, and forgets one that is over. */
export function keepOrder(channel: PaymentChannel, pack: RechargePack, order: RechargeOrder): void {
  const name = nameOf(channel, pack)
  const record = open.get(name)
  if (!record || (record.order && record.order.id !== order.id)) return
  if (order.status === 'PENDING') record.order = order
  else open.delete(name)
}

/** One that was paid although the user had turned to another: `shown` is the order before their eyes. */
export async function paidMeanwhile(shown: string): Promise<(Open & { order: RechargeOrder }) | undefined> {
  for (const record of [...open.values()]) {
    const { channel, pack, order: known } = record
    if (!known || known.id === shown) continue
    const order = await host.paymentStatus({ channel, id: known.id, query: true })
    keepOrder(channel, pack, order)
    if (order.status === 'PAID') return { ...record, order }
  }
}

/** The server knows this key for something else: nobody has seen that order, and no try will change it. */
const isSpent = ({ code }: Partial<HostFailure>) => code === 'IDEMPOTENCY_CONFLICT'

/** The order for a pack: the one that can still be paid, else a new one. */
export function orderFor(channel: PaymentChannel, pack: RechargePack): Promise<RechargeOrder> {
  const name = nameOf(channel, pack)
  const record: Open = open.get(name) ?? { channel, pack, requestKey: crypto.randomUUID() }
  open.set(name, record)
  record.asking ??= ask(channel, pack, record)
    .then(order => {
      keepOrder(channel, pack, order)
      return order
    })
    .catch(error => {
      if (isSpent(error)) open.delete(name)
      throw error
    })
    .finally(() => {
      record.asking = undefined
    })
  return record.asking
}

async function ask(channel: PaymentChannel, pack: RechargePack, record: Open): Promise<RechargeOrder> {
  const { id: offer_id, amount_cents } = pack
  const create = () => host.paymentCreate({ channel, offer_id, amount_cents, request_key: record.requestKey })
  const { order: known } = record
  // Nothing may take the place of one that was paid at the last moment: then the provider knows it before the server.
  const query = !!known && known.expires_at! <= Date.now()
  const order = known ? await host.paymentStatus({ channel, id: known.id, query }) : await create()
  const isOver = order.status === 'PENDING' ? order.expires_at! <= Date.now() : order.status !== 'PAID'
  if (!isOver) return order
  Object.assign(record, { requestKey: crypto.randomUUID(), order: undefined })
  return create()
}
