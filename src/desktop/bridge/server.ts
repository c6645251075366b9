import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createServer as createHttpServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { extname, join, resolve, sep } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { rangeFor } from '../base/byte-range.ts'

// Serves the page and its media to the main window, and nothing to anybody else on this machine.

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.jpg': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.srt': 'application/x-subrip; charset=utf-8',
  '.vtt': 'text/vtt; charset=utf-8',
  '.wasm': 'application/wasm',
  '.ttf': 'font/ttf',
}

// No `allow-popups`: the browser itself refuses every new window that a script or a link asks for.
const SANDBOX = 'sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads'

// A browser has six connections to a host. A film that loads ahead would keep one busy; short answers free it.
const PLAYER_PIECE = 1 << 20

export interface ServerOptions {
  /**
   * The cookie that only the main window holds; media go to nobody else. Previews live in frames of an origin of their
   * own, without cookies, so the value may stand behind an address instead.
   */
  cookie: { name: string; value: string }
  /** The page's scripts wait for this: what can be seen before they run is there at once. */
  ready: Promise<unknown>
  /** Media of publishing. */
  kestoMedia(request: Request): Promise<Response>
  /** Takes the requests of the page's way to the back end; false for all others. */
  host(request: IncomingMessage, response: ServerResponse): boolean
}

/** `root` holds page files only; `mediaFile` gives the file of a media id or fails. */
export function createServer(
  root: string,
  mediaFile: (id: string) => Promise<string>,
  { cookie, ready, kestoMedia, host }: ServerOptions,
): Server {
  const folder = resolve(root)
  const own = `${cookie.name}=${cookie.value}`

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    if (!calledByName(request)) return response.writeHead(404).end()
    if (host(request, response)) return
    if (request.method !== 'GET' && request.method !== 'HEAD') return response.writeHead(405).end()
    const [path = '', key] = request.url!.split(/[?#]/)
    const [, area] = path.split('/')
    if (area !== 'media' && area !== 'kesto-media') return sendFile(request, response, await pageFile(path))
    if (key !== cookie.value && !request.headers.cookie?.split('; ').includes(own)) return response.writeHead(404).end()
    if (area === 'kesto-media') return sendResponse(response, await kestoMedia(webRequest(request)))
    return sendFile(request, response, await mediaFile(decodeURIComponent(path.slice('/media/'.length))))
  }

  async function pageFile(path: string): Promise<string> {
    const file = resolve(join(folder, decodeURIComponent(path)))
    if (file !== folder && !file.startsWith(folder + sep)) throw new Error('outside the page folder')
    if (extname(file) === '.js') await ready
    return (await stat(file)).isDirectory() ? join(file, 'index.html') : file
  }

  return createHttpServer((request, response) => {
    answer(request, response).catch(() => {
      if (response.headersSent) response.destroy()
      else response.writeHead(404).end()
    })
  })
}

/** Another site's name can be pointed at this machine; its requests still carry that name. */
function calledByName({ headers, socket }: IncomingMessage): boolean {
  return headers.host === `127.0.0.1:${socket.localPort}` || headers.host === `localhost:${socket.localPort}`
}

async function sendFile(request: IncomingMessage, response: ServerResponse, file: string): Promise<unknown> {
  const info = await stat(file)
  if (!info.isFile()) return response.writeHead(404).end()
  const { range: asked } = request.headers
  const range = asked === undefined ? { start: 0, end: info.size - 1 } : rangeFor(asked, info.size)
  if (!range) return response.writeHead(416, { 'Content-Range': `bytes */${info.size}` }).end()
  const player = ['video', 'audio'].includes(String(request.headers['sec-fetch-dest']))
  if (asked !== undefined && player) range.end = Math.min(range.end, range.start + PLAYER_PIECE - 1)
  const type = TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
  response.writeHead(asked === undefined ? 200 : 206, {
    'Content-Type': type,
    'Accept-Ranges': 'bytes',
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    'Content-Length': range.end - range.start + 1,
    ...(asked === undefined ? {} : { 'Content-Range': `bytes ${range.start}-${range.end}/${info.size}` }),
    // Previews are documents of an origin of their own, and only fonts have to be allowed to one.
    ...(type.startsWith('font/') ? { 'Access-Control-Allow-Origin': '*' } : {}),
    ...(type.startsWith('text/html') ? { 'Content-Security-Policy': SANDBOX } : {}),
  })
  if (request.method === 'HEAD' || !info.size) return response.end()
  return pipeline(createReadStream(file, range), response)
}

const webRequest = ({ method, url, headers }: IncomingMessage): Request =>
  new Request(new URL(url!, `http://${headers.host}`), {
    method,
    headers: headers.range === undefined ? {} : { range: headers.range },
  })

async function sendResponse(response: ServerResponse, { status, headers, body }: Response): Promise<unknown> {
  response.writeHead(status, Object.fromEntries(headers))
  return body ? pipeline(Readable.fromWeb(body as never), response) : response.end()
}
