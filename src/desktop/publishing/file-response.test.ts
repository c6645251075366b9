/*
 * Runs fileResponse against a real temporary file and checks status, headers and body. Both tests
 * share one film of 300,000 bytes, written once at load and removed after the last test. The first
 * covers whole, partial and impossible ranges, the second a sign-out in the middle of a body.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { fileResponse } from './file-response.ts'

const folder = mkdtempSync(join(tmpdir(), 'media-'))
after(() => rmSync(folder, { recursive: true }))
const film = join(folder, 'film.MP4')
// Larger than one read of a file stream (64 KiB by default), so the body arrives in several
// chunks.
writeFileSync(film, Buffer.alloc(300_000, 'x'))
const ask = (options: RequestInit = {}) => new Request('http://127.0.0.1/kesto-media/output/1', options)

test('a file is answered whole or in part', async () => {
  // A range counts for GET only, so HEAD reports the full length with status 200.
  const head = await fileResponse(film, ask({ method: 'HEAD', headers: { range: 'bytes=0-9' } }))
  assert.deepEqual([head.status, head.headers.get('content-length'), head.body], [200, '300000', null])
  assert.equal(head.headers.get('content-type'), 'video/mp4')

  // The last byte has index 299999, which leaves 10 bytes from 299990.
  const part = await fileResponse(film, ask({ headers: { range: 'bytes=299990-' } }))
  assert.deepEqual([part.status, part.headers.get('content-range')], [206, 'bytes 299990-299999/300000'])
  assert.equal(await part.text(), 'x'.repeat(10))

  // Index 300000 is the first one past the end.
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
  // Chunks read ahead may still arrive after the sign-out, so reading goes on until the stream
  // fails.
  await assert.rejects(async () => {
    while (!(await reader.read()).done);
  }, /Account changed/)
  assert.equal((await fileResponse(film, ask(), { authorized: () => signedIn })).status, 403)
})
