import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { Browser } from '../../src/desktop/browser/browser.ts'
import { removeFolder } from '../remove-folder.ts'

test('each profile keeps its own logins, also one made just before the end', async t => {
  const site = createServer(({ url = '', headers }, response) => {
    const [, name] = /login=(\w+)/.exec(url) ?? []
    if (name) response.setHeader('set-cookie', `login=${name}; Max-Age=9999; HttpOnly`)
    response.setHeader('content-type', 'text/html').end(`<title>${headers.cookie}</title>`)
  }).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  t.after(async () => {
    site.close()
    await removeFolder(folder)
  })
  const visit = async (name: string, path: string) => {
    const browser = await Browser.start({ profile: join(folder, name), headless: true, args: ['--no-startup-window'] })
    const page = await browser.open(origin + path, { windowState: 'minimized', focus: false })
    const title = await page.run(() => document.title)
    await browser.end()
    return title
  }
  const names = ['a', 'b']
  await Promise.all(names.map(name => visit(name, `/?login=${name}`)))
  assert.deepEqual(await Promise.all(names.map(name => visit(name, '/'))), ['login=a', 'login=b'])
})
