import { mkdir, open, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { hashFile } from '../../base/digest.ts'
import { rm } from '../../base/files.ts'
import type { Download, System } from '../types.ts'

// Tens of gigabytes over the lines that people have: what has come stays, and whatever ends in the middle goes on there.

const RANGE = 8 << 20 // bytes of one request
const SILENCE = 90_000 // milliseconds without a byte
const TRIES = 4 // answers in a row that are of no use
const [PAUSE, LONGEST_PAUSE] = [500, 15_000]

export interface Wanted {
  size: number
  sha256: string
  /** Where it is now: such an address is only good for a while. */
  address(): Promise<string>
}

interface DownloadOptions {
  fetch: System['fetch']
  signal: AbortSignal
  tell?(step: 'loading' | 'lost' | 'checking'): void
  /** For tests. */
  pace?: number
}

/** The connection's fault, not the server's: it is waited for. */
class Lost extends Error {}

export const lose = (cause: unknown): never => {
  throw new Lost('网络连接失败，下载断点已保留，可稍后重试', { cause })
}

const sizeOf = (file: string) =>
  stat(file).then(
    ({ size }) => size,
    () => 0,
  )

/** Fetches a file, or what is missing of it, and believes only its digest. */
export async function download(wanted: Wanted, file: string, options: DownloadOptions): Promise<void> {
  const { signal, tell = () => {} } = options
  await mkdir(dirname(file), { recursive: true })
  for (let tries = 1; ; tries++) {
    if ((await sizeOf(file)) > wanted.size) await rm(file)
    await fetchRest(wanted, file, options)
    tell('checking')
    if ((await hashFile(file, signal)) === wanted.sha256) return
    await rm(file)
    if (tries === 2) throw new Error('下载的资源校验失败，请稍后重试')
  }
}

async function fetchRest({ size, address }: Wanted, file: string, options: DownloadOptions): Promise<void> {
  const { signal, tell = () => {}, pace = 1 } = options
  let from = await sizeOf(file)
  let url: string | undefined
  tell('loading')
  for (let [useless, waits] = [0, 0]; from < size; ) {
    const before = from
    try {
      signal.throwIfAborted()
      url ??= secure(await address())
      await fetchRange(url, file, { from, to: Math.min(from + RANGE, size), size }, options)
    } catch (error) {
      signal.throwIfAborted()
      url = undefined
      if ((await sizeOf(file)) <= before) {
        if (!(error instanceof Lost) && ++useless === TRIES) throw error
        if (error instanceof Lost) tell('lost')
        await pause(pace * Math.min(PAUSE * ++waits, LONGEST_PAUSE), undefined, { signal })
      }
    }
    from = await sizeOf(file)
    if (from > before) {
      ;[useless, waits] = [0, 0]
      tell('loading')
    }
  }
}

function secure(url: string): string {
  if (!url.startsWith('https://')) throw new Error('资源地址必须使用 HTTPS')
  return url
}

interface Range {
  from: number
  to: number
  size: number
}

/** Adds one range to a file. A server that knows none sends the whole file, of which only what is missing is taken. */
async function fetchRange(url: string, file: string, range: Range, { fetch, signal }: DownloadOptions): Promise<void> {
  const silence = new AbortController()
  const limit = setTimeout(() => silence.abort(new Lost('下载连接长时间没有数据')), SILENCE)
  const stop = AbortSignal.any([signal, silence.signal])
  try {
    const headers = { Range: `bytes=${range.from}-${range.to - 1}` }
    const answer = await fetch(url, { headers, signal: stop }).catch(lose)
    const to = expected(answer, range)
    const isWhole = answer.status === 200
    const breakOff = (cause?: unknown): never => {
      // Where all of it comes again at each try, it isn't tried for ever.
      throw new (isWhole ? Error : Lost)('下载连接中断，已保留断点', { cause })
    }
    const handle = await open(file, 'a')
    try {
      let at = isWhole ? 0 : range.from
      const pieces = answer.body![Symbol.asyncIterator]()
      for (;;) {
        const { done, value } = await pieces.next().catch(breakOff)
        if (done) break
        limit.refresh()
        const missing = value.subarray(Math.max(0, range.from - at))
        at += value.length
        if (at > to) throw new Error('下载内容超出清单大小')
        await handle.appendFile(missing)
      }
      if (at === 0 || at === range.from) throw new Error('下载连接未返回数据')
      if (at < to) breakOff()
    } finally {
      await handle.close()
    }
  } finally {
    clearTimeout(limit)
    silence.abort() // what of the answer nobody reads
  }
}

/** Where an answer ends, if it is the one that was asked for. */
function expected({ status, url, headers, body }: Download, { from, to, size }: Range): number {
  if (!url.startsWith('https://')) throw new Error('下载地址未使用 HTTPS')
  if (status < 200 || status > 299) throw new Error(`下载服务返回 ${status}`)
  if ((status !== 200 && status !== 206) || !body) throw new Error('下载响应无效')
  if (status === 200) {
    if (Number(headers.get('content-length')) !== size) throw new Error('下载响应无效') // a page, not the file
    return size
  }
  const [, first, last, total] = headers.get('content-range')?.match(/^bytes (\d+)-(\d+)\/(\d+)$/) ?? []
  if (Number(first) !== from || Number(last) >= to || Number(total) !== size) throw new Error('下载断点响应不匹配')
  return Number(last) + 1
}
