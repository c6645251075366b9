import type { ChildProcess } from 'node:child_process'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { newCreation, post, press, publishing, STEPS, writeScript } from './first-video.ts'
import { load } from './load.ts'
import { attach, end, type Stage } from './stage.ts'

/** What the same work costs: how long both sides are busy with it, and what the back end writes. */
export async function work({ launch }: Stage, folder: string): Promise<Record<string, number>> {
  const application = launch(folder)
  const { page } = await attach(folder)
  const look = await watch(application, page)
  const found: Record<string, number> = {}
  const step = async (name: string, act: () => Promise<unknown>) => {
    const [before, started] = [await look(), performance.now()]
    await act()
    const seconds = (performance.now() - started) / 1000
    const after = await rest(look)
    found[`${name}, s`] = seconds
    found[`${name}, ms of the back end`] = after.processor - before.processor
    found[`${name}, ms of the page`] = after.page - before.page
    found[`${name}, MB written`] = after.written - before.written
  }
  await page.waitForFunction(() => window.vocaretLive.ready)
  await pause(30_000) // what only the start needed is given back by then
  const { memory, heap } = await rest(look)
  Object.assign(found, { 'back end after the start, MB': memory, 'heap of the page after the start, MB': heap })

  await newCreation(page)
  await rest(look)
  await step('20 letters', () =>
    page.locator('textarea.script').pressSequentially('手冲咖啡的水温到底该多高才不会又苦又涩呢', { delay: 150 }),
  )
  await writeScript(page, '九十四')
  for (const [at, action] of STEPS.entries())
    await step(action, async () => {
      await press(page, action)
      const next = STEPS[at + 1]
      if (next) await page.waitForSelector(`[data-creator=${next}]:enabled`, { timeout: 300_000 })
      else await page.waitForFunction(() => window.vocaretLocal.state.works.every(work => work.saveState !== 'pending'))
    })
  const seen = await publishing(page)
  const { id } = seen.platformAccounts.find(({ platform }) => platform === 'kuaishou')!
  await step('one post', () => post(page, seen, [id]))
  await end(application)
  return found
}

type Look = Awaited<ReturnType<typeof watch>>

async function watch(application: ChildProcess, page: Page) {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    const of = (name: string) => metrics.find(metric => metric.name === name)!.value
    return { ...load(application), page: of('TaskDuration') * 1000, heap: of('JSHeapUsedSize') / 1e6 }
  }
}

/** Waits until neither side works any more, a minute at most: somebody may be asking all the time. */
async function rest(look: Look) {
  let last = await look()
  for (let tries = 0, quiet = 0; tries < 120 && quiet < 3; tries++) {
    await pause(500)
    const now = await look()
    quiet = now.processor - last.processor + now.page - last.page < 60 ? quiet + 1 : 0
    last = now
  }
  return last
}
