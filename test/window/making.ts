import type { Page } from 'playwright-core'
import { until } from '../until.ts'

/** All tasks, as the page knows them. */
export const tasksOf = (page: Page) =>
  page.evaluate(() =>
    window.vocaretLive.resources.tasks.map(
      ({ id, operation, internal, remoteId, status, stage, progress, message }) => {
        return { id, operation, internal, isSent: !!remoteId, status, stage, progress, message }
      },
    ),
  )

type Seen = Awaited<ReturnType<typeof tasksOf>>[number]

/** Waits until so many tasks are as they should be: what the user has asked for, unless said otherwise. */
export async function reached(page: Page, wanted: Partial<Seen>, count = 1): Promise<void> {
  let tasks: Seen[] = []
  const is = Object.entries({ internal: false, ...wanted }) as [keyof Seen, unknown][]
  await until(
    `${count} × ${JSON.stringify(wanted)}`,
    async () => {
      tasks = await tasksOf(page)
      return tasks.filter(task => is.every(([name, value]) => task[name] === value)).length >= count
    },
    () => tasks,
  )
}
