import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { builtPage } from '../built-page.ts'
import { program } from '../program.ts'
import { until } from '../until.ts'
import { drivenPage, forgetPort } from './drive.ts'

export interface Process {
  page: Page
  kill(): Promise<void>
}

/** Starts the application in a process of its own, so that it can be killed as a whole. */
export async function launch(folder: string, server: string): Promise<Process> {
  await builtPage()
  forgetPort(folder)
  const env = { VOCARET_PROFILE: folder, LANYIN_SERVER: server, LANYIN_HEADLESS: '1', LANYIN_DEBUGGING_PORT: '0' }
  const child = spawn(process.execPath, program('src/desktop/launch.ts'), {
    env: { ...process.env, ...env },
    stdio: 'inherit',
  })
  const lock = join(folder, 'Browser', 'SingletonLock') // a link to nowhere
  const kill = async () => {
    if (child.kill('SIGKILL')) await once(child, 'exit')
    // It ends by itself when nobody drives it any more; until then the next one would only wake it.
    await until('the end of the browser', () => !lstatSync(lock, { throwIfNoEntry: false }))
  }
  const page = await drivenPage(folder)
  await page.waitForFunction(() => !!window.vocaretLive) // the window is there before its scripts
  return { page, kill }
}
