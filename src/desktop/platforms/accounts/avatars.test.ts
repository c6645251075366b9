import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { testStorage } from '../../../../dev/stand-ins/account/test-storage.ts'
import type { Account } from '../../account/account.ts'
import type { SessionResponse } from '../../browser/session-request.ts'
import { readPlatformSettings } from '../engine/settings.ts'
import { Avatars } from './avatars.ts'
import { isBounded, rasterKind } from './raster.ts'
import { PlatformAccounts } from './store.ts'

const picture = (type: string, size = '320x200'): Buffer =>
  execFileSync('ffmpeg', [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    `testsrc2=size=${size}`,
    '-frames:v',
    '1',
    ...FORMS[type]!,
  ])
const FORMS: Record<string, string[]> = {
  png: ['-c:v', 'png', '-f', 'image2pipe', '-'],
  jpeg: ['-c:v', 'mjpeg', '-f', 'image2pipe', '-'],
  webp: ['-c:v', 'libwebp', '-f', 'webp', '-'],
  gif: ['-f', 'gif', '-'],
}

test('every kind of picture is known by its first bytes, and too large ones are not opened', () => {
  for (const kind of Object.keys(FORMS)) {
    const bytes = picture(kind)
    assert.deepEqual([rasterKind(bytes), isBounded(bytes)], [kind, true])
    assert.equal(isBounded(bytes.subarray(0, 9)), false, `${kind}, cut off`)
  }
  assert.equal(isBounded(picture('png', '4098x2')), false)
  assert.equal(rasterKind(Buffer.from('<svg/>')), undefined)
})

test('an account takes over its picture from the platform alone', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'avatars-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const account = { token: 'token', user: { id: 'anna' }, server: '', revision: 1 } as unknown as Account
  const storage = testStorage(folder)
  const accounts = new PlatformAccounts(folder, account, storage)
  const avatars = new Avatars(folder, accounts, readPlatformSettings(undefined))
  const { id } = accounts.save({ platform: 'douyin' })
  const png = picture('png')
  const answer = (type: string, body: Buffer): SessionResponse => ({ status: 200, type, body })
  const to = (location: string): SessionResponse => ({ status: 302, type: '', body: Buffer.alloc(0), location })
  const host = 'https://p3.douyinpic.com'
  const site: Record<string, SessionResponse> = {
    [`${host}/a.png`]: answer('image/png', png),
    [`${host}/moved`]: to('/a.png'),
    [`${host}/abroad`]: to('https://p3.hdslb.com/a.png'),
    [`${host}/round`]: to('/round'),
    [`${host}/mislabelled`]: answer('image/jpeg', png),
    [`${host}/page`]: answer('text/html', png),
  }
  const take = (url: string, isCurrent = () => true) => avatars.take(id, url, async asked => site[asked]!, isCurrent)
  const refused = ['abroad', 'round', 'mislabelled', 'page', 'a.png#part'].map(path => `${host}/${path}`)
  for (const url of [...refused, 'http://p3.douyinpic.com/a.png', 'https://p3.douyinpic.com:8443/a.png'])
    await take(url)
  await take(`${host}/a.png`, () => false)
  assert.equal(avatars.file(accounts.row(id)), undefined)

  await take(`${host}/moved`)
  const file = avatars.file(accounts.row(id))!
  const small = readFileSync(file)
  assert.deepEqual([small.readUInt32BE(16), small.readUInt32BE(20)], [160, 100])
  await take(`${host}/a.png`)
  assert.equal(avatars.file(accounts.row(id)), file)
  assert.deepEqual(readdirSync(join(file, '..')).length, 1)
  await take(`${host}/mislabelled`)
  assert.equal(accounts.row(id).avatarSource, `${host}/a.png`)
  await avatars.remove(accounts.row(id))
  assert.equal(avatars.file(accounts.row(id)), undefined)
})
