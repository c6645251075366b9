import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import type { System } from '../../../src/desktop/local/types.ts'

export const HOST = 'packs.lanyin.example'

/** Where the store listens, and how it shows who it is. */
export interface StorePlace {
  port: number
  certificate: string
}

/** A network in which the store's name leads to this machine. Nothing else is different from the real one. */
export const networkOf =
  ({ port, certificate }: StorePlace): System['fetch'] =>
  async (url, { headers, signal }) => {
    const { pathname, hostname } = new URL(url)
    const asked = request({
      host: '127.0.0.1',
      port,
      servername: hostname,
      path: pathname,
      ca: certificate,
      headers,
      signal,
    })
    const [answer] = (await once(asked.end(), 'response')) as [IncomingMessage]
    const get = (name: string) => (answer.headers[name] as string | undefined) ?? null
    return { status: answer.statusCode!, url, headers: { get }, body: answer }
  }
