import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type IncomingMessage, type RequestOptions, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { kestoMedia } from '../../shared/publishing/publishing-media.ts'
import { createServer } from './server.ts'

const folder = mkdtempSync(join(tmpdir(), 'server-'))
const root = join(folder, 'page')
mkdirSync(root)
writeFileSync(join(root, 'index.html'), 'the page')
writeFileSync(join(folder, 'account.json'), 'a secret')
writeFileSync(join(folder, '春日.mp4'), Buffer.alloc(3 << 20))

const server = createServer(
  root,
  async id => {
    if (id !== 'output-春日') throw new Error('本机媒体文件已失联，请重新导入')
    return join(folder, '春日.mp4')
  },
  {
    cookie: { name: 'lanyin', value: 'key' },
    ready: Promise.resolve(),
    kestoMedia: async ({ url }) => new Response(new URL(url).pathname, { status: 203 }),
    host: () => false,
  },
).listen(0, '127.0.0.1')
await once(server, 'listening')
const { port } = server.address() as AddressInfo
after(() => {
  server.close()
  rmSync(folder, { recursive: true })
})

// Not `fetch`, which tidies paths and names the host itself.
async function ask(path: string, { headers, ...options }: RequestOptions = {}): Promise<[number, IncomingMessage]> {
  const call = request({ port, path, headers: { cookie: 'other=1; lanyin=key', ...headers }, ...options }).end()
  const [response] = (await once(call, 'response')) as [IncomingMessage]
  response.resume()
  return [response.statusCode!, response]
}

test('the page is served, and nothing beside it', async () => {
  const [status, { headers }] = await ask('/?v=1')
  assert.deepEqual([status, headers['content-type']], [200, 'text/html; charset=utf-8'])
  for (const path of ['/../account.json', '/%2e%2e/account.json', '/..%2faccount.json', '/%', '/gone.js'])
    assert.equal((await ask(path))[0], 404, path)
  assert.equal((await ask('/', { method: 'POST' }))[0], 405)
})

test('only the main window gets media, and only under our own name', async () => {
  const media = `/media/${encodeURIComponent('output-春日')}`
  const cover = kestoMedia('cover', '1')
  assert.equal((await ask(media))[0], 200)
  assert.equal((await ask(cover))[0], 203)
  assert.equal((await ask('/media/unknown'))[0], 404)
  for (const path of [media, cover])
    assert.equal((await ask(`${path}?guess`, { headers: { cookie: 'lanyin=guess' } }))[0], 404, path)
  assert.equal((await ask(`${media}?key`, { headers: { cookie: '' } }))[0], 200, 'previews have no cookies')
  for (const host of ['example.com', `example.com:${port}`, '127.0.0.1', 'localhost:1'])
    assert.equal((await ask('/', { headers: { host } }))[0], 404, host)
  assert.equal((await ask('/', { headers: { host: `localhost:${port}` } }))[0], 200)
})

test('a film goes whole to whoever asks for it, in pieces to a player', async () => {
  const media = `/media/${encodeURIComponent('output-春日')}`
  const size = 3 << 20
  const [status, whole] = await ask(media, { headers: { range: 'bytes=0-' } })
  assert.deepEqual([status, whole.headers['content-range']], [206, `bytes 0-${size - 1}/${size}`])
  const [, piece] = await ask(media, { headers: { range: 'bytes=100-', 'sec-fetch-dest': 'video' } })
  assert.equal(piece.headers['content-range'], `bytes 100-${(1 << 20) + 99}/${size}`)
  const [refusal, beyond] = await ask(media, { headers: { range: `bytes=${size}-` } })
  assert.deepEqual([refusal, beyond.headers['content-range']], [416, `bytes */${size}`])
})
