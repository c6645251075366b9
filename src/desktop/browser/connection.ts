import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.d.ts'

// The debugging protocol over a pair of pipes: JSON messages that end in a zero byte.

type Commands = ProtocolMapping.Commands
type Method = keyof Commands

interface Message {
  id?: number
  method?: keyof ProtocolMapping.Events
  params?: unknown
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

interface Waiting {
  method: Method
  session?: string
  resolve(result: unknown): void
  reject(error: Error): void
}

/** One page, worker or other target, or the browser itself: commands to it and events from it. */
export class Session extends EventEmitter<ProtocolMapping.Events & { gone: [] }> {
  readonly #connection: Connection
  readonly #id?: string
  readonly target: Protocol.Target.TargetInfo

  constructor(connection: Connection, target: Protocol.Target.TargetInfo, id?: string) {
    super()
    this.#connection = connection
    this.target = target
    this.#id = id
  }

  send<M extends Method>(method: M, ...params: Commands[M]['paramsType']): Promise<Commands[M]['returnType']> {
    const answer = this.#connection.send(method, params[0], this.#id) as Promise<Commands[M]['returnType']>
    answer.catch(() => {}) // pages end at any time: only those who await an answer hear that it failed
    return answer
  }

  /** Runs a function with plain JSON arguments in the target, as if the user had just clicked. */
  async run<A extends unknown[], R>(script: (...args: A) => R, ...args: A): Promise<Awaited<R>> {
    return (await this.#evaluate(script, args, true)).value
  }

  /** The same for an answer that stays there: gives a handle to it. */
  call<A extends unknown[]>(script: (...args: A) => unknown, ...args: A): Promise<Protocol.Runtime.RemoteObject> {
    return this.#evaluate(script, args, false)
  }

  async #evaluate<A extends unknown[]>(script: (...args: A) => unknown, args: A, returnByValue: boolean) {
    const { result, exceptionDetails: failure } = await this.send('Runtime.evaluate', {
      expression: callOf(script, ...args),
      userGesture: true,
      awaitPromise: true,
      returnByValue,
    })
    if (failure) throw new Error(failure.exception?.description ?? failure.text)
    return result
  }
}

/** The text of a call that runs elsewhere. Loaders that keep function names wrap inner functions in `__name`. */
export const callOf = <A extends unknown[]>(script: (...args: A) => unknown, ...args: A): string =>
  `(() => { const __name = named => named; return (${script})(...${JSON.stringify(args)}) })()`

const itself = { targetId: '', type: 'browser', title: '', url: '', attached: true, canAccessOpener: false }

export class Connection {
  readonly browser = new Session(this, itself)
  readonly #sessions = new Map<string | undefined, Session>([[undefined, this.browser]])
  readonly #waiting = new Map<number, Waiting>()
  readonly #commands: Writable
  #lastId = 0
  #over = false

  constructor(commands: Writable, answers: Readable) {
    this.#commands = commands
    for (const pipe of [commands, answers]) pipe.on('error', () => {}) // the browser has ended: `end` tells everybody
    let parts: Buffer[] = []
    answers.on('data', (chunk: Buffer) => {
      let rest = chunk
      for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
        const message = Buffer.concat([...parts, rest.subarray(0, end)]).toString()
        try {
          this.#receive(JSON.parse(message))
        } catch (error) {
          console.error(error) // of whoever listened, on a full disk for one; the next message is for others
        }
        parts = []
        rest = rest.subarray(end + 1)
      }
      parts.push(rest)
    })
  }

  send(method: Method, params: unknown, session?: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#over) return reject(new Error(`${method}: the browser has ended`))
      const id = ++this.#lastId
      this.#waiting.set(id, { method, session, resolve, reject })
      this.#commands.write(JSON.stringify({ id, method, params, sessionId: session }) + '\0')
    })
  }

  /** Tells everybody who still waits that no answer will come. */
  end(): void {
    this.#over = true
    this.#giveUp('the browser has ended')
    for (const session of this.#sessions.values()) session.emit('gone')
    this.#sessions.clear()
  }

  #receive({ id, method, params, result, error, sessionId }: Message): void {
    if (id) {
      const waiting = this.#waiting.get(id)
      this.#waiting.delete(id)
      if (error) waiting?.reject(new Error(`${waiting.method}: ${error.message}`))
      else waiting?.resolve(result)
      return
    }
    if (method === 'Target.attachedToTarget') {
      const attached = params as Protocol.Target.AttachedToTargetEvent
      this.#sessions.set(attached.sessionId, new Session(this, attached.targetInfo, attached.sessionId))
    }
    if (method === 'Target.detachedFromTarget') {
      const { sessionId: gone } = params as Protocol.Target.DetachedFromTargetEvent
      this.#giveUp('the page is gone', gone)
      this.#sessions.get(gone)?.emit('gone')
      this.#sessions.delete(gone)
    }
    // The protocol's own types pair every method with its parameters.
    this.#sessions.get(sessionId)?.emit(method!, ...([params] as never))
  }

  session(id: string): Session {
    return this.#sessions.get(id)!
  }

  #giveUp(why: string, session?: string): void {
    for (const [id, waiting] of this.#waiting) {
      if (session && waiting.session !== session) continue
      this.#waiting.delete(id)
      waiting.reject(new Error(`${waiting.method}: ${why}`))
    }
  }
}
