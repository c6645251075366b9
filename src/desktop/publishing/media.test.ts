/*
 * Drives mediaResponses with made-up sources and checks the status or text of each answer. Two
 * switches, `signedIn` and `isThere`, are shared with the sources and the session, so the order of
 * the requests matters.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { temporary } from '../../../test/works/open.ts'
import { kestoMedia, type PublishingMedia } from '../../shared/publishing/publishing-media.ts'
import { mediaResponses } from './media.ts'

test('media are answered to who is signed in, and what is not theirs is not there', async t => {
  // 32 hexadecimal characters, the shortest id that the handler accepts.
  const own = 'a'.repeat(32)
  const file = join(temporary(t), 'a.jpg')
  writeFileSync(file, 'cover')
  let signedIn = true
  let isThere = true
  // Throws for a strange id as for a vanished work; the handler turns either into a 404.
  const find = (id: string) => {
    if (id !== own || !isThere) throw new Error('封面不属于当前账号')
    return file
  }
  const sources = {
    cover: find,
    work: find,
    avatar: () => undefined,
    thumbnail: async () => file,
    picture: (id: string) => (id === own ? Buffer.from('live') : undefined),
    // The work vanishes while its preview is being made, so the handler's second lookup fails
    // although a file was returned.
    async preview() {
      isThere = false
      return file
    },
  }
  // Signed out, there is no session at all, rather than one whose check says no.
  const answer = mediaResponses(sources, () => (signedIn ? () => signedIn : undefined))
  const ask = (kind: PublishingMedia, id = own, method = 'GET') =>
    answer(new Request(`http://127.0.0.1${kestoMedia(kind, id, 7)}`, { method }))

  assert.equal(await (await ask('cover')).text(), 'cover')
  assert.equal(await (await ask('publish-preview')).text(), 'live')
  // `output-preview` comes last because it clears `isThere` for good. `toString` exists on every
  // object by inheritance and must not pass for a kind of media.
  const statuses = [
    [ask('cover', own, 'POST'), 405],
    [ask('cover', own.toUpperCase()), 404],
    [ask('cover', 'b'.repeat(32)), 404],
    [ask('publish-preview', 'b'.repeat(32)), 404],
    [ask('platform-avatar'), 404],
    [answer(new Request(`http://127.0.0.1/kesto-media/toString/${own}`)), 404],
    [ask('output-preview'), 404],
  ] as const
  for (const [response, status] of statuses) assert.equal((await response).status, status)
  signedIn = false
  // The same POST gave 405 before: the session is asked ahead of the method.
  assert.equal((await ask('cover', own, 'POST')).status, 403)
})
