import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { type TestContext, test } from 'node:test'
import { buildDesktop } from '../../dev/build/build.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../../dev/stand-ins/account/store.ts'
import { askControl } from '../../dev/stand-ins/account/workshop.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import { openBackEnd } from '../../src/desktop/application.ts'
import { writePageState } from '../../src/desktop/library/page-state.ts'
import type { Delivery } from '../../src/shared/publishing/delivery.ts'
import { type PlatformId, platformIds } from '../../src/shared/publishing/platforms.ts'
import type { Task } from '../../src/shared/tasks/task.ts'
import { builtPage } from '../built-page.ts'
import { removeFolder } from '../remove-folder.ts'
import { until } from '../until.ts'
import { wasKilled } from '../was-killed.ts'
import { video } from '../works/open.ts'
import { isPostOf } from './bring-to-end.ts'
import { compareLedgers, eachPoint } from './ledgers.ts'

// The same as `killed.test.ts` with everything real: the whole back end, browsers, and the platforms as they stand in, all
// at once.

const program = 'build/desktop/publish-on-platform.js'
const PLATFORMS = (process.env.LANYIN_PLATFORM?.split(',') ?? platformIds) as PlatformId[]
const STEPS = (process.env.LANYIN_STEPS ?? '200').split(',').map(Number)

async function prepare(t: TestContext) {
  await Promise.all([
    builtPage(),
    buildDesktop({ entryPoints: { 'publish-on-platform': 'test/publishing/publish-on-platform.ts' } }),
  ])
  const services = await startServices({ faults: true })
  const platforms = await startPlatforms()
  const folder = mkdtempSync(join(tmpdir(), 'publish-'))
  t.after(async () => {
    await Promise.all([services.stop(), platforms.stop()])
    await removeFolder(folder)
  })

  const { engine, account, operations, close } = await openBackEnd({
    folder,
    server: services.origin,
    platforms: platforms.settingsFile,
    headless: true,
    dialogs: {} as never,
    url: id => id,
  })
  await account.login(DEMO_USER.email, DEMO_USER.password)
  const ids = ['a', 'b']
  for (const id of ids) {
    engine.state.files[id] = await video(engine.root, `${id}.mp4`)
    const done = { id, outputId: id, operation: 'render', status: 'succeeded', payload: {} }
    engine.state.tasks.push(done as Task)
  }
  const works = ids.map(id => ({ id, outputId: id, projectId: 'p', title: id, created_at: 1, type: '', status: '' }))
  await writePageState(engine, { projects: [{ id: 'p', name: '咖啡', created_at: 1 }], works })
  for (const platform of PLATFORMS) {
    await operations.publishingCall.run('addPlatformAccount', [platform])
    platforms.world.scan(platform, '1001')
  }
  await until('the accounts', async () => {
    const { platformAccounts, bilibiliPartitions } = await operations.publishingSnapshot.run('p')
    const lists = !PLATFORMS.includes('bilibili') || bilibiliPartitions?.length
    return platformAccounts.length === PLATFORMS.length && lists
  })
  await close()

  async function run(home: string, role: string, step = 0): Promise<string> {
    const args = [home, services.origin, platforms.settingsFile, platforms.control, role, String(step)]
    const child = spawn(process.execPath, [program, ...args], { stdio: ['ignore', 'pipe', 'inherit'] })
    const [said, [code, signal]] = await Promise.all([text(child.stdout), once(child, 'exit')])
    if (role === 'killed' && wasKilled(code, signal)) return 'SIGKILL'
    assert.equal(code, 0, `${role} at ${step}`)
    return said
  }

  /** Answers how many steps there were, or how it ended. */
  async function tryOut(role: 'killed' | 'lossy', step: number): Promise<string> {
    const home = mkdtempSync(join(tmpdir(), 'publish-'))
    try {
      cpSync(folder, home, { recursive: true })
      const end = await run(home, role, step)
      await run(home, 'user', step)
      const countPosts = (_: string, delivery?: Delivery) =>
        platforms.world.posts.filter(post => delivery && isPostOf(post, delivery)).length
      compareLedgers(home, await askControl(services.origin, 'insight'), countPosts, `${role} at step ${step}`)
      return end
    } finally {
      await removeFolder(home)
    }
  }
  return { tryOut, posts: platforms.world.posts }
}

test('whatever stops publications to all platforms at once: one post or none, paid once or not at all', async t => {
  const { tryOut, posts } = await prepare(t)
  const count = await tryOut('lossy', 99_999)
  assert.equal(posts.length, PLATFORMS.length + 1)
  await eachPoint(STEPS, tryOut, 2)
  t.diagnostic(`${count} steps, ${STEPS.length} of them tried in each way`)
})
