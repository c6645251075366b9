// Puts `creatorHost` into the page before the page's first script. The text of this function is sent there: it can use
// nothing from outside but its settings.

export interface HostSettings {
  origin: string
  /** Where the host listens, and the name under which it finds picked files in the page: known to nobody else. */
  secret: string
  platform: string
  members: string[]
  pushes: Record<string, string>
}

/** Stands for a File, which can't travel: the host asks the browser for its path. */
export interface FileMark {
  __file: number
}

export function hostScript({ origin, secret, platform, members, pushes }: HostSettings): void {
  if (window !== top || location.origin !== origin) return

  const waiting = new Map<number, { resolve(value: unknown): void; reject(failure: unknown): void }>()
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  const files = new Map<number, File>()
  const way = `/${secret}/${crypto.randomUUID()}` // numbers count anew in every document
  let last = 0

  const socket = new WebSocket(origin.replace('http', 'ws') + way)
  const open = new Promise<void>(resolve => {
    socket.onopen = () => resolve()
    socket.onclose = () => {
      resolve()
      for (const { reject } of waiting.values()) reject(new Error('无效的客户端请求'))
      waiting.clear()
    }
  })
  socket.onmessage = ({ data }) => {
    const { id, value, refused, push } = JSON.parse(data)
    if (push) {
      for (const listener of [...(listeners.get(push) ?? [])]) listener(value)
      return
    }
    const call = waiting.get(id)
    waiting.delete(id)
    if (refused) call?.reject(new Error(refused))
    else if (value?.__vocaretError) {
      const { message, code, status, balance, required, unitPrice, priceVersion, retryAfter } = value
      call?.reject({ message, code, status, balance, required, unitPrice, priceVersion, retryAfter })
    } else call?.resolve(value)
  }

  const mark = (_: string, value: unknown) => {
    if (!(value instanceof File)) return value
    files.set(++last, value)
    return { __file: last }
  }
  const call = async (member: string, ...args: unknown[]) => {
    const id = ++last
    const text = JSON.stringify([id, member, args], mark)
    await open
    if (socket.readyState !== WebSocket.OPEN) throw new Error('无效的客户端请求')
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      socket.send(text)
    })
  }

  const subscribe = (channel: string, accepts: (value: never) => boolean) => (listener: unknown) => {
    if (typeof listener !== 'function') return () => {}
    const hand = (value: unknown) => accepts(value as never) && listener(value)
    const known = listeners.get(channel) ?? new Set()
    listeners.set(channel, known.add(hand))
    return () => void known.delete(hand)
  }
  const isWindowState = (state?: { maximized: unknown; fullscreen: unknown }) =>
    typeof state?.maximized === 'boolean' && typeof state.fullscreen === 'boolean'

  // Waits for the disk: the window asks the page for its last save while it may still wait.
  const saveStateSync = (serialized: string) => {
    const request = new XMLHttpRequest()
    request.open('POST', `${way}/${++last}`, false)
    request.send(serialized)
    const { ok, message } = JSON.parse(request.responseText)
    if (!ok) throw new Error(message || '草稿保存失败')
    return true
  }

  const host = {
    live: true,
    platform,
    nativeTitlebar: true,
    saveStateSync,
    ...Object.fromEntries(members.map(member => [member, (...args: unknown[]) => call(member, ...args)])),
    ...Object.fromEntries(
      Object.entries(pushes).map(([member, channel]) => [
        member,
        subscribe(channel, member === 'onWindowState' ? isWindowState : () => true),
      ]),
    ),
  }
  Object.defineProperty(window, 'creatorHost', { value: Object.freeze(host) })
  const take = (marks: FileMark[]) =>
    marks.map(({ __file: id }) => {
      const file = files.get(id)
      files.delete(id)
      return file
    })
  Object.defineProperty(window, secret, { value: take })
}
