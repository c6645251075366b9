/*
 * Runs real FFmpeg and Node processes through `execute` and `probe` to check progress, the error
 * messages and the end of a whole process tree. Files lie in a temporary folder that is removed
 * afterwards.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { until } from '../../../test/until.ts'
import { ffmpeg } from '../base/media.ts'
import { execute, probe } from './media.ts'

test('a media program says how far it is and why it failed, and ends with all its children', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'media-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'a.mp4')
  const parts: number[] = []
  // FFmpeg generates two seconds of picture itself, without sound, which is why `audio` is false
  // below. Progress goes to standard output, where `execute` reads it.
  const source = ['-f', 'lavfi', '-i', 'testsrc=s=320x240:d=2', '-pix_fmt', 'yuv420p', '-progress', 'pipe:1', file]
  await execute(ffmpeg, ['-v', 'error', ...source], { duration: 2, onProgress: part => parts.push(part) })
  assert.ok(parts.at(-1)! > 0.9 && parts.at(-1)! <= 1, String(parts))
  const { duration, codec, audio } = await probe(file)
  assert.deepEqual([duration, codec, audio], [2, 'h264', false])

  await assert.rejects(probe(join(folder, 'none.mp4')), /^Error: 媒体处理失败：.*No such file/)
  await assert.rejects(execute(join(folder, 'none'), []), /^Error: 本地媒体引擎无法启动：/)
  await assert.rejects(execute(ffmpeg, [], { signal: AbortSignal.abort() }), { message: '任务已取消' })

  const log = join(folder, 'log')
  // Adds a dot every 10 ms, so the log grows for as long as this grandchild lives.
  const child = `setInterval(() => require('fs').appendFileSync(${JSON.stringify(log)}, '.'), 10)`
  const parent = `require('child_process').spawn(process.execPath, ['-e', ${JSON.stringify(child)}])`
  const stop = new AbortController()
  const run = execute(process.execPath, ['-e', `${parent}; setInterval(() => {}, 1000)`], { signal: stop.signal })
  // Aborting earlier could stop the parent before it has a child, and the test would prove
  // nothing.
  await until('the child runs', () => existsSync(log))
  stop.abort()
  await assert.rejects(run, { message: '任务已取消' })
  await until('the end of the child', async () => {
    const written = readFileSync(log, 'utf8').length
    // A living child would add about twenty dots in this time; an unchanged length means it has
    // ended.
    await pause(200)
    return readFileSync(log, 'utf8').length === written
  })
  // The process prints nothing, so the message falls back to the general reason.
  const slow = execute(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { timeout: 100 })
  await assert.rejects(slow, { message: '媒体处理失败：进程异常退出或超时' })
})
