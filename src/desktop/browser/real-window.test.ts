import assert from 'node:assert/strict'
import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { removeFolder } from '../../../test/remove-folder.ts'
import { until } from '../../../test/until.ts'
import { AccountBrowser } from './account-browser.ts'

// What only a real window shows, on a screen of the test's own.

const found = (program: string) => spawnSync('which', [program]).status === 0
const skip = ['Xvfb', 'openbox', 'wmctrl', 'xprop'].every(found) ? false : 'needs Xvfb, openbox, wmctrl and xprop'

test('a window works unseen, is shown with the same document, and outlives its close button', { skip }, async t => {
  const programs: ChildProcess[] = []
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [display] = await once(screen.stdio[3]!, 'data')
  process.env.DISPLAY = `:${String(display).trim()}`
  programs.push(spawn('openbox', { stdio: 'ignore' }), screen)

  const html = '<!doctype html><title>Uploading</title><script>birth = Math.random()</script>'
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(html))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const home = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const profile = mkdtempSync(join(tmpdir(), 'window-'))
  const browser = new AccountBrowser({ profile, scripts: () => '({ birth: () => birth })' })
  t.after(async () => {
    await browser.end()
    for (const program of programs) program.kill()
    server.close()
    server.closeAllConnections()
    await removeFolder(profile)
  })

  const onScreen = (visible: boolean) =>
    until(visible ? 'the window comes up' : 'the window goes away', () => {
      const ids = execFileSync('wmctrl', ['-l'], { encoding: 'utf8' }).split('\n')
      const id = ids.find(line => line.includes('Uploading'))?.split(' ')[0]
      const state = id ? execFileSync('xprop', ['-id', id, 'WM_STATE'], { encoding: 'utf8' }) : ''
      return id && /Normal/.test(state) === visible
    })

  const window = await browser.open(home, { shown: false, trusts: () => true })
  await window.navigate(home)
  const birth = await window.call('birth')
  await onScreen(false)
  await window.show()
  await onScreen(true)
  await window.hold(true)
  const hidden = once(window, 'hidden')
  execFileSync('wmctrl', ['-c', 'Uploading'])
  await hidden
  await onScreen(false)
  assert.equal(await window.call('birth'), birth)
  await window.navigate(`${home}next`)

  // Not held any more, it goes like any other.
  await window.hold(false)
  await window.show()
  const closed = once(window, 'closed')
  execFileSync('wmctrl', ['-c', 'Uploading'])
  await closed
})
