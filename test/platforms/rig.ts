import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { copyFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { testStorage } from '../../dev/stand-ins/account/test-storage.ts'
import { openWorkshop } from '../../dev/stand-ins/account/workshop.ts'
import type { Platform, Scenario } from '../../dev/stand-ins/platforms/scenario.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import { probe } from '../../src/desktop/base/media.ts'
import type { PlatformWindow } from '../../src/desktop/browser/platform-window.ts'
import { writePageState } from '../../src/desktop/library/page-state.ts'
import { openPlatformAccounts } from '../../src/desktop/platforms/accounts/service.ts'
import { readPlatformSettings } from '../../src/desktop/platforms/engine/settings.ts'
import { publishers } from '../../src/desktop/platforms/publishers.ts'
import { openPublishing } from '../../src/desktop/publishing/runtime.ts'
import type { Delivery, DeliveryStatus } from '../../src/shared/publishing/delivery.ts'
import type { DraftContent } from '../../src/shared/publishing/draft.ts'
import type { PublishingOperations } from '../../src/shared/publishing/operations.ts'
import { platformMetadata } from '../../src/shared/publishing/platforms.ts'
import type { Task } from '../../src/shared/tasks/task.ts'
import { builtPage } from '../built-page.ts'
import { until } from '../until.ts'

// The publishing runtime over a stand-in platform, with one account logged in there and finished works at hand.

export const digest = (file: string) => createHash('sha256').update(readFileSync(file)).digest('hex')

/**
 * A clock that can be hurried: nobody sits through three minutes of waiting for an answer that never comes. It leaps from
 * one look to the next, so that a page on a busy machine is looked at, too. Otherwise only the pauses between two looks
 * are short: the limits stay what they are, so that a busy machine keeps to them.
 */
function makeClock(pace: number) {
  /** How many times a pause counts. One that outlives the hurry in which it began no longer does. */
  let hurry = { times: 0 }
  let leapt = 0
  const now = () => performance.now() + leapt
  return {
    now,
    async wait(time: number, signal: AbortSignal) {
      const begun = hurry
      const end = now() + time * begun.times
      await sleep(time / (begun.times ? 30 : pace), undefined, { signal, ref: false }).catch(() => {})
      if (begun === hurry) leapt += Math.max(end - now(), 0)
    },
    /** Lets pauses count so many times; 0 is the end of the hurry. */
    hurry(times: number) {
      if (times) hurry.times = times
      else hurry = { times }
    },
  }
}

export type Rig = Awaited<ReturnType<typeof openRig>>

export async function openRig(t: TestContext, platform: Platform = 'douyin', { pace = 4 } = {}) {
  await builtPage()
  const { world, settingsFile, stop } = await startPlatforms()
  t.after(stop)
  const { engine, account, folder, insight, setBalance } = await openWorkshop(t)
  await setBalance(1000)
  const settings = readPlatformSettings(settingsFile)
  const storage = testStorage(folder)
  const at = { folder: join(folder, 'platforms'), profiles: join(folder, 'profiles') }
  const accounts = openPlatformAccounts({ ...at, settings, account, storage, headless: true })
  const clock = makeClock(pace)
  const windows: PlatformWindow[] = []
  const { openWindow } = accounts
  accounts.openWindow = async (...where) => {
    const window = await openWindow(...where)
    windows.push(window)
    return window
  }
  const runtime = await openPublishing({
    folder: join(folder, 'Publishing'),
    engine,
    account,
    accounts,
    publishers,
    clock,
    dialogs: {} as never,
  })
  t.after(() => runtime.stop())
  const call = <Name extends keyof PublishingOperations>(name: Name, ...args: unknown[]) =>
    runtime.call(name, args) as Promise<ReturnType<PublishingOperations[Name]>>

  await call('addPlatformAccount', platform)
  world.scan(platform, '1001')
  const accountId = await until('the account', async () => (await runtime.snapshot('p')).platformAccounts[0]?.id)

  const works: object[] = []
  /** A finished work with a file of its own. */
  async function addWork(video: string): Promise<string> {
    const id = `work-${works.length + 1}`
    const file = join(engine.root, `${id}.mp4`)
    copyFileSync(video, file)
    // Rounded, its time is another millisecond.
    if (process.platform !== 'win32') execFileSync('touch', ['-d', '2026-01-01 00:00:00.678999950', file])
    engine.state.files[id] = file
    const done = { id, outputId: id, operation: 'render', status: 'succeeded', payload: {}, media: await probe(file) }
    engine.state.tasks.push(done as Task)
    works.push({ id, outputId: id, projectId: 'p', title: id, type: 'vocaret', status: 'success', created_at: 1 })
    await writePageState(engine, { projects: [{ id: 'p', name: '咖啡', created_at: 1 }], works: works as never })
    return id
  }

  /** The user's own cover: a picture of the work itself. */
  async function addCover(workId: string, aspect: 'portrait' | 'landscape') {
    const id = await call('capturePublishCover', workId, 1, aspect)
    return { id, sha256: digest(join(folder, 'Publishing/publishing/covers', `${id}.jpg`)) }
  }

  const deliveries = async () => (await runtime.snapshot('p')).publishing.deliveries as Delivery[]
  const delivery = async (id: string) => (await deliveries()).find(one => one.id === id)!

  /** Waits until nothing happens by itself any more. While the delivery says `hurry`, time flies, and ever faster. */
  function rest(id: string, hurry?: DeliveryStatus): Promise<Delivery> {
    let flies: number | undefined
    return until('the delivery rests', async () => {
      const now = await delivery(id)
      const rests = !runtime.publisher.active.has(id) && now.status !== 'queued'
      flies = now.status === hurry && !rests ? (flies ?? Date.now()) : undefined
      clock.hurry(flies === undefined ? 0 : 2 ** ((Date.now() - flies) / 2500))
      return rests ? now : undefined
    })
  }

  /** Publishes a work as the user would. */
  async function start(workId: string, draft: DraftContent, { look = false } = {}): Promise<string> {
    const price = { billingQuote: { unitPrice: 2, priceVersion: 1 }, reviewBeforePublish: look }
    const [id] = await call('publishWork', workId, { ...draft, accountIds: [accountId] }, price)
    return id!
  }
  const publish = async (
    workId: string,
    draft: DraftContent,
    { look, hurry }: { look?: boolean; hurry?: DeliveryStatus } = {},
  ) => rest(await start(workId, draft, { look }), hurry)

  /** The user has looked into the list of works on the platform, and frees the account's place. */
  async function settle({ id }: Delivery): Promise<void> {
    const posted = world.posts.length > 0
    const { status } = await delivery(id)
    // The page may confirm the post by itself just now.
    const isConfirmed = async (error: Error) => {
      if ((await delivery(id)).status !== 'published') throw error
    }
    if (status === 'unknown' && posted) await call('reconcilePublish', id, true).catch(isConfirmed)
    else if (status !== 'published') await call('cancelPublish', id)
    if (status === 'unknown' && !posted) {
      await call('reconcilePublish', id, false)
      await call('cancelPublish', id)
    }
    world.posts.length = 0
  }

  /** Open pages hear of a change a little later: one that has asked three times since then knows of it. */
  async function followed(): Promise<void> {
    const before = new Map(world.looks)
    const knows = () => [...world.looks].some(([page, looks]) => looks >= (before.get(page) ?? 0) + 3)
    await until('the page knows', () => knows() || windows.every(({ closed }) => closed))
  }

  const scenario = world.scenario[platform]
  scenario.uploadTime = 200
  const calm = { ...scenario }
  const set = (changes: Partial<Scenario>) => Object.assign(scenario, calm, changes)
  /** Whether posts may go through the services of the platform's page. */
  const useServices = (on: boolean) => {
    settings.publishing[`${platformMetadata[platform].records.prefix}ApiEnabled`] = on
  }
  return {
    world,
    platform,
    set,
    useServices,
    settings,
    folder,
    engine,
    runtime,
    call,
    clock,
    windows,
    insight,
    accountId,
    addWork,
    addCover,
    settle,
    followed,
    start,
    publish,
    rest,
    delivery,
  }
}

export function makeVideo(folder: string, size = '540x960'): string {
  const file = join(folder, `手冲咖啡-${size}.mp4`)
  const source = ['-f', 'lavfi', '-i', `testsrc2=size=${size}:rate=25:duration=2`]
  execFileSync('ffmpeg', ['-v', 'error', '-y', ...source, '-pix_fmt', 'yuv420p', file])
  return file
}
