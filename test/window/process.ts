import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, lstatSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { builtPage } from '../built-page.ts'
import { PATIENCE, until } from '../until.ts'

export interface Process {
  page: Page
  kill(): Promise<void>
}

/** Starts the application in a process of its own, so that it can be killed as a whole. */
export async function launch(folder: string, server: string): Promise<Process> {
  await builtPage()
  const port = join(folder, 'Browser', 'DevToolsActivePort')
  rmSync(port, { force: true })
  const env = { VOCARET_PROFILE: folder, LANYIN_SERVER: server, LANYIN_HEADLESS: '1', LANYIN_DEBUGGING_PORT: '0' }
  const child = spawn(process.execPath, ['--import', 'tsx', 'src/desktop/launch.ts'], {
    env: { ...process.env, ...env },
    stdio: 'inherit',
  })
  const lock = join(folder, 'Browser', 'SingletonLock') // a link to nowhere
  const kill = async () => {
    if (child.kill('SIGKILL')) await once(child, 'exit')
    // It ends by itself when nobody drives it any more; until then the next one would only wake it.
    await until('the end of the browser', () => !lstatSync(lock, { throwIfNoEntry: false }))
  }
  let told: string[] = []
  await until('a browser', () => existsSync(port) && (told = readFileSync(port, 'utf8').split('\n')).length > 1)
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${told[0]}`)
  const page = browser.contexts()[0]!.pages()[0]!
  page.setDefaultTimeout(PATIENCE)
  await page.waitForFunction(() => !!window.vocaretLive) // the window is there before its scripts
  return { page, kill }
}
