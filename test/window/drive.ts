import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { PATIENCE, until } from '../until.ts'

const portFile = (profile: string) => join(profile, 'Browser', 'DevToolsActivePort')

/** What an earlier start has left there leads nowhere. */
export const forgetPort = (profile: string): void => rmSync(portFile(profile), { force: true })

/** The page of the application that keeps its data in this folder, in the hands of a test. */
export async function drivenPage(profile: string): Promise<Page> {
  const file = portFile(profile)
  const told = () => existsSync(file) && /^\d+(?=\n)/.exec(readFileSync(file, 'utf8'))?.[0]
  const port = await until('a browser', told)
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: PATIENCE })
  const page = await until('its page', () => browser.contexts()[0]!.pages()[0])
  page.setDefaultTimeout(PATIENCE)
  return page
}

/** Waits for a notice of the page. It goes by itself, but its text stays until the next one. */
export const told = (page: Page, text: string) =>
  page.waitForSelector(`#status:has-text("${text}")`, { state: 'attached' })
