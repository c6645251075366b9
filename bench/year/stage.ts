import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { buildDesktop } from '../../dev/build/build.ts'
import { buildInPage } from '../../dev/build/build-in-page.ts'
import { buildPage } from '../../dev/build/build-page.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { startPlatforms } from '../../dev/stand-ins/platforms/server/start.ts'
import { lastingPort } from '../../src/desktop/base/ports.ts'
import { drivenPage, forgetPort } from '../../test/window/drive.ts'

export type Stage = Awaited<ReturnType<typeof openStage>>

/** All servers, and the application as a program of its own. The place keeps them from one run to the next. */
export async function openStage(place: string) {
  mkdirSync(place, { recursive: true })
  const portFile = join(place, 'port') // a person of another server is somebody else
  const port = existsSync(portFile) ? Number(readFileSync(portFile, 'utf8')) : await lastingPort()
  writeFileSync(portFile, String(port))
  const [services, platforms] = await Promise.all([
    startServices({ file: join(place, 'store.json'), port }),
    startPlatforms(),
    buildPage(),
    buildInPage(),
    buildDesktop(),
  ])
  return {
    world: platforms.world,
    /** Nobody is attached to its page: who drives one hears all that it is told, and slows it down. */
    launch(folder: string): ChildProcess {
      forgetPort(folder)
      return spawn(process.execPath, ['build/desktop/launch.js'], {
        env: {
          ...process.env,
          VOCARET_PROFILE: folder,
          LANYIN_SERVER: services.origin,
          LANYIN_PAYMENTS: services.paymentGateway,
          LANYIN_PLATFORMS: platforms.settingsFile,
          LANYIN_DEBUGGING_PORT: '0',
          LANYIN_HEADLESS: '1',
        },
        stdio: 'inherit',
      })
    },
    stop: () => Promise.all([services.stop(), platforms.stop()]),
  }
}

/** The page of a started application, until `leave`. */
export async function attach(folder: string): Promise<{ page: Page; leave(): Promise<void> }> {
  const page = await drivenPage(folder)
  await page.waitForFunction(
    () =>
      document.querySelector('#account-username')?.checkVisibility() ||
      document.querySelector('[data-route=ai]')?.checkVisibility(),
  )
  return { page, leave: () => page.context().browser()!.close() }
}

/** Ends the application as the system does; answers how long that takes, in milliseconds. */
export async function end(application: ChildProcess): Promise<number> {
  const began = performance.now()
  const ended = once(application, 'exit')
  application.kill('SIGTERM')
  await ended
  return performance.now() - began
}
