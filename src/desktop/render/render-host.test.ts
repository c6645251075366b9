import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { RenderHost } from './render-host.ts'

test('a document reaches nobody, whatever way it tries', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'document-'))
  let visits = 0
  const server = createServer(visitor => {
    visits++
    visitor.on('error', () => {}).destroy()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`
  const host = await RenderHost.start()
  t.after(async () => {
    await host.end()
    server.close()
    rmSync(folder, { recursive: true })
  })
  const file = join(folder, 'index.html')
  writeFileSync(file, '<div id="root" data-width="100" data-height="100"></div>')
  const page = await host.open(file)
  const outcomes = await page.run(async address => {
    const ended = (socket: WebSocket) =>
      new Promise<string>(resolve => {
        socket.onopen = () => resolve('open')
        socket.onerror = () => resolve('refused')
      })
    const asked = fetch(`http://${address}`, { mode: 'no-cors' }).then(
      () => 'open',
      () => 'refused',
    )
    return Promise.all([ended(new WebSocket(`ws://${address}`)), asked])
  }, address)
  assert.deepEqual([outcomes, visits], [['refused', 'refused'], 0])
})
