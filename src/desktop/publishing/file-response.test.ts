import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { pageRange } from '../bridge/server.ts'
import { fileResponse, rangeFor } from './file-response.ts'

test('each server reads byte ranges in its own way', () => {
  const whole = { start: 0, end: 299 }
  const cases: [header: string, page: unknown, publishing: unknown][] = [
    ['bytes=0-', whole, whole],
    ['bytes=10-19', { start: 10, end: 19 }, { start: 10, end: 19 }],
    ['bytes=290-999', { start: 290, end: 299 }, { start: 290, end: 299 }],
    ['bytes=-500', whole, whole],
    ['bytes=-1', { start: 299, end: 299 }, { start: 299, end: 299 }],
    ['BYTES=0-', undefined, whole],
    [' bytes=0- ', undefined, whole],
    ...['bytes=-0', 'bytes=500-', 'bytes=5-3', 'bytes=-', 'bytes=0-1,5-6', 'bytes=a-b', ''].map(
      header => [header, undefined, undefined] as [string, undefined, undefined],
    ),
  ]
  for (const [header, page, publishing] of cases) {
    assert.deepEqual(pageRange(header, 300), page, `page: ${header}`)
    assert.deepEqual(rangeFor(header, 300), publishing, `publishing: ${header}`)
  }
  assert.equal(rangeFor('bytes=0-', 0), undefined)
})

const folder = mkdtempSync(join(tmpdir(), 'media-'))
after(() => rmSync(folder, { recursive: true }))
const film = join(folder, 'film.MP4')
writeFileSync(film, Buffer.alloc(300_000, 'x'))
const ask = (options: RequestInit = {}) => new Request('http://127.0.0.1/kesto-media/output/1', options)

test('a file is answered whole or in part', async () => {
  const head = await fileResponse(film, ask({ method: 'HEAD', headers: { range: 'bytes=0-9' } }))
  assert.deepEqual([head.status, head.headers.get('content-length'), head.body], [200, '300000', null])
  assert.equal(head.headers.get('content-type'), 'video/mp4')

  const part = await fileResponse(film, ask({ headers: { range: 'bytes=299990-' } }))
  assert.deepEqual([part.status, part.headers.get('content-range')], [206, 'bytes 299990-299999/300000'])
  assert.equal(await part.text(), 'x'.repeat(10))

  const beyond = await fileResponse(film, ask({ headers: { range: 'bytes=300000-' } }))
  assert.deepEqual([beyond.status, beyond.headers.get('content-range')], [416, 'bytes */300000'])
  assert.equal((await fileResponse(folder, ask())).status, 404)
  await assert.rejects(fileResponse(join(folder, 'gone.mp4'), ask()))
})

test('a film stops when its owner signs out', async () => {
  let signedIn = true
  const response = await fileResponse(film, ask(), { authorized: () => signedIn })
  const reader = response.body!.getReader()
  assert.ok((await reader.read()).value!.length < 300_000)
  signedIn = false
  await assert.rejects(async () => {
    while (!(await reader.read()).done);
  }, /Account changed/)
  assert.equal((await fileResponse(film, ask(), { authorized: () => signedIn })).status, 403)
})
