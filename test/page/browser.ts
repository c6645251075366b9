import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { buildPage } from '../../dev/build/build-page.ts'
import { findHeadlessBrowser } from '../../src/desktop/browser/find-browser.ts'
import { PATIENCE } from '../until.ts'
import { demoMedia } from './demo-media.ts'
import type { Turn } from './fake-host.ts'

const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.jpg': 'image/jpeg',
  '.mp4': 'video/mp4',
  '.m4a': 'audio/mp4',
  '.webm': 'video/webm',
  '.wav': 'audio/wav',
  '.png': 'image/png',
}

/** What publishing shows lies under other names. */
const SHOWN: Record<string, string> = {
  cover: 'finished.jpg',
  'publish-preview': 'trim.jpg',
  'output-preview': 'finished.mp4',
}

/** Builds a page and serves it to a browser without the application around it; at any free port unless one is named. */
export async function openBrowser(name?: string, port = 0) {
  const folder = await mkdtemp(join(tmpdir(), 'lanyin-page-'))
  await buildPage(folder, name)
  const browser: Browser = await chromium.launch({
    executablePath: findHeadlessBrowser(),
    args: ['--no-sandbox'],
    timeout: PATIENCE,
  })
  browser.on('context', context => context.setDefaultTimeout(PATIENCE))
  let media: Promise<string> | undefined
  const server = createServer(async ({ url = '/', headers }, answer) => {
    const asked = new URL(url, 'http://page').pathname
    const [, area, kind = ''] = asked.split('/')
    const pathname = area === 'kesto-media' ? `/media/${SHOWN[kind]}` : asked
    const isMedia = pathname.startsWith('/media/')
    if (isMedia) media ??= demoMedia()
    const file = isMedia
      ? join((await media)!, pathname.slice('/media/'.length))
      : join(folder, pathname === '/' ? 'index.html' : pathname)
    const content = await readFile(file).catch(() => undefined)
    const type = { 'content-type': TYPES[extname(file)] ?? 'application/octet-stream' }
    const [, from] = /^bytes=(\d+)-/.exec(headers.range ?? '') ?? []
    if (!content || !from) {
      answer.writeHead(content ? 200 : 404, type).end(content)
      return
    }
    const range = { 'content-range': `bytes ${from}-${content.length - 1}/${content.length}`, 'accept-ranges': 'bytes' }
    answer.writeHead(206, { ...type, ...range }).end(content.subarray(Number(from)))
  })
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    browser,
    async close() {
      await browser.close()
      server.close()
      await rm(folder, { recursive: true })
    },
  }
}

/** The whole page of the application, before a back end that is made up. */
export async function openWholePage(options: BrowserContextOptions = { viewport: { width: 960, height: 680 } }) {
  const { browser, url, close } = await openBrowser('test/page/whole-page.ts')
  const faults: string[] = []
  let page: Page | undefined
  return {
    close,
    faults, // what failed in it without being caught
    /** Starts the page, with nothing left of an earlier one. First calls may go otherwise. */
    async start(next: Record<string, Turn> = {}): Promise<Page> {
      await page?.close()
      page = await browser.newPage(options)
      page.on('pageerror', error => faults.push(error.message))
      await page.goto(`${url}?pace=0&next=${encodeURIComponent(JSON.stringify(next))}`)
      return page
    },
  }
}
