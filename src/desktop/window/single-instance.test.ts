import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { claim } from './single-instance.ts'

const folder = mkdtempSync(join(tmpdir(), 'instance-'))
after(() => rmSync(folder, { recursive: true }))
const isWindows = process.platform === 'win32'

/** A process that dies without closing its socket leaves it behind. */
function leaveSocket(folder: string): string {
  const socket = join(folder, 'instance')
  const dies = 'require("net").createServer().listen(process.argv[1], () => process.kill(process.pid, "SIGKILL"))'
  spawnSync(process.execPath, ['-e', dies, socket])
  assert.ok(existsSync(socket))
  return socket
}

test('later starts show the first one, and one of many takes over from a killed one', async () => {
  if (!isWindows) {
    const lock = `${leaveSocket(folder)}.lock` // of a start that was killed too, before the clock was set back
    mkdirSync(lock)
    utimesSync(lock, new Date(), new Date(Date.now() + 86_400_000))
  }
  let shown = 0
  const starts = await Promise.all(Array.from({ length: 8 }, () => claim(folder, async () => shown++)))
  const [first, ...more] = starts.filter(start => start)
  assert.ok(first && !more.length)
  assert.equal(await claim(folder, async () => {}), undefined)
  assert.ok(shown > 0)
  first.close()
})

test('a start while the first one ends takes over when that is done', async () => {
  let ended = false
  const first = await claim(folder, async () => {
    setImmediate(() => {
      ended = true
      first!.close()
    })
    throw new Error('the browser has ended')
  })
  const next = await claim(folder, async () => {})
  assert.ok(next && ended)
  next.close()
})

test('a folder that can no longer be written is told at once, also after a crash', { skip: isWindows }, async () => {
  const locked = join(folder, 'locked')
  mkdirSync(locked)
  chmodSync(leaveSocket(locked), 0o777)
  chmodSync(locked, 0o555)
  chmodSync(folder, 0o755)
  const isRoot = process.geteuid!() === 0 // who may write everywhere
  if (isRoot) process.seteuid!(65_534)
  try {
    await assert.rejects(
      claim(locked, async () => {}),
      { code: 'EACCES' },
    )
  } finally {
    if (isRoot) process.seteuid!(0)
    chmodSync(locked, 0o755)
  }
})
