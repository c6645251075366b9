import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { fixAddress, http } from './http.ts'

test('a host with a fixed address is asked there, by its own name', async t => {
  const server = createServer(({ headers }, answer) => answer.end(headers.host)).listen(0, '127.0.0.1')
  t.after(() => server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  fixAddress('account.example', '127.0.0.1')
  const answer = await http(`http://account.example:${port}`, { timeout: 60_000 })
  assert.equal(await answer.text(), `account.example:${port}`)
})
