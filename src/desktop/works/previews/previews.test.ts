import assert from 'node:assert/strict'
import { appendFileSync, mkdirSync, readdirSync, renameSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from '../../../../test/until.ts'
import { temporary, video } from '../../../../test/works/open.ts'
import { execute, probe } from '../media.ts'
import { MediaPreviews } from './media-previews.ts'
import { PreviewCache } from './preview-cache.ts'

test('what the page can play is served as it is, anything else is made playable once', async t => {
  const folder = temporary(t)
  const directory = join(folder, 'previews')
  let runs = 0
  const counted: typeof execute = (...run) => {
    runs++
    return execute(...run)
  }
  const previews = new MediaPreviews({ directory, execute: counted })
  const plain = await video(folder, 'plain.mp4')
  assert.deepEqual([await previews.file({ path: plain }), runs], [plain, 0])

  const phone = await previews.file({ path: await video(folder, 'phone.mov') })
  const odd = ['-c:v', 'mpeg4', '-vf', 'scale=1601:901,setsar=1', '-an']
  const large = { path: await video(folder, 'large.avi', odd) }
  const [one, two] = await Promise.all([previews.file(large), previews.file(large)])
  assert.deepEqual([one === two, runs], [true, 2])
  const { codec, width, height, audio } = await probe(one)
  assert.deepEqual([codec, width, height, audio], ['h264', 1280, 720, false])
  assert.equal((await probe(phone)).codec, 'h264')
  assert.equal(await new MediaPreviews({ directory, execute: counted }).file(large), one)
  assert.equal(runs, 2, 'another start finds it')

  const thumbnail = await probe(await previews.thumbnail(large))
  assert.deepEqual([thumbnail.codec, thumbnail.width], ['mjpeg', 480])
  appendFileSync(large.path, ' ')
  assert.notEqual(await previews.file(large), one)
  await assert.rejects(previews.file({ ...large, size: 5 }), { message: '视频已移动或变更，请重新选择' })
  writeFileSync(join(folder, 'text.mp4'), 'text')
  await assert.rejects(previews.file({ path: join(folder, 'text.mp4') }), /媒体处理失败/)
})

test('a preview that nobody waits for any more stops and leaves nothing', async t => {
  const folder = temporary(t)
  const directory = join(folder, 'previews')
  let [started, stopped] = [() => {}, 0]
  const running = new Promise<void>(resolve => (started = resolve))
  const endless = (_: string, __: string[], { signal }: { signal?: AbortSignal } = {}) =>
    new Promise<string>((_, reject) => {
      started()
      signal?.addEventListener('abort', () => {
        stopped++
        reject(new Error('任务已取消'))
      })
    })
  const previews = new MediaPreviews({ directory, execute: endless })
  const path = await video(folder, 'a.avi', ['-c:v', 'mpeg4'])
  const [one, other] = [new AbortController(), new AbortController()]
  const asked = [one, other].map(({ signal }) => assert.rejects(previews.file({ path }, { signal }), /预览已取消/))
  await running
  one.abort()
  await asked[0]
  assert.equal(stopped, 0, 'somebody still waits')
  other.abort()
  await asked[1]
  assert.equal(stopped, 1)
  await until('an empty folder', () => !readdirSync(directory).length)
})

test('the cache drops what was longest unused, and only what it made', async t => {
  const folder = temporary(t)
  const directory = join(folder, 'previews')
  mkdirSync(directory)
  let now = Date.now()
  const cache = new PreviewCache(directory, { maxBytes: 250, now: () => now })
  const file = (digit: string) => join(directory, `${digit.repeat(64)}.mp4`)
  const left = () =>
    readdirSync(directory)
      .filter(name => name.endsWith('.mp4'))
      .map(name => name[0])
      .join('')
  for (const digit of 'abcdef') writeFileSync(file(digit), Buffer.alloc(100))
  for (const digit of 'abcde') {
    await cache.record(file(digit))
    now += 1000
  }
  assert.deepEqual(await cache.cleanup(), { removed: 0, bytes: 0 }, 'all were used just now')
  now += 60_000
  await cache.touch(file('a'))
  const release = cache.retain(file('b'))
  utimesSync(file('c'), 1, 1) // somebody else's by now
  assert.deepEqual(await cache.cleanup(), { removed: 2, bytes: 200 })
  assert.equal(left(), 'abcf')
  release()
  now += 31 * 86_400_000
  await cache.cleanup()
  assert.equal(left(), 'cf')

  renameSync(directory, join(folder, 'old'))
  mkdirSync(directory)
  writeFileSync(file('a'), 'a')
  await assert.rejects(cache.record(file('a')), { message: '预览缓存目录已变化' })
})
