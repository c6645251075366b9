// Puts `creatorHost` into the page before the page's first script. The text of this function is sent there: it can use
// nothing from outside but its settings.

import type { HostError } from '../../shared/contract.ts'

export interface HostSettings {
  origin: string
  /** Where the host listens, and the name under which it finds picked files in the page: known to nobody else. */
  secret: string
  platform: string
  pushes: string[]
}

/** Stands for a File, which can't travel: the host asks the browser for its path. */
export interface FileMark {
  __file: number
}

/** Stands for bytes, which are posted before the call that names them. */
export interface BytesMark {
  __bytes: string
}

/** What comes back of a call, after its large parts. */
interface HostAnswer {
  id: number
  value?: unknown
  refused?: string
}

export function hostScript({ origin, secret, platform, pushes }: HostSettings): void {
  if (window !== top || location.origin !== origin) return

  const waiting = new Map<number, { resolve(value: unknown): void; reject(failure: unknown): void }>()
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const files = new Map<number, File>()
  let last = 0

  const socket = new WebSocket(`${origin.replace('http', 'ws')}/${secret}`)
  const open = new Promise<void>(resolve => {
    socket.onopen = () => resolve()
    socket.onclose = () => {
      resolve()
      for (const { reject } of waiting.values()) reject(new Error('无效的客户端请求'))
      waiting.clear()
    }
  })
  const settle = ({ id, value, refused }: HostAnswer) => {
    const call = waiting.get(id)
    waiting.delete(id)
    const failure = value as HostError | undefined
    if (refused) call?.reject(new Error(refused))
    else if (failure?.__vocaretError) {
      const { message, code, status, balance, required, unitPrice, priceVersion, retryAfter } = failure
      call?.reject({ message, code, status, balance, required, unitPrice, priceVersion, retryAfter })
    } else call?.resolve(value)
  }
  const parts = new Map<number, Promise<unknown>[]>()
  // A socket takes three times as long for a text of megabytes.
  const readPart = async (name: string) => {
    const answer = await fetch(`${origin}/${secret}/parts/${name}`, { method: 'POST' })
    return JSON.parse(new TextDecoder().decode(await answer.arrayBuffer()))
  }
  const join = async ({ id, value }: HostAnswer) => {
    try {
      const read = await Promise.all(parts.get(id)!)
      settle({ id, value: value ? Object.assign({}, ...read, value) : read[0] })
    } catch {
      settle({ id, refused: '无效的客户端请求' })
    }
    parts.delete(id)
  }
  socket.onmessage = ({ data }) => {
    const { push, part, ...answer } = JSON.parse(data)
    if (part) parts.set(answer.id, [...(parts.get(answer.id) ?? []), readPart(part)])
    else if (push) for (const listener of [...(listeners.get(push) ?? [])]) listener(answer.value)
    else if (parts.has(answer.id)) join(answer)
    else settle(answer)
  }

  const call = async (member: string, ...args: unknown[]) => {
    const id = ++last
    const posted: Promise<unknown>[] = []
    while (args.length && args.at(-1) === undefined) args.pop() // it would arrive as null
    const text = JSON.stringify([id, member, args], (_, value) => {
      if (value instanceof Uint8Array) {
        const name = crypto.randomUUID()
        posted.push(fetch(`${origin}/${secret}/bytes/${name}`, { method: 'POST', body: value as BufferSource }))
        return { __bytes: name }
      }
      if (!(value instanceof File)) return value
      files.set(++last, value)
      return { __file: last }
    })
    await Promise.all([open, ...posted])
    if (socket.readyState !== WebSocket.OPEN) throw new Error('无效的客户端请求')
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      socket.send(text)
    })
  }

  const subscribe = (name: string, accepts: (value: never) => boolean) => (listener: unknown) => {
    if (typeof listener !== 'function') return () => {}
    const hand = (value: unknown) => accepts(value as never) && listener(value)
    const known = listeners.get(name) ?? new Set()
    listeners.set(name, known.add(hand))
    return () => void known.delete(hand)
  }
  const isWindowState = (state?: { maximized: unknown; fullscreen: unknown }) =>
    typeof state?.maximized === 'boolean' && typeof state.fullscreen === 'boolean'

  const saves = `${origin}/${secret}/${crypto.randomUUID()}` // the numbers of another document say nothing of ours
  // To send a text of megabytes takes several times as long as to make it, so a thread of its own does that.
  let sender: Worker | undefined
  const startSender = () => {
    const send = `onmessage = ({ data: [id, text] }) =>
      fetch('${saves}/' + id, { method: 'POST', body: text })
        .then(answer => answer.json())
        .catch(() => ({ refused: '无效的客户端请求' }))
        .then(answer => postMessage({ id, ...answer }))`
    const worker = new Worker(URL.createObjectURL(new Blob([send])))
    worker.onmessage = ({ data }) => settle(data)
    return worker
  }
  const saveState = (serialized: string) =>
    new Promise((resolve, reject) => {
      waiting.set(++last, { resolve, reject })
      sender ??= startSender()
      sender.postMessage([last, serialized])
    })

  // Waits for the disk: the window asks the page for its last save while it may still wait.
  const saveStateSync = (serialized: string) => {
    const request = new XMLHttpRequest()
    request.open('POST', `${saves}/${++last}`, false)
    request.send(serialized)
    const failure = JSON.parse(request.responseText).value as HostError | undefined
    if (failure?.__vocaretError) throw new Error(failure.message)
    return true
  }

  const host = Object.freeze({
    live: true,
    platform,
    nativeTitlebar: true,
    ...Object.fromEntries(
      pushes.map(name => [name, subscribe(name, name === 'onWindowState' ? isWindowState : () => true)]),
    ),
    saveState,
    saveStateSync,
  })
  // Any other member is a call. The back end, which may still be opening, knows which there are.
  const value = new Proxy(host, {
    get: (own, name: string) => Reflect.get(own, name) ?? ((...args: unknown[]) => call(name, ...args)),
  })
  Object.defineProperty(window, 'creatorHost', { value })
  const take = (marks: FileMark[]) =>
    marks.map(({ __file: id }) => {
      const file = files.get(id)
      files.delete(id)
      return file
    })
  Object.defineProperty(window, secret, { value: take })
}
