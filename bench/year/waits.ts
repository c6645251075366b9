import { setTimeout as pause } from 'node:timers/promises'
import { callOf } from '../../src/desktop/browser/connection.ts'
import { load } from './load.ts'
import { attach, end, type Stage } from './stage.ts'

/** What the user waits for, in milliseconds. A script in the page takes the times, while nobody is attached to it. */
export async function waits({ launch }: Stage, folder: string): Promise<Record<string, number>> {
  const starts: number[] = []
  const start = async () => {
    const started = Date.now()
    const application = launch(folder)
    await pause(10_000)
    const attached = await attach(folder)
    starts.push((await attached.page.evaluate<number>(callOf(lastPainted))) - started)
    return { application, ...attached }
  }
  for (let tries = 0; tries < 4; tries++) {
    const { application, leave } = await start()
    await leave()
    await end(application)
  }
  const { application, page, leave } = await start()
  await page.evaluate(`void ${callOf(useScreens)}`)
  await leave()

  const before = load(application)
  const from = Date.now()
  await pause(60_000)
  const { processor } = load(application)
  const busy = ((processor - before.processor) / (Date.now() - from)) * 100

  const again = await attach(folder)
  const found = await again.page.waitForFunction(() => window.found)
  const times = (await found.jsonValue()) as Record<string, number>
  await again.leave()
  return {
    'start to the first list, ms': starts.sort((one, other) => one - other)[2]!,
    ...times,
    'back end busy meanwhile, %': busy,
    'end, ms': await end(application),
  }
}

declare global {
  var found: Record<string, number> | undefined
}

/** Runs in the page: when it had drawn its first list, in milliseconds since 1970. */
const lastPainted = () =>
  new Promise<number>(resolve => {
    const tell = (entries: PerformanceEntryList) => resolve(performance.timeOrigin + entries.at(-1)!.startTime)
    new PerformanceObserver(list => tell(list.getEntries())).observe({
      type: 'largest-contentful-paint',
      buffered: true,
    })
  })

/** Runs in the page, and leaves what it found there. */
async function useScreens(): Promise<void> {
  const times = new Map<string, number[]>()
  const wait = (time: number) => new Promise(resolve => setTimeout(resolve, time))
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)
  const painted = () =>
    new Promise(resolve =>
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = resolve
        port2.postMessage('')
      }),
    )
  const timed = async (name: string, act: () => void, isThere: () => unknown) => {
    const started = performance.now()
    act()
    while (!isThere()) await wait(1)
    await painted()
    times.set(name, [...(times.get(name) ?? []), performance.now() - started])
  }
  const open = (route: string, shown: string) =>
    timed(
      `opening ${route}, ms`,
      () => find(`[data-route=${route}]`)!.click(),
      () => find(shown),
    )

  for (let round = 0; round < 5; round++) {
    await open('tasks', '.works li')
    await wait(700)
    await open('publishQueue', '[role=tab]')
    for (const name of ['已发布', '进行中']) {
      await wait(700)
      const tab = [...document.querySelectorAll<HTMLElement>('[role=tab]')].find(({ textContent }) =>
        textContent!.includes(name),
      )!
      await timed(
        'a tab of the queue, ms',
        () => tab.click(),
        () => find('[role=tab][aria-selected=true]')!.textContent!.includes(name),
      )
    }
    await open('platforms', '.accounts li')
    await wait(700)
    await open('assets', '[data-action=sound-tab]')
    await wait(700)
    await open('ai', '.creations li')
    await wait(700)
  }
  await timed(
    'a new creation, ms',
    () => find('[data-creator=creation-new]')!.click(),
    () => find('textarea.script'),
  )
  await wait(2000)
  find('textarea.script')!.focus()
  for (const letter of '手冲咖啡的水温到底该多高才不会又苦又涩') {
    await wait(300)
    await timed(
      'a letter, ms',
      () => document.execCommand('insertText', false, letter),
      () => true,
    )
  }
  const middle = (all: number[]) => all.toSorted((one, other) => one - other)[all.length >> 1]!
  const [firstOpening] = times.get('opening tasks, ms')!
  const usual = Object.fromEntries([...times].map(([name, all]) => [name, middle(all)]))
  window.found = { 'opening tasks for the first time, ms': firstOpening!, ...usual }
}
