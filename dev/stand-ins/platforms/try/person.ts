import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { type BrowserContext, chromium, type Page } from 'playwright-core'
import { findHeadlessBrowser } from '../../../../src/desktop/browser/find-browser.ts'
import { removeFolder } from '../../../../test/remove-folder.ts'
import { PATIENCE } from '../../../../test/until.ts'
import type { Platform, Scenario } from '../scenario.ts'
import { type StandIns, startPlatforms } from '../server/start.ts'

/** A browser as one person has it: its profile stays when it is closed and opened again. */
export async function browserOf(t: TestContext, { browserArguments }: StandIns) {
  const profile = mkdtempSync(join(tmpdir(), 'person-'))
  let context: BrowserContext | undefined
  t.after(async () => {
    await context?.close()
    await removeFolder(profile)
  })
  return async () => {
    await context?.close()
    context = await chromium.launchPersistentContext(profile, {
      executablePath: findHeadlessBrowser(),
      timeout: PATIENCE,
      args: browserArguments,
      viewport: { width: 1180, height: 820 },
      chromiumSandbox: process.getuid?.() !== 0,
    })
    context.setDefaultTimeout(PATIENCE)
    await context.addInitScript('globalThis.__name = named => named') // tsx leaves calls of it in functions
    return context.pages()[0]!
  }
}

/** Somebody with a browser and a video, who has scanned the code of a platform. */
export async function visit(t: TestContext, platform: Platform, change: Partial<Scenario> = {}) {
  const standIns = await startPlatforms({ [platform]: change })
  t.after(standIns.stop)
  const { world, control } = standIns
  const page = await (await browserOf(t, standIns))()
  world.scan(platform, '1001')
  return { page, world, control, scenario: world.scenario[platform], path: makeVideo(t) }
}

function makeVideo(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'video-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const path = join(folder, '手冲咖啡.mp4')
  const source = ['-f', 'lavfi', '-i', 'testsrc2=size=540x960:rate=25:duration=2']
  execFileSync('ffmpeg', ['-v', 'error', ...source, '-pix_fmt', 'yuv420p', path])
  return path
}

/** Clicks where it says so, and chooses a file. */
export async function choose(page: Page, text: string, path: string) {
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.getByText(text).click()])
  await chooser.setFiles(path)
}

export const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

/** Three hours from now, to the minute, and as a field for local time shows it. */
export function later() {
  const time = new Date(Math.ceil(Date.now() / 60_000) * 60_000 + 3 * 3600_000)
  return { time, local: new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 19) }
}
