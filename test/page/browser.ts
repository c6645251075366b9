import { existsSync } from 'node:fs'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { buildPage } from '../../dev/build-page.ts'

const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
}

const program = () =>
  [process.env.LANYIN_BROWSER, '/usr/bin/chromium', '/usr/bin/google-chrome'].find(path => path && existsSync(path))

/** Builds the page from one entry and serves it to a browser without the application around it. */
export async function openBrowser(entry?: string) {
  const folder = await mkdtemp(join(tmpdir(), 'lanyin-page-'))
  await buildPage(folder, entry)
  const server = createServer(async ({ url = '/' }, answer) => {
    const { pathname } = new URL(url, 'http://page')
    const file = join(folder, pathname === '/' ? 'index.html' : pathname)
    const content = await readFile(file).catch(() => undefined)
    answer.writeHead(content ? 200 : 404, { 'content-type': TYPES[extname(file)] ?? 'application/octet-stream' })
    answer.end(content)
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const browser: Browser = await chromium.launch({ executablePath: program(), args: ['--no-sandbox'] })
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
