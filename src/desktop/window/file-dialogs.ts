import type { Browser } from '../browser/browser.ts'
import type { Session } from '../browser/connection.ts'

// The browser's own dialogs for files, and the local paths behind a page's File objects. No content passes the page.

/** Paths of the files that a function gives in the page; empty for one made in memory. */
export async function pathsOf<A extends unknown[]>(
  page: Session,
  files: (...args: A) => File[] | Promise<File[]>,
  ...args: A
): Promise<string[]> {
  const { objectId } = await page.call(files, ...args)
  const { result } = await page.send('Runtime.getProperties', { objectId: objectId!, ownProperties: true })
  const members = result.filter(({ name }) => /^\d+$/.test(name))
  const infos = members.map(({ value }) => page.send('DOM.getFileInfo', { objectId: value!.objectId! }))
  return (await Promise.all(infos)).map(({ path }) => path)
}

/** The open dialog is that of a file input that nobody sees. */
export const chooseFiles = (page: Session, accept: string, several: boolean): Promise<string[]> =>
  pathsOf(page, showInput, accept, several)

function showInput(accept: string, multiple: boolean): Promise<File[]> {
  return new Promise(resolve => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple })
    input.onchange = input.oncancel = () => resolve([...input.files!])
    input.click()
  })
}

/** The save dialog is that of an empty download, which the caller replaces. */
export async function chooseTarget(browser: Browser, page: Session, name: string): Promise<string | undefined> {
  await browser.session.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true })
  return new Promise((resolve, reject) => {
    const events = browser.session
    const progress = ({ state, filePath }: { state: string; filePath?: string }) => {
      if (state === 'inProgress') return
      events.off('Browser.downloadProgress', progress)
      resolve(state === 'completed' ? filePath : undefined)
    }
    events.on('Browser.downloadProgress', progress)
    page.run(downloadNothing, name).catch(reject)
  })
}

function downloadNothing(name: string): void {
  const href = URL.createObjectURL(new Blob())
  Object.assign(document.createElement('a'), { href, download: name }).click()
  setTimeout(() => URL.revokeObjectURL(href), 60_000)
}
