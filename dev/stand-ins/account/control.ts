import type { Mail, Order, Store } from './store.ts'

// How tests look into the services and break them. Absent unless they were started with `faults`.

/** What happens to the next call of an endpoint. */
export interface Fault {
  endpoint: string
  /** Only calls that relay this model route. */
  model?: string
  /** The call is worked on first; otherwise nothing of it is done. */
  done?: boolean
  /**
   * "drop" ends the connection without an answer, "hold" never answers; "spoil" makes every member of that name in the
   * answer another one; else the status and body are the answer.
   */
  how: 'drop' | 'hold' | { status: number; body?: object } | { delay: number } | { spoil: string }
}

export interface Insight extends Pick<Store['state'], 'ledger' | 'operations' | 'publishHolds' | 'sessions'> {
  /** What was sent by e-mail. */
  mails: Mail[]
  orders: Order[]
  /** Each endpoint as it was called, "held" while a fault keeps it without its answer. */
  calls: { endpoint: string; model?: string; held?: boolean }[]
}

export class Control {
  readonly faults: Fault[] = []
  readonly calls: Insight['calls'] = []
  readonly #store: Store

  constructor(store: Store) {
    this.#store = store
  }

  take(endpoint: string, model: string | undefined): Fault | undefined {
    const at = this.faults.findIndex(fault => fault.endpoint === endpoint && (!fault.model || fault.model === model))
    return at < 0 ? undefined : this.faults.splice(at, 1)[0]
  }

  answer(path: string, body: Record<string, unknown>): unknown {
    const { state } = this.#store
    const { ledger, operations, publishHolds, users, orders } = state
    if (path === '/control/faults') this.faults.push(body as unknown as Fault)
    if (path === '/control/balance') {
      const user = users.find(({ email }) => email === body.email) ?? users[0]!
      this.#store.book(user, Number(body.balance) - user.balance, 'ADJUSTMENT', 'control')
    }
    if (path === '/control/publish-price') Object.assign(this.#store.state.publishPrice, body)
    if (path === '/control/sessions') Object.assign(state, body) // as they were when a profile was kept
    if (path === '/control/edition') this.#store.edition = String(body.edition)
    if (path === '/control/order-life') this.#store.orderLife = Number(body.milliseconds)
    const { mails } = this.#store
    const { sessions } = state
    return { ledger, operations, publishHolds, sessions, calls: this.calls, mails, orders } satisfies Insight
  }
}
