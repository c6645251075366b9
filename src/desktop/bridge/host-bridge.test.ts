import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { test } from 'node:test'
import { HostBridge } from './host-bridge.ts'

test('other programs are refused, however they leave', async t => {
  const server = createServer().listen(0, '127.0.0.1')
  new HostBridge({ backEnd: new Promise(() => {}), window: () => undefined }).listen(server)
  t.after(() => server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const call = 'GET /guess HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n'
  for (let tries = 0; tries < 3; tries++) {
    const client = connect(port, '127.0.0.1')
    client.write(call)
    const [answer] = await once(client, 'data')
    assert.match(String(answer), /^HTTP\/1.1 403/)
    client.resetAndDestroy()
  }
})
