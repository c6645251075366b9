import { lookup } from 'node:dns'
import { isIP, type LookupFunction } from 'node:net'
import type { RequestInit, Response } from 'undici'

const addresses = new Map<string, string>()

/** Requests to a host go to this address, whatever a name server says; its certificate still has to name the host. */
export const fixAddress = (host: string, address: string): void => void addresses.set(host, address)

const find: LookupFunction = (host, options, found) => {
  const address = addresses.get(host)
  if (!address) return lookup(host, options, found)
  const family = isIP(address)
  if (options.all) found(null, [{ address, family }])
  else found(null, address, family)
}

/** The client is large: it is read when something is first asked for, not while the window waits for the start. */
async function readClient() {
  const { default: undici } = await import('undici') // all that a bundled package has
  const { Agent, fetch } = undici
  // Some calls take a quarter of an hour before their first byte, so the only limit is the one a call brings.
  return { fetch, agent: new Agent({ headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 20_000, lookup: find } }) }
}

let client: ReturnType<typeof readClient> | undefined

export interface HttpCall extends Pick<RequestInit, 'method' | 'headers' | 'body'> {
  timeout: number // milliseconds until the last byte of the answer
  signal?: AbortSignal
}

export type HttpClient = (url: string, call: HttpCall) => Promise<Response>

/** One HTTP call. A redirect fails it: what is sent goes to the address that was meant, or nowhere. */
export const http: HttpClient = async (url, { timeout, signal, ...call }) => {
  client ??= readClient()
  const { fetch, agent } = await client
  const limit = AbortSignal.timeout(timeout)
  const stop = signal ? AbortSignal.any([signal, limit]) : limit
  return fetch(url, { ...call, dispatcher: agent, redirect: 'error', signal: stop })
}

/** The answer to a download, which may lie behind redirects. It has no limit of time but the signal. */
export async function openDownload(
  url: string,
  options: { headers?: Record<string, string>; signal?: AbortSignal },
): Promise<Response> {
  client ??= readClient()
  const { fetch, agent } = await client
  return fetch(url, { ...options, dispatcher: agent })
}
