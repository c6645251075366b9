import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { type TestContext, test } from 'node:test'
import { build } from 'esbuild'
import { openWorkshop } from '../../dev/stand-ins/account/workshop.ts'
import { writePageState } from '../../src/desktop/library/page-state.ts'
import type { Task } from '../../src/shared/tasks/task.ts'
import { wasKilled } from '../was-killed.ts'
import { compareLedgers, eachPoint } from './ledgers.ts'

// Publications are stopped at each of their steps. The ledgers decide: a delivery has one post or none, and is paid for
// exactly when it was posted or stood ready for the user's look.

const program = 'build/test/publish-works.mjs'
const EVERY = Number(process.env.LANYIN_STEPS ?? 11)

/** Counts posts, as a platform would. */
async function startLedger(t: TestContext) {
  const posts: string[] = []
  const server = createServer((request, response) => {
    const [, kind, id] = request.url!.split('/')
    if (kind === 'post') posts.push(id!)
    response.end(JSON.stringify(posts))
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  t.after(() => server.close())
  return { posts, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

async function prepare(t: TestContext) {
  await build({
    entryPoints: ['test/publishing/publish-works.ts'],
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    logLevel: 'error',
  })
  const { folder, engine, origin, insight, setBalance } = await openWorkshop(t)
  await setBalance(1_000_000)
  const ids = ['a', 'b', 'c']
  for (const id of ids) {
    const file = join(engine.root, `${id}.mp4`)
    writeFileSync(file, id)
    engine.state.files[id] = file
    engine.state.tasks.push({ id, outputId: id, operation: 'render', status: 'succeeded', payload: {} } as Task)
  }
  const works = ids.map(id => ({ id, outputId: id, projectId: 'p', title: id, created_at: 1, type: '', status: '' }))
  await writePageState(engine, { projects: [{ id: 'p', name: '咖啡', created_at: 1 }], works })
  await engine.save()
  const { posts, address } = await startLedger(t)

  async function run(home: string, role: string, step = 0): Promise<string> {
    const child = spawn(process.execPath, [program, home, origin, address, role, String(step)], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const [said, [code, signal]] = await Promise.all([text(child.stdout), once(child, 'exit')])
    if (role === 'killed' && wasKilled(code, signal)) return 'SIGKILL'
    assert.equal(code, 0, `${role} at ${step}`)
    return said
  }

  /** Stops at one step, lets the user go on, and compares the ledgers. */
  async function tryOut(role: 'killed' | 'lossy', step: number): Promise<void> {
    const home = mkdtempSync(join(tmpdir(), 'publish-'))
    try {
      cpSync(folder, home, { recursive: true })
      await run(home, role, step)
      await run(home, 'user', step)
      const countPosts = (id: string) => posts.filter(post => post === id).length
      compareLedgers(home, await insight(), countPosts, `${role} at step ${step}`)
    } finally {
      rmSync(home, { recursive: true, force: true })
    }
  }
  const whole = mkdtempSync(join(tmpdir(), 'publish-'))
  cpSync(folder, whole, { recursive: true })
  mkdirSync(whole, { recursive: true })
  t.after(() => rmSync(whole, { recursive: true, force: true }))
  return { tryOut, steps: async (role: string) => Number(await run(whole, role, 1e6)), posts }
}

test('whatever stops a publication: one post or none, paid once or not at all', async t => {
  const { tryOut, steps, posts } = await prepare(t)
  const count = await steps('killed')
  assert.deepEqual(posts.length, 3)
  const points = Array.from({ length: count }, (_, step) => step).filter(step => step % EVERY === 0)
  await eachPoint(points, tryOut)
  t.diagnostic(`${count} steps, ${points.length} of them tried in each way`)
})
