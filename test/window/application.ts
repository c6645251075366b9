import { existsSync, mkdirSync, mkdtempSync, renameSync, rmdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { type Application, type StartOptions, start } from '../../src/desktop/main.ts'
import type { Dialogs } from '../../src/desktop/window/dialogs.ts'
import { builtPage } from '../built-page.ts'
import { removeFolder } from '../remove-folder.ts'
import { drivenPage, forgetPort } from './drive.ts'

// The whole application in this process, with its real window unseen and in the hands of the test.

export interface Running extends Application {
  page: Page
}

/** Every dialog is a surprise unless the test answers it. */
const unexpected = new Proxy({} as Dialogs, {
  get: (_, name) => async (question: unknown) => {
    throw new Error(`nobody answers ${String(name)}: ${JSON.stringify(question)}`)
  },
})

export interface Given {
  /** The application's data; keep it to start again. */
  folder: string
  /** Origin of the development services. */
  server?: string
  /** Where payments may be asked for. */
  paymentGateway?: string
  /** Settings of the stand-in platforms. */
  platforms?: string
  /** Where models may run, in place of this machine. */
  machine?: StartOptions['machine']
  /** Answers in the user's place. */
  dialogs?: Partial<Dialogs>
}

const started: Running[] = []

export async function startApplication({
  folder,
  server = '',
  paymentGateway,
  platforms,
  machine,
  dialogs,
}: Given): Promise<Running | undefined> {
  await builtPage()
  forgetPort(folder)
  const answers = Object.assign(Object.create(unexpected), dialogs) as Dialogs
  const application = await start({
    folder,
    server,
    platforms,
    machine,
    dialogs: answers,
    headless: true,
    debuggingPort: 0,
    product: { paymentGateway, supportEmail: 'support@lanyin.example' },
  })
  if (!application) return undefined
  const page = await drivenPage(folder)
  page.on('dialog', () => {}) // the application answers for itself
  const running = { ...application, page }
  started.push(running)
  return running
}

/** Puts files of this machine into a field; Playwright would put copies there that are only in memory. */
export async function pickFiles(page: Page, field: string, ...files: string[]): Promise<void> {
  const session = await page.context().newCDPSession(page)
  const { result } = await session.send('Runtime.evaluate', { expression: `document.querySelector('${field}')` })
  await session.send('DOM.setFileInputFiles', { files, objectId: result.objectId })
  await session.detach()
}

/** Stops all saves of the page's state, as a full disk does; the answer lets them through again. */
export function blockSaves(folder: string): () => void {
  const journal = join(folder, 'Library', 'frontend-state.journal')
  const aside = `${journal}.aside`
  if (existsSync(journal)) renameSync(journal, aside)
  mkdirSync(journal)
  return () => {
    rmdirSync(journal)
    if (existsSync(aside)) renameSync(aside, journal)
  }
}

/** A folder for one test. A window that a failed test left open ends with it. */
export function dataFolder(t: { after(clean: () => Promise<void>): void }): string {
  const folder = mkdtempSync(join(tmpdir(), 'application-'))
  t.after(async () => {
    for (const { page, ended } of started.splice(0)) {
      if (!page.isClosed()) await page.close()
      await ended
    }
    await removeFolder(folder)
  })
  return folder
}
