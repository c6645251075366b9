// From the start of the application to its painted page, against the same browser opening an empty window.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { buildDesktop } from '../dev/build/build.ts'
import { buildPage } from '../dev/build/build-page.ts'
import { Browser } from '../src/desktop/browser/browser.ts'
import { callOf } from '../src/desktop/browser/connection.ts'

const ROUNDS = 7
const LIMIT = 1.2
const headless = process.platform === 'linux' && !process.env.DISPLAY
const folder = mkdtempSync(join(tmpdir(), 'bench-'))

/** Runs in a page: when it was first painted, in milliseconds since 1970. */
const painted = () =>
  new Promise<number>(resolve => {
    const tell = (entries: PerformanceEntryList) => entries[0] && resolve(performance.timeOrigin + entries[0].startTime)
    new PerformanceObserver(list => tell(list.getEntries())).observe({ type: 'paint', buffered: true })
  })

async function application(): Promise<number> {
  const profile = join(folder, 'application')
  const portFile = join(profile, 'Browser', 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  rmSync(join(profile, 'instance'), { force: true }) // the last one was killed: asking after it takes a moment
  const started = Date.now()
  const process = spawn(globalThis.process.execPath, ['build/desktop/launch.js'], {
    env: {
      ...globalThis.process.env,
      VOCARET_PROFILE: profile,
      LANYIN_HEADLESS: headless ? '1' : '',
      LANYIN_DEBUGGING_PORT: '0',
    },
    stdio: 'inherit',
  })
  while (!existsSync(portFile)) await pause(100)
  await pause(3000) // whoever looks on earlier slows the start down
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${readFileSync(portFile, 'utf8').split('\n')[0]}`)
  const [page] = browser.contexts()[0]!.pages()
  const time = (await page!.evaluate<number>(callOf(painted))) - started
  const ended = once(process, 'exit')
  process.kill('SIGKILL') // the browser ends with it
  await ended
  await pause(500)
  return time
}

const empty = createServer((_, response) => {
  response.setHeader('content-type', 'text/html').end('<!doctype html><body style="background:#17201c">')
}).listen(0, '127.0.0.1')
await once(empty, 'listening')

async function emptyWindow(): Promise<number> {
  const started = Date.now()
  const url = `http://127.0.0.1:${(empty.address() as AddressInfo).port}/`
  const browser = await Browser.start({ profile: join(folder, 'empty'), headless, args: [`--app=${url}`] })
  await once(empty, 'request')
  await pause(3000)
  const [page] = browser.pages.values()
  const time = (await page!.run(painted)) - started
  await browser.end()
  return time
}

const median = (times: number[]): number => times.sort((a, b) => a - b)[times.length >> 1]!

await Promise.all([buildPage(), buildDesktop()])
const times = { application: [] as number[], empty: [] as number[] }
await application() // a first start makes the profiles
await emptyWindow()
for (let round = 0; round < ROUNDS; round++) {
  times.application.push(await application())
  times.empty.push(await emptyWindow())
}
empty.close()
rmSync(folder, { recursive: true, force: true, maxRetries: 5 })

const [ours, reference] = [median(times.application), median(times.empty)]
const ratio = ours / reference
console.log(
  `start to painted page: ${Math.round(ours)} ms, an empty window of the same browser: ${Math.round(reference)} ms`,
)
console.log(`ratio ${ratio.toFixed(2)}, aim: at most ${LIMIT}`)
if (ratio > LIMIT) process.exitCode = 1
