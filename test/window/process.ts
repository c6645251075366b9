import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { until } from './fixture.ts'

export interface Process {
  page: Page
  kill(): Promise<void>
}

/** Starts the application in a process of its own, so that it can be killed as a whole. */
export async function launch(folder: string, server: string): Promise<Process> {
  const port = join(folder, 'Browser', 'DevToolsActivePort')
  rmSync(port, { force: true })
  const env = { VOCARET_PROFILE: folder, LANYIN_SERVER: server, LANYIN_HEADLESS: '1', LANYIN_DEBUGGING_PORT: '0' }
  const child = spawn(process.execPath, ['--import', 'tsx', 'src/desktop/launch.ts'], {
    env: { ...process.env, ...env },
    stdio: 'inherit',
  })
  const kill = async () => {
    if (child.kill('SIGKILL')) await once(child, 'exit')
    await browser.close() // it ends by itself when nobody drives it any more
  }
  let told: string[] = []
  await until(() => existsSync(port) && (told = readFileSync(port, 'utf8').split('\n')).length > 1)
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${told[0]}`)
  return { page: browser.contexts()[0]!.pages()[0]!, kill }
}
