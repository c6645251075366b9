import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { Browser } from './browser.ts'
import type { Session } from './connection.ts'

// The browser can silence a single tab only for an extension, so one goes along with it.

declare global {
  var ready: Promise<true> | undefined
}
declare const setMuted: (targetId: string, muted: boolean) => Promise<unknown>

const extension = fileURLToPath(new URL('sound-extension', import.meta.url))

/** What the browser has to be started with. */
export const SOUND_FLAG = '--enable-unsafe-extension-debugging'

const LOADING = 10_000 // milliseconds

/**
 * Silences every window of a browser, and gives what turns the sound of a single one on and off. An old browser, or one
 * whose owner forbids extensions, keeps its sound.
 */
export async function silence(browser: Browser): Promise<(page: Session, on: boolean) => Promise<unknown>> {
  const worker = await loadExtension(browser).catch(() => undefined)
  return async (page, on) => worker?.run((target, muted) => setMuted(target, muted), page.target.targetId, !on)
}

async function loadExtension(browser: Browser): Promise<Session | undefined> {
  const { id } = await browser.session.send('Extensions.loadUnpacked', { path: extension })
  for (const end = Date.now() + LOADING; Date.now() < end; await pause(20)) {
    const { targetInfos } = await browser.session.send('Target.getTargets')
    const worker = targetInfos.find(({ url }) => url.includes(id))
    const there = worker && (await browser.attach(worker.targetId))
    if (there && (await there.run(() => globalThis.ready))) return there
  }
  return undefined
}
